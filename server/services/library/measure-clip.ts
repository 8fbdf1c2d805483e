import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '../../../shared/failure.ts';
import type { ClipMeasures } from '../../../shared/models/source-settings.ts';
import { readDataUrl } from '../../utils/data-url.ts';
import { measureVideo } from '../../utils/ffmpeg.ts';
import { inTemporaryFolder } from '../../utils/temporary-folder.ts';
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
  return inTemporaryFolder('measured', async (folder) => {
    const file = join(folder, 'clip');
    await writeFile(file, bytes);
    return await measureVideo(file);
  });
}
