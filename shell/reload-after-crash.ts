import { app, type BrowserWindow } from 'electron';
import { showMessageBox } from './dialogs.ts';

const MOST_RELOADS = 3;
const RELOADS_WITHIN_MS = 5 * 60_000;

/**
 * Loads the page again after a crash, which otherwise leaves an empty window. If it crashes again and again,
 * the person decides.
 */
export function reloadAfterCrash(window: BrowserWindow) {
  let reloads: number[] = [];

  async function reload() {
    if (window.isDestroyed()) return;
    reloads = reloads.filter((time) => Date.now() - time < RELOADS_WITHIN_MS);
    if (reloads.length === MOST_RELOADS) {
      const { response } = await showMessageBox({
        type: 'error',
        title: app.name,
        message: 'The window keeps crashing',
        detail: 'Your work is saved up to the last moment. If it goes on, restart your computer.',
        buttons: ['Try again', 'Close Morlavex'],
        cancelId: 1,
      });
      if (response === 1) return app.quit();
      reloads = [];
    }
    reloads.push(Date.now());
    if (!window.isDestroyed()) window.webContents.reload();
  }

  window.webContents.on('render-process-gone', (_event, { reason }) => {
    if (reason !== 'clean-exit') setImmediate(reload);
  });
}
