/*
 * Keeps the updater's state in a store that is filled in two ways: by answers to requests sent
 * through `callShell`, and by states that the shell pushes over the bridge. Both need
 * `window.morlavex`, so in a browser the store keeps its initial state.
 */
import { messageOf } from '../../shared/failure.ts';
import { createInitialUpdateState, type UpdateState } from '../../shared/update-state.ts';
import { createWindowStore } from './kept-for-account.ts';
import { callShell } from './shell.ts';

/** The state of updates from the shell. In a browser, the page is always up to date. */
export const useUpdater = createWindowStore<UpdateState>(() => ({
  ...createInitialUpdateState(window.morlavex ? 'unknown' : 'development'),
  status: 'disabled',
  message: 'Auto-update unavailable',
}));

async function ask(name: 'updater-state' | 'check-for-updates', fallback: string) {
  // `callShell` would otherwise load the browser handlers and ask them.
  if (!window.morlavex) return;
  try {
    useUpdater.setState(await callShell(name));
  } catch (error) {
    // The fallback is shown only when the error yields an empty message.
    useUpdater.setState({ status: 'error', message: messageOf(error) || fallback });
  }
}

export const readUpdaterState = () => ask('updater-state', 'Failed to load updater state');
export const checkForUpdates = () => ask('check-for-updates', 'Failed to check for updates');

export const followUpdater = () =>
  window.morlavex?.onUpdaterState((state) => useUpdater.setState(state));
