/**
 * The part of Electron's interface that the shell uses, on top of an installed Chromium, Chrome or
 * Edge. `node --import ./sandbox/desktop/register.ts shell/main.ts` puts it in Electron's place.
 */
import { watchChromium } from './chromium.ts';
import { openWindows } from './open-windows.ts';
import { watchOutsidePage } from './outside-browser.ts';

export { app } from './app.ts';
export { BrowserWindow } from './browser-window.ts';
export { ipcMain } from './ipc-main.ts';
export { Menu } from './menu.ts';
export { shell } from './outside-browser.ts';
export { protocol } from './protocol.ts';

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
  onClosed: (targetId) => windowOf(targetId)?.noteClosed(),
});
