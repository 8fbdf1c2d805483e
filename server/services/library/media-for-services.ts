import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { getAssetMimeTypeForExtension, type MediaKind } from '../../../shared/media-types.ts';
import { openPicture } from '../../utils/pictures.ts';
import { makeUsable } from './media-intake.ts';

/**
 * A file, or bytes, as every service takes them: the library may hold what was saved before it was
 * converted on its way in. Without a kind, it is the one that the bytes tell.
 */
export async function readForService(source: string | Uint8Array, kind?: MediaKind) {
  const folder = await mkdtemp(join(tmpdir(), 'morlavex-input-'));
  try {
    const file = typeof source === 'string' ? source : join(folder, 'received');
    if (typeof source !== 'string') await writeFile(file, source);
    const { path, extension } = await makeUsable(kind, file, folder);
    if (extension === 'gif') {
      // The window moves it, and most services know no such type.
      const still = await openPicture(path);
      return { bytes: await still.png().toBuffer(), mediaType: 'image/png' };
    }
    return {
      bytes: await readFile(path),
      mediaType: getAssetMimeTypeForExtension(extension) ?? 'application/octet-stream',
    };
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** Ends a run before it costs: what is made without an input would be a paid result of something else. */
export const unreadableInput = (name: string, cause?: unknown) =>
  new Failure(
    `${name} can't be read, so nothing was ordered. Replace or disconnect it, and try again.`,
    { code: 'INPUT_UNREADABLE', statusCode: 400, cause },
  );
