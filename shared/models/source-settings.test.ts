/*
 * Fixes which settings takeSettingsFromSource reads from a measured clip and which it keeps from
 * the order. The cases run against the real model entries, so a change to a model's resolutions,
 * aspect ratios or durations can alter what is expected here.
 */
import { expect, test } from 'vitest';
import { takeSettingsFromSource } from './source-settings.ts';

/**
 * Measures as 9:16 and rounds to 12 seconds. The order below differs in all three settings, which
 * shows where a result came from.
 */
const clip = { width: 1080, height: 1920, seconds: 12.04 };
const asked = { aspectRatio: '21:9', resolution: '480p', duration: 6 };

// Where a model offers "Auto", that wins over the measured 9:16. The 18 is 12 seconds of source
// plus the 6 ordered, because that model counts the whole clip.
test.each([
  ['fal-minimax-h3', 'video-edit', { aspectRatio: '9:16', resolution: '2K', duration: 12 }],
  ['fal-seedance-2-5', 'video-edit', { aspectRatio: 'Auto', resolution: '1080p', duration: 12 }],
  ['fal-seedance-2-5', 'extend', { aspectRatio: 'Auto', resolution: '480p', duration: 18 }],
  ['gemini-omni', 'extend', { aspectRatio: '9:16', resolution: '480p', duration: 6 }],
] as const)('%s, %s: what the source decides is taken from it', (modelId, videoMode, settings) => {
  expect(takeSettingsFromSource({ ...asked, modelId, videoMode }, clip)).toEqual(settings);
});

// The shorter side counts, and 1088 lines still pass as 1080p.
test.each([
  [480, '720p'],
  [704, '720p'],
  [1088, '1080p'],
  [2160, '4K'],
])(
  'an edit of a clip with %d lines is made in %s, so that no detail is lost',
  (height, expected) => {
    const source = { width: 2 * height, height, seconds: 4 };
    const order = { modelId: 'gemini-omni', videoMode: 'video-edit' } as const;
    expect(takeSettingsFromSource(order, source).resolution).toBe(expected);
  },
);

// The ordered 6 seconds are dropped too, and toEqual ignores keys that are undefined.
test('of a source that can’t be measured, nothing is made up', () => {
  const order = { modelId: 'fal-minimax-h3', videoMode: 'video-edit', duration: 6 } as const;
  expect(takeSettingsFromSource(order)).toEqual({});
});

// Lengths are rounded first, so 10.6 counts as 11. The extension fails because 25 + 6 exceeds 30.
test.each([
  [
    'fal-minimax-h3',
    'video-edit',
    20,
    'MiniMax H3 edits clips of up to 15 seconds, and this one has 20. Trim it first.',
  ],
  ['kie-gemini-omni-video', 'video-edit', 10.6, 'up to 10 seconds, and this one has 11.'],
  [
    'kie-seedance-2-5',
    'extend',
    25,
    'extends clips to 30 seconds in all, and this one has 25. Choose a shorter duration, or trim it first.',
  ],
] as const)('%s refuses to %s %d seconds before it costs', (modelId, videoMode, seconds, words) => {
  const order = { ...asked, modelId, videoMode };
  expect(() => takeSettingsFromSource(order, { ...clip, seconds })).toThrow(words);
});
