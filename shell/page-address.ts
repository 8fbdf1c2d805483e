import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

export type PageAddress = ReturnType<typeof createPageAddress>;

/** Where our page lies: the built one, or that of a development server. */
export function createPageAddress(applicationFolder: string, developmentUrl?: string) {
  const url = developmentUrl ?? pathToFileURL(join(applicationFolder, 'dist/index.html')).href;
  const own = partsOf(url);

  function isOwn(address: string) {
    if (!URL.canParse(address)) return false;
    const { protocol, host, pathname } = partsOf(address);
    if (protocol !== own.protocol || host !== own.host) return false;
    return developmentUrl !== undefined || pathname === own.pathname;
  }

  /** The frames in which our page has been heard. */
  const heard = new Set<string>();

  return {
    url,
    isOwn,
    /** Messages count only from the page itself, never from a frame inside it or a foreign page. */
    isSenderOf({ senderFrame, processId, frameId }: IpcMainEvent | IpcMainInvokeEvent) {
      const frame = `${processId}:${frameId}`;
      // What a page sends as it leaves may arrive when its frame is gone.
      if (!senderFrame) return heard.has(frame);
      const isOurs = senderFrame.parent === null && isOwn(senderFrame.url);
      if (isOurs) heard.add(frame);
      return isOurs;
    },
  };
}

/** Windows and the browser write the same drive as "c:" and "C:". */
function partsOf(address: string) {
  const { protocol, host, pathname } = new URL(address);
  const drive = (letter: string) => letter.toUpperCase();
  const isFile = protocol === 'file:';
  return { protocol, host, pathname: isFile ? pathname.replace(/^\/[a-z]:/, drive) : pathname };
}
