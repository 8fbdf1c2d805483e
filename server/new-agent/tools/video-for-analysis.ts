import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { splitDataUrl } from '../../utils/data-url.ts';
import { readRecording, runFFmpeg } from '../../utils/ffmpeg.ts';
import { inTemporaryFolder } from '../../utils/temporary-folder.ts';

const PURPOSE = 'video-analysis';

/** The largest video that is sent to a model, in bytes. */
const LARGEST_COPY = 14 * 1024 ** 2;

/**
 * The settings for the copy, from the best quality to the smallest file. Rates are in bits per
 * second.
 */
const PROFILES = [
  profile('480p-30fps', 480, 30, 24, '1800k', '3600k', '64k'),
  profile('480p-30fps-compact', 480, 30, 28, '1000k', '2000k', '48k'),
  profile('480p-15fps', 480, 15, 30, '600k', '1200k', '40k'),
  profile('360p-8fps', 360, 8, 31, '300k', '600k', '32k'),
];

function profile(
  name: string,
  height: number,
  fps: number,
  crf: number,
  rate: string,
  buffer: string,
  audioRate: string,
) {
  const size = `scale=w=iw:h='min(${height},ih)'`;
  const options = [
    '-vf',
    `${size}:force_original_aspect_ratio=decrease:force_divisible_by=2`,
    '-fpsmax',
    `${fps}`,
    '-c:v',
    'libx264',
    '-preset',
    'veryfast',
    '-pix_fmt',
    'yuv420p',
    '-crf',
    `${crf}`,
    '-maxrate',
    rate,
    '-bufsize',
    buffer,
    '-c:a',
    'aac',
    '-b:a',
    audioRate,
    '-ac',
    '1',
    '-ar',
    '16000',
    '-movflags',
    '+faststart',
  ];
  return { name, options };
}

const EXTENSIONS: Record<string, string> = {
  'video/mp4': 'mp4',
  'video/quicktime': 'mov',
  'video/webm': 'webm',
};

/** A copy of the video that is small enough for a model, as a data URL. */
export async function resizeVideoForAnalysis(
  dataUrl: string,
  signal?: AbortSignal,
  largest?: number,
) {
  const { type = '', payload = '' } = splitDataUrl(dataUrl) ?? {};
  const extension = EXTENSIONS[type];
  if (!extension) throw new Error('Could not decode video for analysis.');
  return inTemporaryFolder(PURPOSE, async (folder) => {
    const input = join(folder, `input.${extension}`);
    await writeFile(input, payload, 'base64');
    return makeSmallCopy(input, folder, signal, largest);
  });
}

/**
 * The same for a video file, which may be too large for a data URL. Undefined when it contains no
 * video.
 */
export async function resizeVideoFileForAnalysis(file: string, signal?: AbortSignal) {
  // A file that can't be read, or a missing FFmpeg, is told by FFmpeg's own failure below.
  const recording = await readRecording(file).catch(() => undefined);
  if (recording && !recording.video) return undefined;
  return inTemporaryFolder(PURPOSE, (folder) => makeSmallCopy(file, folder, signal));
}

async function makeSmallCopy(
  input: string,
  folder: string,
  signal?: AbortSignal,
  largest = LARGEST_COPY,
) {
  for (const { name, options } of PROFILES) {
    const copy = join(folder, `analysis-${name}.mp4`);
    await runFFmpeg({ input, output: [...options, copy] }, { label: 'Video resize', signal });
    const bytes = await readFile(copy);
    if (!bytes.length) throw new Error('Video resize produced an empty file.');
    if (bytes.length <= largest) return `data:video/mp4;base64,${bytes.toString('base64')}`;
  }
  throw new Error(
    'The analysis copy is still too large after adaptive compression. Trim the video, then try again.',
  );
}
