import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../shared/failure.ts';
import { fieldsOf } from '../../shared/fields.ts';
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
    throw isAbout(temporary, error) ? folderFailure(error) : withReadableMessage(error);
  } finally {
    remove(temporary);
  }
}

const isAbout = (file: string, error: unknown) => {
  const { path, dest } = fieldsOf(error);
  return path === file || dest === file;
};

/** The errors of a folder that the person has chosen, which isn't that of the library. */
function folderFailure(cause: unknown) {
  const { code } = cause as NodeJS.ErrnoException;
  const trouble = ['EACCES', 'EPERM', 'EROFS'].includes(code ?? '')
    ? "Morlavex isn't allowed to save in this folder."
    : ['ENOENT', 'ENOTDIR'].includes(code ?? '') && 'This folder is no longer there.';
  return trouble
    ? new Failure(`${trouble} Choose another one.`, { code, statusCode: 507, cause })
    : withReadableMessage(cause);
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
