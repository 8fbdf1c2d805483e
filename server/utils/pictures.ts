import type { SharpOptions } from 'sharp';

/** The largest photo that phones take in one piece. Turned upright, one of this size takes 1 GB. */
export const MOST_PIXELS = 12_000 * 9_000;

/**
 * Every picture is opened here: a few kilobytes may claim to be a picture that fills the memory.
 * By default one with a part missing is an error.
 */
export async function openPicture(
  source: string | Uint8Array,
  options: Pick<SharpOptions, 'density' | 'failOn' | 'raw'> = {},
) {
  // Loaded with the first picture, since it would hold up the start.
  const { default: sharp } = await import('sharp');
  // Its cache knows files by their names, and goes on answering for a picture that was replaced.
  sharp.cache(false);
  return sharp(source, { failOn: 'truncated', limitInputPixels: MOST_PIXELS, ...options });
}
