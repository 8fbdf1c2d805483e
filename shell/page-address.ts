import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

export type PageAddress = ReturnType<typeof createPageAddress>;

/** Where our page lies: the built one, or that of a development server. */
export function createPageAddress(applicationFolder: string, developmentUrl?: string) {
  const url = developmentUrl ?? pathToFileURL(join(applicationFolder, 'dist/index.html')).href;
  const own = new URL(url);

  function isOwn(address: string) {
    if (!URL.canParse(address)) return false;
    const { protocol, host, pathname } = new URL(address);
    if (protocol !== own.protocol || host !== own.host) return false;
    return developmentUrl !== undefined || pathname === own.pathname;
  }

  return {
    url,
    isOwn,
    /** Messages count only from the page itself, never from a frame inside it or a foreign page. */
    isSenderOf: ({ senderFrame }: IpcMainEvent | IpcMainInvokeEvent) =>
      senderFrame !== null && senderFrame.parent === null && isOwn(senderFrame.url),
  };
}
