import { createAccountStore } from '../../backend/kept-for-account.ts';
import { closeChat, useOpenView } from '../../ui/open-view.ts';

/** The side panels beside the toolbar. Only one can be open. */
export type SidePanelName = 'asset-library' | 'history' | 'blueprint';

interface OpenPanel {
  name?: SidePanelName;
  /** It was opened in the place of another one. */
  takesOver?: boolean;
}

export const useOpenPanel = createAccountStore<OpenPanel>(() => ({}));

export const closeSidePanel = () => useOpenPanel.setState({ name: undefined });
export const toggleSidePanel = (name: SidePanelName) =>
  useOpenPanel.setState((open) => ({
    name: open.name === name ? undefined : name,
    takesOver: open.name !== undefined,
  }));

// In a small window the assistant's panel would cover a side panel, so opening one closes the other.
useOpenPanel.subscribe(({ name }) => {
  if (name) closeChat();
});
useOpenView.subscribe(({ isChatOpen }, before) => {
  if (isChatOpen && !before.isChatOpen) closeSidePanel();
});
