/*
 * Fixes the frame sizes for films and how pictures are fitted into them. Start frames are cropped
 * to fill the whole frame, while a reference picture keeps its top and gets black margins. The
 * tests paint coloured areas, run them through the conversion and read pixels back, so a wrong
 * crop shows up as a wrong colour.
 */
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  fitReferenceImage,
  normalizeImageDataUrlForVeo,
  normalizeImageForVeo,
  videoFrameSize,
} from './input-image-sizing.ts';

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

// The long side is fixed by the resolution and the other is rounded to the nearest even number.
// For 21:9 at 1080p, 1920 * 9 / 21 is 822.9, which becomes 822, and at 4K 1645.7 becomes 1646. A
// ratio that can't be read counts as 16:9.
test.each([
  { ratio: '16:9', sizes: ['3840x2160', '1920x1080', '1280x720', '910x512'] },
  { ratio: '9:16', sizes: ['2160x3840', '1080x1920', '720x1280', '512x910'] },
  { ratio: '1:1', sizes: ['3840x3840', '1920x1920', '1280x1280', '910x910'] },
  { ratio: '4:3', sizes: ['3840x2880', '1920x1440', '1280x960', '910x682'] },
  { ratio: '3:4', sizes: ['2880x3840', '1440x1920', '960x1280', '682x910'] },
  { ratio: '21:9', sizes: ['3840x1646', '1920x822', '1280x548', '910x390'] },
  { ratio: ' 16 : 9 ', sizes: ['3840x2160', '1920x1080', '1280x720', '910x512'] },
  { ratio: 'wide', sizes: ['3840x2160', '1920x1080', '1280x720', '910x512'] },
])('$ratio in every resolution', ({ ratio, sizes }) => {
  const found = ['4K', '1080p', '720p', '512p'].map((resolution) => {
    const { width, height } = videoFrameSize(ratio, resolution);
    return `${width}x${height}`;
  });
  expect(found).toEqual(sizes);
  // Names of resolutions are case-sensitive: "4k" isn't "4K" and gets the size for 720p.
  expect(videoFrameSize(ratio, '4k')).toEqual(videoFrameSize(ratio, '720p'));
});

test('a small photo on its side fills the upright frame with its middle', async () => {
  // When rotated upright, the picture is green, red and green from top to bottom.
  const red = { create: { width: 100, height: 100, channels: 3, background: 'red' } } as const;
  // The stored strip is 300x100 with a red square in the middle, and orientation 6 makes it
  // 100x300 when seen. The source size expected below is the stored one, before the turn.
  const photo = await sharp(red)
    .extend({ left: 100, right: 100, background: 'green' })
    .withMetadata({ orientation: 6 })
    .png()
    .toBuffer();
  const dataUrl = `data:image/png;base64,${photo.toString('base64')}`;
  const frame = (await normalizeImageForVeo(dataUrl, '1:1', '512p'))!;
  expect(frame).toMatchObject({
    mimeType: 'image/jpeg',
    sourceWidth: 300,
    sourceHeight: 100,
    outputWidth: 910,
    outputHeight: 910,
    targetAspectRatio: '1:1',
    targetResolution: '512p',
  });
  const { width, height, format } = await sharp(frame.buffer).metadata();
  expect([width, height, format]).toEqual([910, 910, 'jpeg']);
  const { dominant } = await sharp(frame.buffer).stats();
  // The named colour green has no red component, so a high red value means that the middle square
  // fills the frame.
  expect(dominant.r).toBeGreaterThan(200);
  expect(await normalizeImageDataUrlForVeo(dataUrl, '1:1', '512p')).toBe(
    `data:image/jpeg;base64,${frame.imageBytes}`,
  );
});

test('an upright reference keeps its top in a wide clip, with a margin beside it', async () => {
  // The picture is 100x400, with red in the top quarter and green below. Cropped around its centre
  // to fill 16:9, it would show no red at all.
  const portrait = await sharp({
    create: { width: 100, height: 300, channels: 3, background: 'green' },
  })
    .extend({ top: 100, background: 'red' })
    .png()
    .toBuffer();
  const fitted = await fitReferenceImage(
    `data:image/png;base64,${portrait.toString('base64')}`,
    '16:9',
  );
  const bytes = Buffer.from(fitted.replace('data:image/jpeg;base64,', ''), 'base64');
  const { data, info } = await sharp(bytes).raw().toBuffer({ resolveWithObject: true });
  const brightest = (x: number, y: number) => {
    // Raw pixels lie row by row with their channels side by side. With three channels, the point
    // (10, 360) in a frame 1280 wide starts at (360 * 1280 + 10) * 3 = 1382430.
    const at = (y * info.width + x) * info.channels;
    const colors = [...data.subarray(at, at + 3)];
    // JPEG is lossy, so black is anything below 30 rather than exactly zero.
    return Math.max(...colors) < 30
      ? 'black'
      : ['red', 'green'][colors.indexOf(Math.max(...colors))];
  };
  expect([info.width, info.height]).toEqual([1280, 720]);
  expect([brightest(640, 10), brightest(640, 700), brightest(10, 360)]).toEqual([
    'red',
    'green',
    'black',
  ]);
});

// An empty input gives null from the data URL variant, whereas paths, web addresses and data URLs
// of other types make the conversion itself reject.
test('takes data URLs only', async () => {
  expect(await normalizeImageDataUrlForVeo('', '1:1', '720p')).toBeNull();
  for (const input of [
    '/library/images/a.png',
    'https://example.test/a.png',
    'data:text/plain,a',
  ]) {
    await expect(normalizeImageForVeo(input, '1:1', '720p')).rejects.toThrow(
      'Invalid image input format for Veo (expected data URL)',
    );
  }
});
