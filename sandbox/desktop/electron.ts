/**
 * The part of Electron's interface that the shell uses, on top of an installed Chromium, Chrome or
 * Edge: `node --import ./sandbox/desktop/register.js shell/main.ts` puts it in Electron's place.
 * Whatever is not built here throws as soon as it is used.
 *
 * Settings:
 * - `MORLAVEX_BROWSER`: the browser's program, when it is not found by itself
 * - `MORLAVEX_SANDBOX_HEADLESS=1`: no window on the screen
 * - `MORLAVEX_SANDBOX_DEBUG_PORT=0`: opens a DevTools port for Playwright; the file
 *   `browser/DevToolsActivePort` in the user-data folder holds its number
 * - `MORLAVEX_SANDBOX_DIALOGS`: a file with answers for the next dialogs, one JSON object a line, such
 *   as `{"filePath":"/tmp/a.png"}`, `{"filePaths":["/tmp"]}`, `{"canceled":true}` or `{"response":1}`
 * - `MORLAVEX_SANDBOX_MICROPHONE=1`: a microphone that hears a beep each second
 * - `MORLAVEX_SANDBOX_BROWSER_SWITCHES`: further switches for the browser, with spaces between them
 * - `MORLAVEX_SANDBOX_VERBOSE=1`: shows what the browser writes to its error output
 *
 * Known differences from Electron:
 * - The menu is not shown; its shortcuts work. Zoom, the developer tools and the editing shortcuts
 *   are the browser's own.
 * - A window cannot be transparent or hidden, shows the page's icon in place of its own, and is
 *   brought back to its smallest size only after it was made smaller.
 * - The close button of a window whose page nobody has touched yet closes it without a "close" event;
 *   where that event has a listener, a page can't refuse to be closed, and a reload that the browser
 *   itself begins raises it too.
 * - A page that may open a window gets an ordinary browser window, not a `BrowserWindow`; one that
 *   may not is closed as soon as it appears.
 * - The preload runs beside the page's scripts, with a window object of its own, not in a separate
 *   world. Frames inside the page have no preload.
 * - Addresses of a custom scheme work in elements, styles, `fetch` and `XMLHttpRequest` of the page,
 *   not in workers, masks and fonts. Their answers come from a loopback port, which
 *   `Response.url` shows.
 * - `shell.openExternal` opens a window of the same browser, which ends with the application. Links
 *   back that come by a redirect or a new window also raise the browser's own question.
 * - The clipboard needs an open window, and HTML comes back as a whole document.
 */
import { watchChromium } from './chromium.ts';
import { handleClosedDialog } from './dialog.ts';
import { openWindows } from './open-windows.ts';
import { watchOutsidePage } from './outside-browser.ts';

export { app } from './app.ts';
export { autoUpdater } from './auto-updater.ts';
export { BrowserWindow } from './browser-window.ts';
export { ClipboardItem, clipboard } from './clipboard.ts';
export { dialog } from './dialog.ts';
export { ipcMain } from './ipc-main.ts';
export { Menu } from './menu.ts';
export { net, session } from './net.ts';
export { shell } from './outside-browser.ts';
export { protocol } from './protocol.ts';
export { systemPreferences } from './system-preferences.ts';

const windowOf = (targetId: string) =>
  [...openWindows].find((window) => window.isShownIn(targetId));

watchChromium({
  onOtherPage(target, { openerId }) {
    const opener = openerId && windowOf(openerId);
    if (opener && !opener.webContents.decideOnOpened()) {
      target.session.send('Page.close').catch(() => {});
    } else watchOutsidePage(target).catch(() => {});
  },
  onCrash: (targetId, status, exitCode) =>
    windowOf(targetId)?.webContents.noteCrash(status, exitCode),
  onClosed(targetId) {
    windowOf(targetId)?.noteClosed();
    handleClosedDialog(targetId);
  },
});
