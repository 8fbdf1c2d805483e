import type { OpenEdit, OpenEdits } from '../../../shared/managed-media/image-tools/open-edits.ts';
import { readStored } from '../read-stored.ts';
import { storeInBrowser } from './page-storage.ts';

const PREFIX = 'morlavex.image-edit:';

/** The records of open edits, in the browser's storage. They cover all accounts. */
export const openEdits: OpenEdits = {
  list: () =>
    Object.keys(localStorage)
      .filter((key) => key.startsWith(PREFIX))
      .flatMap((key) => readStored<OpenEdit>(key) ?? []),
  write: (edit) => storeInBrowser(PREFIX + edit.requestId, JSON.stringify(edit)),
  forget: (requestId) => localStorage.removeItem(PREFIX + requestId),
  /** Uses a browser lock, which is freed when the page closes. */
  runExclusively: (requestId, work) =>
    navigator.locks.request(PREFIX + requestId, { ifAvailable: true }, async (lock) =>
      lock ? work() : undefined,
    ),
};
