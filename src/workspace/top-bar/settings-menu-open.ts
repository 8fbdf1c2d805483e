/*
 * Creates a shared store for one flag that starts as false.
 */
import { createAccountStore } from '../../backend/kept-for-account.ts';

export const useSettingsMenuOpen = createAccountStore(() => false);
