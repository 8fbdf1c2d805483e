/*
 * Records one-second clips with FFmpeg, passes them through the fitting as data URLs and measures
 * what comes back. Clips that need no change must return as the identical text.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { record } from '../../testing/media-samples.ts';
import { measureVideo } from '../../utils/ffmpeg.ts';
import { fitReferenceClip } from './fit-reference-clip.ts';

const folder = mkdtempSync(join(tmpdir(), 'morlavex-clips-'));
afterAll(() => rmSync(folder, { recursive: true }));

function film(size: string) {
  const path = join(folder, `${size}.mp4`);
  record('-f', 'lavfi', '-i', `color=red:size=${size}:rate=5:duration=1`, path);
  return `data:video/mp4;base64,${readFileSync(path, 'base64')}`;
}

test.each([
  ['1920x1080', { width: 1284, height: 722 }],
  ['1080x1920', { width: 722, height: 1284 }],
  ['320x180', { width: 854, height: 480 }],
])('a reference clip of %s gets a size that Seedance 2 takes', async (size, expected) => {
  const clip = await fitReferenceClip('pika-seedance-2-fast', film(size));
  const path = join(folder, 'fitted.mp4');
  writeFileSync(path, clip.replace('data:video/mp4;base64,', ''), 'base64');
  // A failed resize only logs a warning and returns the given clip, so the measured size is what
  // proves the change.
  expect(await measureVideo(path)).toMatchObject(expected);
});

test('every other reference clip stays as it is', async () => {
  const [large, usual] = [film('1920x1080'), film('1280x720')];
  // Comparing first keeps a failure from printing the whole base64 text.
  expect((await fitReferenceClip('pika-seedance-2-5', large)) === large).toBe(true);
  expect((await fitReferenceClip('kie-seedance-2', usual)) === usual).toBe(true);
  const address = 'https://example.com/film.mp4';
  expect(await fitReferenceClip('kie-seedance-2', address)).toBe(address);
});
