import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { MODEL_INPUT_TYPES } from '../../shared/media-types.ts';
import { requireLibraryMedia } from '../utils/library-media.ts';

const MEDIA_PATH = /^\/library\/(images|videos|audios)\/([^/?#]+)(?:[?#]|$)/;

/** Reads the file behind a path such as `/library/images/a.png`; nothing for any other path. */
export const createLibraryMediaReader = (libraryDir: string) => async (libraryPath: string) => {
  const [, folder, encodedName = ''] = MEDIA_PATH.exec(libraryPath) ?? [];
  const name = decodeURIComponent(encodedName);
  if (!folder || /\.\.|[/\\]/.test(name)) return undefined;
  return {
    bytes: await readFile(await requireLibraryMedia(libraryDir, `${folder}/${name}`)),
    mediaType: MODEL_INPUT_TYPES[extname(name).toLowerCase()] ?? 'application/octet-stream',
  };
};
