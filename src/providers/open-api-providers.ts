import { create } from 'zustand';

export const useApiProvidersOpen = create(() => false);

export const openApiProviders = () => useApiProvidersOpen.setState(true);
export const closeApiProviders = () => useApiProvidersOpen.setState(false);
