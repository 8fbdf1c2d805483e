import { createAccountStore } from '../../backend/kept-for-account.ts';
import { closeChat, useOpenView } from '../../ui/open-view.ts';

/** The side panels beside the toolbar. Only one can be open. */
export type SidePanelName = 'asset-library' | 'history' | 'blueprint';

export const useOpenPanel = createAccountStore<{ name?: SidePanelName }>(() => ({}));

export const closeSidePanel = () => useOpenPanel.setState({ name: undefined });
export const toggleSidePanel = (name: SidePanelName) =>
  useOpenPanel.setState((open) => ({ name: open.name === name ? undefined : name }));

// In a small window the assistant's panel would cover a side panel, so opening one closes the other.
useOpenPanel.subscribe(({ name }) => {
  if (name) closeChat();
});
useOpenView.subscribe(({ isChatOpen }, before) => {
  if (isChatOpen && !before.isChatOpen) closeSidePanel();
});
