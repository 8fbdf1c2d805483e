/*
 * Checks that peaks are scaled to the loudest sample with a floor of 0.04, and that placeholders
 * are repeatable and within range.
 */
import { expect, test } from 'vitest';
import { computeAudioPeaks, placeholderAudioPeaks } from './audio-peaks.ts';

const sound = (...channels: number[][]) => ({
  numberOfChannels: channels.length,
  length: channels[0]?.length ?? 0,
  getChannelData: (i: number) => Float32Array.from(channels[i] ?? []),
});

test('the loudest channel of each slice counts, measured against the loudest of all', () => {
  const left = [0.1, 0, 0, -0.5, 0, 0];
  const right = [0, 0, 0.25, 0, 0, 0];
  // Six samples make three slices of two, with peaks 0.1, 0.5 and 0. Divided by 0.5 they give 0.2,
  // 1 and 0, and the last is raised to 0.04.
  expect(computeAudioPeaks(sound(left, right), 3)).toEqual([expect.closeTo(0.2), 1, 0.04]);
});

test('a sound shorter than the picture, and a silent one', () => {
  // With 50 samples for 96 bars, bars 0 to 49 have sound and bar 50 is the first on the floor.
  const short = computeAudioPeaks(sound(Array(50).fill(0.5)));
  expect([short.length, short[49], short[50]]).toEqual([96, 1, 0.04]);
  expect(new Set(computeAudioPeaks(sound(Array(500).fill(0))))).toEqual(new Set([0.04]));
});

test.each(['', '/library/audios/a.mp3:Rain', 'ünïcode'])('a placeholder for "%s"', (seed) => {
  const peaks = placeholderAudioPeaks(seed);
  expect(peaks).toHaveLength(96);
  expect(placeholderAudioPeaks(seed)).toEqual(peaks);
  expect(Math.min(...peaks)).toBeGreaterThanOrEqual(0.08);
  expect(Math.max(...peaks)).toBeLessThanOrEqual(1);
});
