import { Failure } from '../../shared/failure.ts';
import type { MediaType } from '../../shared/library-documents.ts';

/** Pictures that no browser shows. */
const UNSHOWN = ['image/tiff', 'image/heic', 'image/heif', 'image/jp2', 'image/jxl'];

const FAMILIES = { images: 'image', videos: 'video', audios: 'audio' };

export function requireMediaFamily(type: MediaType, mimeType: string) {
  if (!mimeType.startsWith(`${FAMILIES[type]}/`)) throw unsupported(type);
}

const unsupported = (type: MediaType, cause?: unknown) =>
  new Failure(`Unsupported ${FAMILIES[type]} type.`, { cause });

/**
 * The bytes as the window can show them. The declared type may be wrong: a film that calls itself a
 * picture is refused, and a picture in a format that browsers don't know becomes a PNG.
 */
export async function toShowableMedia(type: MediaType, buffer: Buffer, declaredType: string) {
  const { fileTypeFromBuffer } = await import('file-type');
  const actualType = (await fileTypeFromBuffer(buffer))?.mime ?? '';
  const isPicture = actualType.startsWith('image/');
  const isRecording = /^(audio|video)\//.test(actualType);
  if (type === 'images' ? isRecording : isPicture) throw unsupported(type);
  if (!UNSHOWN.includes(actualType)) return { buffer, mimeType: declaredType };
  try {
    const { default: sharp } = await import('sharp');
    return { buffer: await sharp(buffer).autoOrient().png().toBuffer(), mimeType: 'image/png' };
  } catch (error) {
    throw unsupported(type, error);
  }
}
