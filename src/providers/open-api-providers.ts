/*
 * Holds one flag, false at first, which the two functions switch on and off.
 */
import { createAccountStore } from '../backend/kept-for-account.ts';

export const useApiProvidersOpen = createAccountStore(() => false);

export const openApiProviders = () => useApiProvidersOpen.setState(true);
export const closeApiProviders = () => useApiProvidersOpen.setState(false);
