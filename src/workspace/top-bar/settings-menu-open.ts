import { create } from 'zustand';

export const useSettingsMenuOpen = create(() => false);
