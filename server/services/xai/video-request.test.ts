/*
 * Checks how video inputs become xAI's path and body, without any network. The cases cover the
 * replaced settings of a plain generation, the edits and extensions of another model, and the
 * combinations that are refused.
 */
import { expect, test } from 'vitest';
import { toXaiVideoRequest, type XaiVideoInputs } from './video-request.ts';

/**
 * Everything except the prompt is left to the defaults, so each case names only what it changes.
 */
const order = (inputs: Partial<XaiVideoInputs>) =>
  toXaiVideoRequest({ prompt: 'A fox', ...inputs });

// Durations are limited to 15 seconds, and 0 or NaN becomes 6. In the last case the empty
// reference is dropped first, and then seven of the eight letters are kept.
test.each<[Partial<XaiVideoInputs>, object]>([
  [{}, { duration: 6, aspect_ratio: '16:9', resolution: '720p' }],
  [
    { duration: 20, aspectRatio: '2:3', resolution: ' 1080P ' },
    { duration: 15, aspect_ratio: '2:3', resolution: '1080p' },
  ],
  [
    { duration: Number.NaN, aspectRatio: '21:9', resolution: '4k' },
    { duration: 6, aspect_ratio: '16:9', resolution: '720p' },
  ],
  [{ duration: 0 }, { duration: 6 }],
  [{ modelId: 'grok-imagine-video-1.5-preview' }, { model: 'grok-imagine-video-1.5' }],
  [{ imageBase64: 'data:a' }, { image: { url: 'data:a' } }],
  [
    { referenceImages: ['', ...'abcdefgh'], resolution: '1080p' },
    { resolution: '720p', reference_images: [...'abcdefg'].map((url) => ({ url })) },
  ],
])('%o is ordered as %o', (inputs, body) => {
  // `toMatchObject` compares only the listed fields, so a case needn't repeat the whole body.
  expect(order(inputs)).toMatchObject({ path: '/videos/generations', body });
});

test('another model edits and extends', () => {
  const source = { modelId: 'grok-next', motionReferenceUrl: 'data:video', duration: 12 };
  const body = { model: 'grok-next', prompt: 'A fox', video: { url: 'data:video' } };
  // `toEqual` also shows that an edit sends no duration, while the extension below shortens 12
  // seconds to 10.
  expect(order({ ...source, mode: 'edit-video' })).toEqual({ path: '/videos/edits', body });
  expect(order({ ...source, mode: 'extend-video' })).toEqual({
    path: '/videos/extensions',
    body: { ...body, duration: 10 },
  });
});

// The second case names no mode, so the pair of frame and references is refused even for the
// default mode.
test.each<[Partial<XaiVideoInputs>, string]>([
  [{ mode: 'edit-video' }, 'does not support native video editing or extension in Morlavex.'],
  [
    { imageBase64: 'a', referenceImages: ['b'] },
    'cannot combine a starting image with reference images.',
  ],
  [{ mode: 'image-to-video' }, 'image-to-video requires an image input.'],
  [{ mode: 'reference-to-video' }, 'reference-to-video requires at least one reference image.'],
])('%o is refused', (inputs, reason) => {
  expect(() => order(inputs)).toThrow(`grok-imagine-video-1.5 ${reason}`);
});

test('an edit needs its video', () => {
  // The default model would refuse these modes before the missing video is noticed.
  const modelId = 'grok-next';
  expect(() => order({ modelId, mode: 'edit-video' })).toThrow('xAI video edit requires a source');
  expect(() => order({ modelId, mode: 'extend-video' })).toThrow('xAI video extension requires');
});
