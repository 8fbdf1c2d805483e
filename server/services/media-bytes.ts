import { Failure } from '../../shared/failure.ts';
import type { MediaType } from '../../shared/library-documents.ts';

/** Pictures that no browser shows. */
const UNSHOWN = ['image/tiff', 'image/heic', 'image/heif', 'image/jp2', 'image/jxl'];

/** Pictures that can be told whole from damaged. */
const CHECKED = ['image/jpeg', 'image/png', 'image/webp', 'image/gif'];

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
export async function toShowableMedia(
  type: MediaType,
  buffer: Buffer,
  declaredType: string,
  { isPaid = false } = {},
) {
  const { fileTypeFromBuffer } = await import('file-type');
  const actualType = (await fileTypeFromBuffer(buffer))?.mime ?? '';
  const isPicture = actualType.startsWith('image/');
  const isRecording = /^(audio|video)\//.test(actualType);
  if (type === 'images' ? isRecording : isPicture) throw unsupported(type);
  if (!UNSHOWN.includes(actualType)) {
    if (CHECKED.includes(actualType) && !isPaid) await requireWholePicture(buffer);
    return { buffer, mimeType: declaredType };
  }
  try {
    const { default: sharp } = await import('sharp');
    return { buffer: await sharp(buffer).autoOrient().png().toBuffer(), mimeType: 'image/png' };
  } catch (error) {
    throw unsupported(type, error);
  }
}

/** Browsers would show the part that is there, and every model would refuse it. */
async function requireWholePicture(buffer: Buffer) {
  const { default: sharp } = await import('sharp');
  try {
    await sharp(buffer, { failOn: 'truncated', limitInputPixels: false }).resize(16).toBuffer();
  } catch (error) {
    throw new Failure('The picture is damaged or incomplete.', { cause: error });
  }
}
