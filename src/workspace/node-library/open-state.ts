import { create } from 'zustand';

export const useNodeLibraryOpen = create(() => false);

export const openNodeLibrary = () => useNodeLibraryOpen.setState(true);
export const closeNodeLibrary = () => useNodeLibraryOpen.setState(false);
