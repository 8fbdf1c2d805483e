import type { BrowserWindow } from './browser-window.ts';

/** Every window that is not yet closed, the oldest first. */
export const openWindows = new Set<BrowserWindow>();
