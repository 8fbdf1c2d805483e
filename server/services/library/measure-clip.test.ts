/*
 * Measures the same recorded clip twice, by its library address and from a data URL, and expects
 * equal results. Addresses without a readable clip must give undefined instead of an error.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { film, record } from '../../testing/media-samples.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { measureClip } from './measure-clip.ts';

test('a clip of the library and one in a data URL have their measures, nonsense has none', async () => {
  const library = temporaryFolder('measured');
  // The library folder is read from the environment at each call, so this must precede the first
  // measurement.
  vi.stubEnv('LIBRARY_DIR', library);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  mkdirSync(join(library, 'videos'));
  const path = join(library, 'videos/clip.mp4');
  record(...film('red', 2), '-vf', 'scale=48:64', '-pix_fmt', 'yuv420p', path);
  const measures = { width: 48, height: 64, seconds: 2 };
  expect(await measureClip('/library/videos/clip.mp4?t=1')).toEqual(measures);
  const dataUrl = `data:video/mp4;base64,${readFileSync(path, 'base64')}`;
  expect(await measureClip(dataUrl)).toEqual(measures);
  // The second address has no library path and is no data URL, so nothing is fetched.
  for (const other of ['data:video/mp4;base64,AAAA', 'https://example.com/clip.mp4']) {
    expect(await measureClip(other)).toBeUndefined();
  }
  vi.unstubAllEnvs();
});
