import { splitDataUrl } from './data-url.ts';
import { makeOpaque, makeOpaqueDataUrl } from './opaque-picture.ts';
import { openPicture } from './pictures.ts';

const LONGEST_SIDE = 3840;
/** Kling and others refuse pictures of more than 10 MB, which many pictures in 4K have. */
const LARGEST = 9 * 1024 ** 2;

/** The picture, reduced to a smaller JPEG if it has too many pixels or bytes. */
export async function fitForClip(picture: Buffer<ArrayBuffer>): Promise<Buffer> {
  const { width, height } = (await (await openPicture(picture)).metadata()).autoOrient;
  const isTooLarge = Math.max(width, height) > LONGEST_SIDE || picture.length > LARGEST;
  let bytes: Buffer = isTooLarge ? await makeOpaque(picture) : picture;
  const fitInside = async (width: number, height: number) => {
    const whole = await openPicture(bytes);
    return whole.autoOrient().resize({ width, height, fit: 'inside', withoutEnlargement: true });
  };

  if (Math.max(width, height) > LONGEST_SIDE) {
    const smaller = await fitInside(LONGEST_SIDE, LONGEST_SIDE);
    bytes = await smaller.jpeg({ quality: 90 }).toBuffer();
  }
  const sideOf = (length: number, scale: number) => Math.max(1, Math.floor(length * scale));
  for (const [attempt, quality] of [82, 72, 62, 52, 50].entries()) {
    if (bytes.length <= LARGEST) break;
    const scale = 0.8 ** attempt;
    const smaller = await fitInside(sideOf(width, scale), sideOf(height, scale));
    bytes = await smaller.jpeg({ quality, mozjpeg: true }).toBuffer();
  }
  return bytes;
}

/**
 * Converts a picture for a clip: it gets a background if it is transparent, and becomes lighter if it has
 * too many bytes. Other pictures and web addresses are returned unchanged.
 */
export async function preparePictureForClip(dataUrl: string) {
  const opaque = await makeOpaqueDataUrl(dataUrl);
  const { type, payload } = splitDataUrl(opaque) ?? {};
  if (!type?.startsWith('image/') || !payload) return opaque;
  const bytes = Buffer.from(payload, 'base64');
  if (bytes.length <= LARGEST) return opaque;
  return `data:image/jpeg;base64,${(await fitForClip(bytes)).toString('base64')}`;
}
