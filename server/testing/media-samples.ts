import { execFileSync } from 'node:child_process';

/** A whole picture, of one pixel. */
export const PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/** Sources of FFmpeg that need no file. */
export const film = (color: string, seconds = 1) => [
  '-f',
  'lavfi',
  '-i',
  `color=${color}:size=64x64:rate=10:duration=${seconds}`,
];
export const tone = (seconds = 1) => ['-f', 'lavfi', '-i', `sine=duration=${seconds}`];

/** Makes a recording; the path decides on its format. */
export const record = (...options: string[]) =>
  execFileSync('ffmpeg', ['-loglevel', 'error', '-y', ...options]);
