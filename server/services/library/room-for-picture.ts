import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { withReadableMessage } from '../../utils/files.ts';
import { UNFINISHED } from './library-sidecar.ts';

/**
 * Throws when the folder has no space for a picture of this size. It writes a file to find out, because
 * the free space that the system reports ignores quotas.
 */
export async function requireRoomForPicture(folder: string, bytes: number) {
  const path = join(folder, UNFINISHED + randomUUID());
  try {
    await writeFile(path, Buffer.alloc(bytes));
  } catch (error) {
    throw withReadableMessage(error);
  } finally {
    await rm(path, { force: true });
  }
}
