import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import type { ClipMeasures } from '../../../shared/models/source-settings.ts';
import { readDataUrl } from '../../utils/data-url.ts';
import { measureVideo } from '../../utils/ffmpeg.ts';
import { resolveLibraryFilePath } from './library-paths.ts';

/**
 * The length and the size of a clip of the library, or of one in a data URL; undefined when they
 * can't be read.
 */
export async function measureClip(address: string): Promise<ClipMeasures | undefined> {
  try {
    const path = resolveLibraryFilePath(address);
    if (path) return await measureVideo(path);
    const bytes = address.startsWith('data:') && readDataUrl(address);
    return bytes ? await measureBytes(bytes) : undefined;
  } catch (error) {
    console.warn('Could not measure a video:', messageOf(error));
    return undefined;
  }
}

async function measureBytes(bytes: Uint8Array) {
  const folder = await mkdtemp(join(tmpdir(), 'morlavex-measured-'));
  try {
    const file = join(folder, 'clip');
    await writeFile(file, bytes);
    return await measureVideo(file);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}
