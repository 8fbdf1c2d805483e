import type { RequestName } from '../../../shared/contracts/index.ts';
import { Failure } from '../../../shared/failure.ts';
import { sentenceOf, systemCodeOf } from '../../../shared/failure-text.ts';
import type { Answer, Payload } from '../../../shared/ipc-contracts.ts';
import { readPageClipboard, writePageClipboard } from './clipboard.ts';
import { imageToolHandlers } from './image-tools.ts';
import { libraryHandlers } from './library.ts';
import { projectHandlers } from './projects.ts';
import { serviceHandlers } from './services.ts';
import { tab, tabIsKnown } from './tab.ts';

export { finishOrders } from './managed-generations.ts';

export type BrowserHandlers = {
  [Name in RequestName]?: (payload: Payload<Name>) => Answer<Name> | Promise<Answer<Name>>;
};

/** What the page can do by itself, and with the backend that has served it. */
const handlers: BrowserHandlers = {
  // Beside the page: its addresses are relative, and its origin is proof enough.
  'backend-address': () => ({ baseUrl: '', windowToken: '' }),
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

/** Gives a failure the sentence that it has in the desktop application. */
async function tellingWhy<Value>(work: () => Value | Promise<Value>) {
  try {
    return await work();
  } catch (cause) {
    const message = sentenceOf(cause);
    if (cause instanceof Failure) throw Object.assign(cause, { message });
    // By its name the page tells what a browser has only not been allowed to do.
    throw new Failure(message, { code: systemCodeOf(cause), name: (cause as Error).name, cause });
  }
}

/** Answers as the shell would. */
export async function answerInBrowser<Name extends RequestName>(
  name: Name,
  payload: Payload<Name>,
): Promise<Answer<Name>> {
  // Only until then: a page that goes has no time to wait.
  if (!tab.id) await tabIsKnown;
  const handle = handlers[name];
  if (handle) return tellingWhy(() => handle(payload));
  throw new Failure('This needs the Morlavex desktop application.', { code: 'NO_SHELL' });
}
