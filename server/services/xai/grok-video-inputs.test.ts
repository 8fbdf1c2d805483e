/*
 * Checks the fitting of video inputs with small pictures drawn by sharp, so real image bytes go
 * through the code.
 */
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { fitGrokVideoInputs } from './grok-video-inputs.ts';

async function picture(width: number, height: number) {
  const image = sharp({ create: { width, height, channels: 3, background: 'teal' } });
  return `data:image/png;base64,${(await image.png().toBuffer()).toString('base64')}`;
}

// A supported ratio wins over the pictures, as 3:2 does over 300 by 400. An unsupported one gives
// way to the pictures, and without any only its orientation counts.
test.each([
  ['Auto', undefined, '16:9'],
  ['2:1', undefined, '16:9'],
  ['9:21', undefined, '9:16'],
  ['3:2', [300, 400], '3:2'],
  ['21:9', [300, 400], '3:4'],
] as const)('%s with a picture of %s becomes %s', async (aspectRatio, size, expected) => {
  const referenceImages = size ? [await picture(...size)] : [];
  const fitted = await fitGrokVideoInputs({ aspectRatio, referenceImages });
  expect(fitted.aspectRatio).toBe(expected);
});

test('the first frame is cut to the shape of the film, references stay whole', async () => {
  const address = 'https://example.com/fox.png';
  const { imageBase64 = '', referenceImages } = await fitGrokVideoInputs({
    aspectRatio: '1:1',
    imageBase64: await picture(300, 200),
    referenceImages: [address, await picture(1000, 2000)],
  });
  const sizeOf = async (image = '') => {
    const bytes = Buffer.from(image.replace('data:image/jpeg;base64,', ''), 'base64');
    const { width, height } = await sharp(bytes).metadata();
    return [width, height];
  };
  // Only the shape is compared here, since the pixel size of the crop is up to the sizing helper.
  const [side, height] = await sizeOf(imageBase64);
  expect(side).toBe(height);
  expect(referenceImages[0]).toBe(address);
  // Both sides shrink by the same factor, 0.96, so the reference keeps its shape of 1:2.
  expect(await sizeOf(referenceImages[1])).toEqual([960, 1920]);
});
