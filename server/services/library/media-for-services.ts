import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { getAssetMimeTypeForExtension, type MediaKind } from '../../../shared/media-types.ts';
import { openPicture } from '../../utils/pictures.ts';
import { makeUsable } from './media-intake.ts';

/**
 * Reads a file, or bytes, in a format that all providers accept. Older versions stored files
 * without converting them, so this may convert them now. Without a `kind`, it is recognised by the
 * content.
 */
export async function readForProvider(source: string | Uint8Array, kind?: MediaKind) {
  const folder = await mkdtemp(join(tmpdir(), 'morlavex-input-'));
  try {
    const file = typeof source === 'string' ? source : join(folder, 'received');
    if (typeof source !== 'string') await writeFile(file, source);
    const { path, extension } = await makeUsable(kind, file, folder);
    if (extension === 'gif') {
      // A GIF is sent as a still picture, since most providers don't accept GIFs.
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

/**
 * The error for an input that can't be read. It prevents the request, because without the input the
 * user would pay for something else.
 */
export const unreadableInput = (name: string, cause?: unknown) =>
  new Failure(
    `${name} can't be read, so nothing was ordered. Replace or disconnect it, and try again.`,
    { code: 'INPUT_UNREADABLE', statusCode: 400, cause },
  );
