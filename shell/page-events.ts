import { BrowserWindow, type WebContents } from 'electron';
import type { PushedEvent } from '../server/ipc/process-services.ts';
import { type PageEvents, pageEvents } from '../shared/page-bridge.ts';

export const pushToPage = <Name extends keyof PageEvents>(
  page: Pick<WebContents, 'send'>,
  name: Name,
  payload: PageEvents[Name],
) => page.send(pageEvents[name].channel, payload);

/** Passes on what another process tells the page in the first open window. */
export async function passToPage({ name, payload }: PushedEvent) {
  const [window] = BrowserWindow.getAllWindows();
  if (!window || window.isDestroyed()) return { isDelivered: false };
  pushToPage(window.webContents, name, payload);
  return { isDelivered: true };
}
