/*
 * Keeps whether the node library is open, closed at first, with two plain setters.
 */
import { createAccountStore } from '../../backend/kept-for-account.ts';

export const useNodeLibraryOpen = createAccountStore(() => false);

export const openNodeLibrary = () => useNodeLibraryOpen.setState(true);
export const closeNodeLibrary = () => useNodeLibraryOpen.setState(false);
