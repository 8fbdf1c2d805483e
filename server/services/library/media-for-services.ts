import { readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { getAssetMimeTypeForExtension, type MediaKind } from '../../../shared/media-types.ts';
import { openPicture } from '../../utils/pictures.ts';
import { inTemporaryFolder } from '../../utils/temporary-folder.ts';
import { makeUsable } from './media-intake.ts';

/** Services get media as text, which can't be longer than some 500 million letters. */
const LARGEST_INPUT = 380 * 1024 ** 2;
const TOO_LARGE = 'INPUT_TOO_LARGE';

export const isTooLarge = (error: unknown) => (error as Failure | undefined)?.code === TOO_LARGE;

/**
 * Reads a file, or bytes, in a format that all providers accept. Older versions stored files
 * without converting them, so this may convert them now. Without a `kind`, it is recognised by the
 * content.
 */
export async function readForProvider(source: string | Uint8Array, kind?: MediaKind) {
  return inTemporaryFolder('input', async (folder) => {
    const file = typeof source === 'string' ? source : join(folder, 'received');
    if (typeof source !== 'string') await writeFile(file, source);
    const { path, extension } = await makeUsable(kind, file, folder);
    if ((await stat(path)).size > LARGEST_INPUT) {
      throw new Failure(
        "Clips of more than 380 MB can't be sent, so nothing was ordered. Trim it first.",
        { code: TOO_LARGE, statusCode: 413 },
      );
    }
    if (extension === 'gif') {
      // A GIF is sent as a still picture, since most providers don't accept GIFs.
      const still = await openPicture(path);
      return { bytes: await still.png().toBuffer(), mediaType: 'image/png' };
    }
    return {
      bytes: await readFile(path),
      mediaType: getAssetMimeTypeForExtension(extension) ?? 'application/octet-stream',
    };
  });
}

/**
 * The error for an input that can't be read. It prevents the request, because without the input the
 * user would pay for something else.
 */
export const unreadableInput = (name: string, cause?: unknown) =>
  isTooLarge(cause)
    ? cause
    : new Failure(
        `${name} can't be read, so nothing was ordered. Replace or disconnect it, and try again.`,
        { code: 'INPUT_UNREADABLE', statusCode: 400, cause },
      );
