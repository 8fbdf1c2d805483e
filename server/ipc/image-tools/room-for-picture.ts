import { randomUUID } from 'node:crypto';
import { rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { UNFINISHED } from '../../services/library/library-sidecar.ts';
import { withReadableMessage } from '../../utils/files.ts';

/** An upscaled picture is several times as large as its source. */
const GROWTH = 4;

/**
 * Throws when the folder has no space for the edited picture. It writes a file to find out, because
 * the free space that the system reports ignores quotas.
 */
export async function requireRoomForPicture(folder: string, sourceDataUrl: string) {
  const path = join(folder, UNFINISHED + randomUUID());
  try {
    await writeFile(path, Buffer.alloc(GROWTH * sourceDataUrl.length));
  } catch (error) {
    throw withReadableMessage(error);
  } finally {
    await rm(path, { force: true });
  }
}
