/*
 * Checks that transparent pictures get a background on which the drawing shows, and that others
 * come back untouched. The drawings are made on the spot, with a transparent edge whose pixels
 * reveal the chosen background.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { makeOpaque, makeOpaqueDataUrl } from './opaque-picture.ts';

/** A square drawing with a transparent edge around it. */
const drawing = (background: string) =>
  sharp({ create: { width: 60, height: 60, channels: 4, background } })
    .extend({ top: 20, bottom: 20, left: 20, right: 20, background: 'transparent' })
    .png()
    .toBuffer();

// Only an average brightness above 200 leads to black: the sticker's orange has about 153 and gets
// white, pure white has 255.
test.each([
  ['a dark logo', () => drawing('#223'), [255, 255, 255]],
  ['a colourful sticker', () => drawing('#e84'), [255, 255, 255]],
  ['a white logo', () => drawing('white'), [0, 0, 0]],
  [
    'a grey one',
    async () =>
      sharp(await drawing('#333'))
        .greyscale()
        .toBuffer(),
    [255, 255, 255],
  ],
])('%s is put where it shows', async (_name, draw, ground) => {
  const picture = sharp(await makeOpaque(await draw())).toColourspace('srgb');
  const { data, info } = await picture.raw().toBuffer({ resolveWithObject: true });
  // 60 pixels plus 20 on either side make 100, and three channels mean that the transparency is
  // gone.
  expect([info.width, info.channels]).toEqual([100, 3]);
  expect([...data.subarray(0, 3)]).toEqual(ground);
});

test('what has no transparency stays as it is', async () => {
  const opaque = await sharp(await drawing('teal'))
    .flatten()
    .ensureAlpha()
    .png()
    .toBuffer();
  // An alpha channel that is opaque throughout must give back the very same buffer, not a
  // re-encoded copy.
  expect(await makeOpaque(opaque)).toBe(opaque);
  const address = 'https://example.com/logo.png';
  expect(await makeOpaqueDataUrl(address)).toBe(address);
});
