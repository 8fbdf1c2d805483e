import { app, BrowserWindow, type Event, ipcMain } from 'electron';
import { type ClosingEvent, channels } from '../shared/page-bridge.ts';
import { createClosingQuestion } from './closing-question.ts';
import type { PageAddress } from './page-address.ts';
import { pushToPage } from './page-events.ts';
import type { passOnRequests } from './page-requests.ts';
import type { RunningOrders } from './running-orders.ts';

interface Surroundings extends ReturnType<typeof passOnRequests> {
  page: PageAddress;
  orders: RunningOrders;
}

/** Asks before the application or its window closes, if something would be lost by it. */
export function createClosing({ page, orders, hasOpenRequests, isWritingFiles }: Surroundings) {
  let isCanvasKept = true;
  const hasUnkeptChanges = () => !isCanvasKept;
  const forgetCanvas = () => {
    isCanvasKept = true;
  };
  const ofApplication = createClosingQuestion({
    orders,
    isWritingFiles,
    hasUnkeptChanges,
    tellWaiting,
  });
  let ofWindow = ofApplication;

  ipcMain.on(channels.kept, (event, isKept: boolean) => {
    if (page.isSenderOf(event)) isCanvasKept = isKept;
  });
  ipcMain.on(channels.keepOpen, (event) => {
    if (!page.isSenderOf(event)) return;
    ofApplication.keepOpen();
    ofWindow.keepOpen();
  });
  app.on('before-quit', (event) => confirmQuitting(event));

  /** `quit` returns false when the application stays open after all. */
  function confirmQuitting(
    event: Pick<Event, 'preventDefault'>,
    quit: () => unknown = () => app.quit(),
  ) {
    ofApplication.confirm(event, () => {
      const wasKept = isCanvasKept;
      // Otherwise closing the window would ask the same question again.
      forgetCanvas();
      const isStaying = quit() === false;
      if (isStaying) isCanvasKept = wasKept;
      return !isStaying;
    });
  }

  return {
    /**
     * Runs an installer once the user agrees that the application may end. The installer ends the
     * application by itself, so the question has to come first. It returns false when it could not begin.
     */
    confirmInstall(install: () => boolean) {
      let isAsked = false;
      const preventDefault = () => {
        isAsked = true;
      };
      confirmQuitting({ preventDefault }, install);
      if (!isAsked) install();
    },

    watchWindow(window: BrowserWindow) {
      // On macOS the application, with its generations and downloads, goes on without a window. Each window has
      // a question of its own, since one that was answered isn't asked again.
      if (process.platform === 'darwin') {
        ofWindow = createClosingQuestion({ hasUnkeptChanges, tellWaiting });
      }
      window.webContents.on('dom-ready', forgetCanvas);
      // What only the page had is gone with it, so nothing is left to wait for.
      window.webContents.on('render-process-gone', forgetCanvas);
      window.on('closed', forgetCanvas);
      const question = ofWindow;
      window.on('close', (event) => question.confirm(event, () => window.close()));
      // At shutdown Windows sends this event and no "before-quit". It waits for a window that prevents
      // it.
      window.on('query-session-end', (event) => {
        confirmQuitting(event);
        if (event.defaultPrevented || !hasOpenRequests()) return;
        event.preventDefault();
        app.quit();
      });
    },
  };
}

function tellWaiting(waitsFor: ClosingEvent['waitsFor']) {
  for (const { webContents } of BrowserWindow.getAllWindows()) {
    pushToPage(webContents, 'onClosing', { waitsFor });
  }
}
