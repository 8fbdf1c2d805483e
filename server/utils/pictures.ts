import type { SharpOptions } from 'sharp';

/**
 * The most pixels that a picture may have: the size of the largest phone photos. Turning one
 * upright takes 1 GB of memory.
 */
export const MAX_PIXELS = 12_000 * 9_000;

/**
 * Opens a picture with a limit on its size, since a file of a few kilobytes can decode to a picture
 * that fills the memory. Use it for every picture. An incomplete picture is an error by default.
 */
export async function openPicture(
  source: string | Uint8Array,
  options: Pick<SharpOptions, 'density' | 'failOn' | 'raw'> = {},
) {
  // `sharp` is loaded with the first picture, because loading it would delay the start.
  const { default: sharp } = await import('sharp');
  // The cache of `sharp` goes by file name, and would return the old picture after a file was
  // replaced.
  sharp.cache(false);
  return sharp(source, { failOn: 'truncated', limitInputPixels: MAX_PIXELS, ...options });
}
