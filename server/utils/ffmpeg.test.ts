import { afterEach, expect, test, vi } from 'vitest';
import { isFFmpegAvailable } from './ffmpeg.ts';

afterEach(() => vi.unstubAllEnvs());

test.each([
  // Node doesn't know the option `-version` and ends with an error.
  { program: process.execPath, available: false },
  { program: '/no/such/ffmpeg', available: false },
  { program: '', available: true },
])('FFmpeg at "$program": $available', async ({ program, available }) => {
  vi.stubEnv('FFMPEG_PATH', program);
  expect(await isFFmpegAvailable()).toBe(available);
});
