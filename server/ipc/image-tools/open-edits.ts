/*
 * Keeps the open edits by request ID, in memory and in a JSON file, so that a restarted process
 * finds them again. The file is read once, at creation; after that `list` answers from memory, and
 * each change writes the whole set.
 */
import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import { asObject } from '../../../shared/fields.ts';
import type { OpenEdit, OpenEdits } from '../../../shared/managed-media/image-tools/open-edits.ts';
import { readBeforeReplacing, readJson, writeJson } from '../../utils/files.ts';

type Edits = Record<string, OpenEdit>;

function read(path: string): Edits {
  try {
    return (asObject(readBeforeReplacing(path, readJson)) ?? {}) as Edits;
  } catch (error) {
    console.warn('[AI Image Tool] The open edits could not be read:', messageOf(error));
    return {};
  }
}

/** The records of open edits, in a file of the library. */
export function createOpenEdits(libraryDir: string): OpenEdits {
  const path = join(libraryDir, 'image-tool-edits.json');
  let open = read(path);
  const busy = new Set<string>();

  function replace(next: Edits) {
    // The file comes first: if writing throws, memory stays as it was and the caller learns that
    // the edit is not on record.
    writeJson(path, next);
    open = next;
  }

  return {
    list: () => Object.values(open),
    write: (edit) => replace({ ...open, [edit.requestId]: edit }),
    forget(requestId) {
      const { [requestId]: _, ...others } = open;
      // Here memory comes first, so the edit is gone for this process even when the disk refuses,
      // and the caller gets no error.
      open = others;
      try {
        writeJson(path, open);
      } catch (error) {
        console.warn('[AI Image Tool] An edit could not be forgotten:', messageOf(error));
      }
    },
    async runExclusively(requestId, work) {
      // `undefined` means that this request is already being worked on. There is no `await`
      // between the check and `add`, so two calls can't both get through.
      if (busy.has(requestId)) return undefined;
      busy.add(requestId);
      try {
        return await work();
      } finally {
        busy.delete(requestId);
      }
    },
  };
}
