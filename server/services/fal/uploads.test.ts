/*
 * Checks how pictures are prepared for Fal with generated images on both sides of the limits. Each
 * test passes through the real decoding and scaling, and sharp reads the result back where it was
 * changed.
 */
import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { normalizeImageForFal } from './uploads.ts';

const MAX_BYTES = 9 * 1024 * 1024;
const toDataUrl = (bytes: Buffer) => `data:image/png;base64,${bytes.toString('base64')}`;
const plain = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'teal' } });

test('a picture within the limits stays as it is, byte for byte', async () => {
  // 3840 is the longest side that passes untouched, and one flat colour keeps the file small.
  const picture = await plain(3840, 3840).png().toBuffer();
  expect(await normalizeImageForFal(toDataUrl(picture))).toEqual(picture);
  expect(await normalizeImageForFal(picture.toString('base64'))).toEqual(picture);
});

test('a picture that is too wide shrinks, and a photo taken upright stays upright', async () => {
  // Orientation 6 means a quarter turn, so 3841 x 100 is seen as 100 x 3841. The turn must end up
  // in the pixels, because the result carries no orientation.
  const photo = await plain(3841, 100).withMetadata({ orientation: 6 }).jpeg().toBuffer();
  const { format, width, height, orientation } = await sharp(
    await normalizeImageForFal(toDataUrl(photo)),
  ).metadata();
  expect({ format, width, height, orientation }).toEqual({
    format: 'jpeg',
    width: 100,
    height: 3840,
    orientation: undefined,
  });
});

test('a picture with too many bytes is pressed until it fits', async () => {
  // Uncompressed noise takes 3000 x 2400 x 3 = 21,600,000 bytes, well above the 9,437,184 allowed,
  // while both sides stay below 3840.
  const [width, height] = [3000, 2400];
  const noise = await sharp(randomBytes(width * height * 3), {
    raw: { width, height, channels: 3 },
  })
    .png({ compressionLevel: 0 })
    .toBuffer();
  const smaller = await normalizeImageForFal(toDataUrl(noise));
  expect(smaller.length).toBeLessThanOrEqual(MAX_BYTES);
  expect(await sharp(smaller).metadata()).toMatchObject({ format: 'jpeg' });
});
