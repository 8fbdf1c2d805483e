import { execFileSync } from 'node:child_process';
import sharp from 'sharp';

/** A valid PNG picture of one pixel. */
export const PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/** A small photograph, as the window sends it. */
export async function drawPhoto() {
  const create = { width: 60, height: 40, channels: 3, background: 'teal' } as const;
  const bytes = await sharp({ create }).jpeg().toBuffer();
  return `data:image/jpeg;base64,${bytes.toString('base64')}`;
}

/** FFmpeg arguments for a test video that needs no input file. */
export const film = (color: string, seconds = 1) => [
  '-f',
  'lavfi',
  '-i',
  `color=${color}:size=64x64:rate=10:duration=${seconds}`,
];
export const tone = (seconds = 1) => ['-f', 'lavfi', '-i', `sine=duration=${seconds}`];

/** Writes a test recording with FFmpeg. The extension of the path decides about the format. */
export const record = (...options: string[]) =>
  execFileSync('ffmpeg', ['-loglevel', 'error', '-y', ...options]);

/** A film of one second as the bytes of an MP4 file. */
export const recordMp4 = () =>
  record(
    ...film('red'),
    '-pix_fmt',
    'yuv420p',
    '-movflags',
    'frag_keyframe+empty_moov',
    '-f',
    'mp4',
    'pipe:1',
  );
