import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { moveOver, withReadableMessage } from './files.ts';

/** The temporary files that are being written now. */
const unfinished = new Set<string>();

/**
 * Writes a file into any folder of the person. `fill` writes it under a temporary name; only when it is
 * complete does it get the name that `choosePath` returns. Until then, a file of that name stays as it is.
 */
export async function writeWholeFile(
  folder: string,
  fill: (temporary: string) => Promise<void>,
  choosePath: () => string,
) {
  const temporary = join(folder, `morlavex-${randomUUID().slice(0, 8)}.part`);
  unfinished.add(temporary);
  try {
    await fill(temporary);
    await flush(temporary);
    const path = choosePath();
    moveOver(temporary, path);
    return path;
  } catch (error) {
    throw withReadableMessage(error);
  } finally {
    remove(temporary);
  }
}

/** Removes the files that can't be completed, because this process is about to end. */
export function removeUnfinishedFiles() {
  for (const temporary of unfinished) remove(temporary);
}

function remove(temporary: string) {
  unfinished.delete(temporary);
  try {
    rmSync(temporary, { force: true });
  } catch {
    // Windows removes no file that is still being written.
  }
}

/** Waits until the content is on the disk, which may be a stick that is pulled out a moment later. */
async function flush(path: string) {
  // A copy of a write-protected file can't be opened this way.
  const file = await open(path, 'r+').catch(() => undefined);
  try {
    await file?.sync();
  } finally {
    await file?.close();
  }
}
