import type { BrowserWindow } from './browser-window.ts';

/** All windows that aren't closed, the oldest first. */
export const openWindows = new Set<BrowserWindow>();
