/*
 * Checks how aspect ratios are read from text, matched to a supported list and inferred from input
 * pictures. Small JPEGs made in memory travel as data URLs through the same path as a user's
 * pictures: decode, measure as seen, then pick a ratio or an OpenAI size. The tables mix ordinary
 * proportions with ties, zeros and unknown words, so they also fix which fallback applies.
 */
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  getClosestSupportedAspectRatio,
  getImageDimensions,
  getOpenAICustomSizeForDimensions,
  inferOpenAICustomSizeFromImageInputs,
  mapAspectRatio,
  parseAspectRatioValue,
  resolveProviderAspectRatio,
} from './aspect-ratio.ts';

// The inference logs its answer and an input that can't be decoded may log a warning, so both
// methods are muted before each test and restored after it.
beforeEach(() => {
  for (const method of ['log', 'warn'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});
afterEach(() => vi.restoreAllMocks());

/**
 * The orientation is only written as metadata, and the pixels stay as created. A picture with
 * orientation 6 is therefore stored with the given width and height but seen with the two swapped.
 */
async function picture(width: number, height: number, orientation = 1) {
  const image = sharp({ create: { width, height, channels: 3, background: 'red' } });
  const bytes = await image.withMetadata({ orientation }).jpeg().toBuffer();
  return `data:image/jpeg;base64,${bytes.toString('base64')}`;
}

test.each([
  ...['3:2', '1.5:1', ' 1500x1000 ', '1500X1000'].map((text) => ({ text, ratio: 1.5 })),
  ...['3 : 2', '0:1', '1:0', '3:2:1', 'auto', '', '1.5x1'].map((text) => ({ text, ratio: null })),
])('"$text" means $ratio', ({ text, ratio }) => {
  expect(parseAspectRatioValue(text)).toBe(ratio);
});

// 2000x1000 is a ratio of 2, which is a factor of 2 from both 1:1 and 4:1. The two rows with
// swapped lists show that such a tie goes to the ratio listed first. By plain subtraction 1:1
// would win both.
test.each([
  { size: [1800, 1000], supported: ['16:9', '4:3', '1:1'], closest: '16:9' },
  { size: [2000, 1000], supported: ['1:1', '4:1'], closest: '1:1' },
  { size: [2000, 1000], supported: ['4:1', '1:1'], closest: '4:1' },
  { size: [2000, 1000], supported: ['auto', 'wide'], closest: '3:2' },
  { size: [0, 1000], supported: ['16:9'], closest: '3:2' },
] as const)(
  '$size is closest to $closest in $supported',
  ({ size: [width, height], supported, closest }) => {
    expect(getClosestSupportedAspectRatio(width, height, supported, '3:2')).toBe(closest);
  },
);

test('"auto" follows the first input that can be read', async () => {
  const supportedRatios = ['16:9', '9:16'];
  const imageInputs = [
    'https://example.test/a.png',
    'data:image/png;base64,AA',
    await picture(90, 160),
  ];
  const resolve = (more: object) =>
    resolveProviderAspectRatio({ aspectRatio: 'auto', imageInputs, supportedRatios, ...more });
  // The first two inputs yield no size, so the 90x160 picture decides.
  expect(await resolve({})).toBe('9:16');
  expect(await resolve({ aspectRatio: undefined, imageInputs: imageInputs[2] })).toBe('9:16');
  expect(await resolve({ aspectRatio: '7:3' })).toBe('7:3');
  expect(await resolve({ nativeAuto: true })).toBe('Auto');
  expect(await resolve({ imageInputs: imageInputs.slice(0, 2) })).toBe('1:1');
  expect(await resolve({ imageInputs: undefined, fallback: '16:9' })).toBe('16:9');
  // 90 / 160 is 0.5625, and 1536 * 0.5625 is 864, already a multiple of 16.
  expect(await inferOpenAICustomSizeFromImageInputs(imageInputs)).toBe('864x1536');
  expect(await inferOpenAICustomSizeFromImageInputs('')).toBeNull();
});

test('a photo that lies on its side is measured as it is seen', async () => {
  expect(await getImageDimensions(await picture(160, 90, 6))).toEqual({ width: 90, height: 160 });
});

// The long edge stays 1536 and the other is rounded to a multiple of 16. For 5:4, 1536 / 1.25 is
// 1228.8, or 76.8 steps, which becomes 77 * 16 = 1232. Proportions beyond 3:1 are clamped, so
// 5000x1000 gets 1536 / 3 = 512.
test.each([
  { width: 1, height: 1, size: '1536x1536' },
  { width: 1920, height: 1080, size: '1536x864' },
  { width: 1080, height: 1920, size: '864x1536' },
  { width: 5, height: 4, size: '1536x1232' },
  { width: 21, height: 9, size: '1536x656' },
  { width: 5000, height: 1000, size: '1536x512' },
  { width: 1, height: 9, size: '512x1536' },
  { width: 0, height: 100, size: null },
  { width: Number.NaN, height: 100, size: null },
])('OpenAI draws $width x $height as $size', ({ width, height, size }) => {
  expect(getOpenAICustomSizeForDimensions(width, height)).toBe(size);
});

test('ratios outside the fixed table are square', () => {
  expect(['21:9', '7:3', 'auto', 'Auto'].map(mapAspectRatio)).toEqual([
    '21:9',
    '1:1',
    '1:1',
    '1:1',
  ]);
});
