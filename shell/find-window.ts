import { BrowserWindow } from 'electron';

/** The focused window, else the first open one. */
export function findWindow() {
  const window = BrowserWindow.getFocusedWindow() ?? BrowserWindow.getAllWindows()[0];
  return window?.isDestroyed() ? undefined : window;
}
