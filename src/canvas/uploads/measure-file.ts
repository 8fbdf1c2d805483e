import type { MediaKind } from '../../../shared/media-types.ts';
import { measurePicture } from '../../generation/measure-results.ts';
import { measureVideo } from '../../generation/video-frames.ts';

/** The aspect ratio of a picture or clip before it is uploaded. Undefined if the page can't read it. */
export async function measureFile(file: File, kind: MediaKind) {
  if (kind === 'audio') return undefined;
  const url = URL.createObjectURL(file);
  try {
    return await (kind === 'image' ? measurePicture(url) : measureVideo(url));
  } finally {
    URL.revokeObjectURL(url);
  }
}
