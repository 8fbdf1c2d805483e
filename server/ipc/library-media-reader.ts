import { requireLibraryMedia } from '../services/library/library-media.ts';
import { readForProvider, unreadableInput } from '../services/library/media-for-services.ts';

/** Matches library paths. Reference assets are in folders of their own, other media aren't. */
const MEDIA_PATH =
  /^\/library\/((?:images|videos|audios)\/[^/?#]+|assets(?:\/[^/?#]+){3})(?:[?#]|$)/;

/** The word for the media in each folder, for error messages. */
const KINDS: Record<string, string> = {
  images: 'picture',
  videos: 'video',
  audios: 'sound',
  assets: 'asset',
};

/** Reads the file of a path such as `/library/images/a.png`. Undefined for paths outside the library. */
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
