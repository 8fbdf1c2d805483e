import type { RequestName } from '../../../shared/contracts/index.ts';
import { Failure } from '../../../shared/failure.ts';
import { sentenceOf, systemCodeOf } from '../../../shared/failure-text.ts';
import type { Answer, Payload } from '../../../shared/ipc-contracts.ts';
import type { BrowserHandlers } from './browser-handlers.ts';
import { browserKey } from './browser-key.ts';
import { readPageClipboard, writePageClipboard } from './clipboard.ts';
import type { DesktopRequest } from './desktop-request.ts';
import { imageToolHandlers } from './image-tools.ts';
import { libraryHandlers } from './library.ts';
import { projectHandlers } from './projects.ts';
import { serviceHandlers } from './services.ts';

export { finishOrders } from './managed-generations.ts';

/**
 * The requests that work in a browser, handled by the page itself or by its backend. The type requires a
 * handler for every request that isn't listed as a `DesktopRequest`.
 */
const browserRequests: Required<Omit<BrowserHandlers, DesktopRequest>> = {
  // The backend has served this page, so relative addresses reach it.
  'backend-address': () => ({ baseUrl: '', windowToken: browserKey() }),
  'read-clipboard': readPageClipboard,
  'write-clipboard': writePageClipboard,
  'open-in-browser'({ url }) {
    if (!/^https?:/i.test(url)) throw new Failure('url is required');
    window.open(url, '_blank', 'noopener,noreferrer');
    return { success: true };
  },
  ...projectHandlers,
  ...libraryHandlers,
  ...serviceHandlers,
  ...imageToolHandlers,
};

/** Runs a handler, and words its errors as the desktop application does. */
async function withClearErrors<Value>(work: () => Value | Promise<Value>) {
  try {
    return await work();
  } catch (cause) {
    const message = sentenceOf(cause);
    if (cause instanceof Failure) throw Object.assign(cause, { message });
    // Callers recognise denied permissions by the error's name.
    throw new Failure(message, { code: systemCodeOf(cause), name: (cause as Error).name, cause });
  }
}

/** Answers a request that the shell would answer in the desktop application. */
export async function answerInBrowser<Name extends RequestName>(
  name: Name,
  payload: Payload<Name>,
): Promise<Answer<Name>> {
  const handle = (browserRequests as BrowserHandlers)[name];
  if (handle) return withClearErrors(() => handle(payload));
  throw new Failure('This needs the Morlavex desktop application.', { code: 'NO_SHELL' });
}
