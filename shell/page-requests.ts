import { ipcMain } from 'electron';
import { channels } from '../shared/page-bridge.ts';
import type { PageAddress } from './page-address.ts';
import type { PageHandlers } from './register-ipc-handlers.ts';

/**
 * Takes the page's requests from the first moment on. What answers them is most of the shell's code,
 * so it is loaded while the window opens; requests wait for it.
 */
export function answerPage(page: PageAddress, load: () => Promise<PageHandlers>) {
  let loading: Promise<PageHandlers> | undefined;
  const handlers = () => {
    loading ??= load();
    return loading;
  };
  ipcMain.handle(channels.request, async (event, name: string, payload: unknown) => {
    if (!page.isSenderOf(event)) throw new Error('Only the page itself may ask the shell');
    return (await handlers()).request(name, payload);
  });
  return { loadHandlers: handlers };
}
