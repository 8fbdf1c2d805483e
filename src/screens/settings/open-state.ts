/*
 * Keeps the open settings tab in a shared store, so that any component can open the window, switch
 * its tab or close it.
 */
import { createAccountStore } from '../../backend/kept-for-account.ts';

export type SettingsTab =
  'account' | 'appearance' | 'sounds' | 'usage' | 'balance' | 'logs' | 'updates' | 'tutorials';

/** The open tab; undefined while the window is closed. */
export const useSettingsTab = createAccountStore<{ tab?: SettingsTab }>(() => ({}));

export const openSettings = (tab: SettingsTab = 'account') => useSettingsTab.setState({ tab });
export const closeSettings = () => useSettingsTab.setState({ tab: undefined });
