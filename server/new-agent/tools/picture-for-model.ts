import { splitDataUrl } from '../../utils/data-url.ts';
import { openPicture } from '../../utils/pictures.ts';

/** The largest size that models use, in pixels. */
const LONGEST_SIDE = 2048;
const LARGEST_UNCHANGED = 1024 ** 2;
const QUALITY = 90;

/**
 * Returns a picture for a model as a data URL. A large one is reduced, so that sending it doesn't
 * take minutes.
 */
export async function resizePictureForModel(dataUrl: string) {
  const bytes = Buffer.from(splitDataUrl(dataUrl)?.payload ?? '', 'base64');
  const picture = await openPicture(bytes);
  const { width, height, hasAlpha } = await picture.metadata();
  if (Math.max(width, height) <= LONGEST_SIDE && bytes.length <= LARGEST_UNCHANGED) return dataUrl;
  const inside = { width: LONGEST_SIDE, height: LONGEST_SIDE, fit: 'inside' } as const;
  const smaller = picture.resize({ ...inside, withoutEnlargement: true });
  // JPEG would turn transparent areas black.
  const type = hasAlpha ? 'webp' : 'jpeg';
  const copy = await smaller.toFormat(type, { quality: QUALITY }).toBuffer();
  return `data:image/${type};base64,${copy.toString('base64')}`;
}
