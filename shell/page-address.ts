import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { IpcMainEvent, IpcMainInvokeEvent } from 'electron';

export type PageAddress = ReturnType<typeof createPageAddress>;

/**
 * The address of our own page, built or from a development server, and the check that a message
 * comes from it.
 */
export function createPageAddress(applicationFolder: string, developmentUrl?: string) {
  const url = developmentUrl ?? pathToFileURL(join(applicationFolder, 'dist/index.html')).href;
  const own = partsOf(url);

  function isOwn(address: string) {
    if (!URL.canParse(address)) return false;
    const { protocol, host, pathname } = partsOf(address);
    if (protocol !== own.protocol || host !== own.host) return false;
    return developmentUrl !== undefined || pathname === own.pathname;
  }

  /** The frames that have sent messages as our page. */
  const heard = new Set<string>();

  return {
    url,
    isOwn,
    /**
     * Whether a message comes from our page itself, and not from a frame inside it or from a
     * foreign page.
     */
    isSenderOf({ senderFrame, processId, frameId }: IpcMainEvent | IpcMainInvokeEvent) {
      const frame = `${processId}:${frameId}`;
      // The last messages of a page may arrive after its frame is gone.
      if (!senderFrame) return heard.has(frame);
      const isOurs = senderFrame.parent === null && isOwn(senderFrame.url);
      if (isOurs) heard.add(frame);
      return isOurs;
    },
  };
}

/**
 * The parts of an address that are compared. The drive letter is made upper-case, since Windows
 * writes "C:" and the browser "c:".
 */
function partsOf(address: string) {
  const { protocol, host, pathname } = new URL(address);
  const drive = (letter: string) => letter.toUpperCase();
  const isFile = protocol === 'file:';
  return { protocol, host, pathname: isFile ? pathname.replace(/^\/[a-z]:/, drive) : pathname };
}
