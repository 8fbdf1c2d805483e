import type { MediaKind } from '../../../shared/media-types.ts';
import { measurePicture } from '../../generation/measure-results.ts';
import { measureVideo } from '../../generation/video-frames.ts';

/** The size of a picture stands in its first bytes. Reading many whole photos would freeze the window. */
const HEAD_BYTES = 128 * 1024;

/** The aspect ratio of a picture or clip before it is uploaded. Undefined if the page can't read it. */
export async function measureFile(file: File, kind: MediaKind) {
  if (kind === 'audio') return undefined;
  const isPicture = kind === 'image';
  const url = URL.createObjectURL(isPicture ? file.slice(0, HEAD_BYTES, file.type) : file);
  try {
    return await (isPicture ? measurePicture(url) : measureVideo(url));
  } finally {
    URL.revokeObjectURL(url);
  }
}
