import { requireLibraryMedia } from '../services/library/library-media.ts';
import { readForProvider, unreadableInput } from '../services/library/media-for-services.ts';

/** Reference assets have a folder each; all other media lie side by side. */
const MEDIA_PATH =
  /^\/library\/((?:images|videos|audios)\/[^/?#]+|assets(?:\/[^/?#]+){3})(?:[?#]|$)/;

/** As people call what lies in the folders. */
const KINDS: Record<string, string> = {
  images: 'picture',
  videos: 'video',
  audios: 'sound',
  assets: 'asset',
};

/** Reads the file behind a path such as `/library/images/a.png`; nothing for any other path. */
export const createLibraryMediaReader = (libraryDir: string) => async (libraryPath: string) => {
  const [, path = ''] = MEDIA_PATH.exec(libraryPath) ?? [];
  const names = path.split('/').map(decodeURIComponent);
  if (!path || names.some((name) => /\.\.|[/\\]/.test(name))) return undefined;
  try {
    return await readForProvider(await requireLibraryMedia(libraryDir, names.join('/')));
  } catch (cause) {
    throw unreadableInput(`A connected ${KINDS[names[0]!]}`, cause);
  }
};
