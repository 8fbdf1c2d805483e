import { app, BrowserWindow } from 'electron';
import { fieldsOf } from '../shared/fields.ts';

/**
 * Shows the window when the person starts the application while it runs. If it is ending, because it still
 * writes the last changes, it starts again after that. The returned function says that it is ending.
 */
export function followLaterLaunches(
  openWindow: () => void,
  handleCommandLine: (args: readonly string[]) => void,
) {
  let isEnding = false;

  app.on('second-instance', (_event, commandLine, _folder, additionalData) => {
    // A version that was just installed waits by itself until this one has ended.
    if (fieldsOf(additionalData).isWaiting) return;
    if (isEnding) return startAgain({ args: commandLine.slice(1) });
    handleCommandLine(commandLine);
    showWindow();
  });
  app.on('activate', () => {
    if (isEnding) startAgain();
    else if (BrowserWindow.getAllWindows().length === 0) openWindow();
  });

  function showWindow() {
    const [window] = BrowserWindow.getAllWindows();
    if (!window) return openWindow();
    if (window.isMinimized()) window.restore();
    window.focus();
  }

  return () => {
    isEnding = true;
  };
}

/** The program of an AppImage lies in a folder that goes with this process, so the image itself is started. */
const startAgain = (options: { args?: string[] } = {}) =>
  app.relaunch({ ...options, ...(process.env.APPIMAGE && { execPath: process.env.APPIMAGE }) });
