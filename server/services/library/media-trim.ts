import { randomBytes } from 'node:crypto';
import { renameSync, rmSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import type { TrimmedMedia } from '../../../shared/library-documents.ts';
import {
  colourFilters,
  EVEN_SIDES,
  isFFmpegAvailable,
  readFrameTimes,
  readRecording,
  runFFmpeg,
} from '../../utils/ffmpeg.ts';
import { findFileInside, isInside } from '../../utils/file-inside.ts';
import { installAdvice } from '../../utils/installed-programs.ts';
import { UNFINISHED, writeSidecar } from './library-sidecar.ts';

export type TrimmedKind = 'video' | 'audio';

/**
 * The format of trimmed files. Sounds are encoded again, since a copied stream would keep its old
 * length.
 */
const formats: Record<TrimmedKind, { extension: string; options: string[] }> = {
  video: {
    extension: 'mp4',
    options: ['-c:v', 'libx264', '-c:a', 'aac', '-preset', 'fast', '-crf', '23'],
  },
  audio: { extension: 'm4a', options: ['-map', '0:a:0', '-c:a', 'aac', '-b:a', '192k'] },
};

/** The name of each kind in messages and logs. */
export const trimTitles: Record<TrimmedKind, string> = { video: 'Video', audio: 'Audio' };

/**
 * How many seconds shorter than requested a cut may be, since it ends with a whole frame or with
 * the sound.
 */
const TOLERATED_LOSS = 0.5;

interface TrimRequest {
  startTime: number;
  endTime: number;
}

/** Cuts a part out of a library video or sound and saves it as a new file in the same folder. */
export async function trimMedia(
  kind: TrimmedKind,
  folder: string,
  sourceUrl: unknown,
  { startTime, endTime }: Partial<TrimRequest>,
): Promise<TrimmedMedia> {
  const title = trimTitles[kind];
  if (typeof sourceUrl !== 'string' || !sourceUrl || startTime == null || endTime == null) {
    throw refusal(400, `${kind}Url, startTime, and endTime are required`);
  }
  if (![startTime, endTime].every((time) => Number.isFinite(time) && time >= 0)) {
    throw refusal(400, 'startTime and endTime must be finite non-negative numbers');
  }
  console.log(`[${title} Trim] Request: ${sourceUrl}, ${startTime}s to ${endTime}s`);
  if (!(await isFFmpegAvailable())) {
    throw refusal(
      500,
      `FFmpeg is not installed. ${title} trimming requires FFmpeg to be installed on the server. ${installAdvice('ffmpeg')}`,
    );
  }
  const source = await findSource(kind, folder, sourceUrl);

  const id = `${Date.now()}_${randomBytes(4).toString('hex')}`;
  const filename = `trimmed_${id}.${formats[kind].extension}`;
  const output = join(folder, filename);
  await trimWithFFmpeg(kind, source, output, startTime, endTime);
  try {
    writeSidecar(folder, {
      id,
      filename,
      prompt: `Trimmed ${kind} (${startTime.toFixed(1)}s - ${endTime.toFixed(1)}s)`,
      model: `${kind}-trim`,
      sourceUrl,
      trimStart: startTime,
      trimEnd: endTime,
      createdAt: new Date().toISOString(),
      type: `${kind}s`,
    });
  } catch (error) {
    // Without its description, the file would not appear in the history.
    rmSync(output, { force: true });
    throw error;
  }
  const url = `/library/${kind}s/${filename}`;
  console.log(`[${title} Trim] Saved: ${url}`);
  return { success: true, url, filename, duration: endTime - startTime };
}

const refusal = (statusCode: number, message: string) => new Failure(message, { statusCode });

async function findSource(kind: TrimmedKind, folder: string, url: string) {
  const [address = ''] = url.split('?', 1);
  if (address.startsWith('http')) throw refusal(400, `Only local library ${kind}s can be trimmed`);
  const home = `/library/${kind}s/`;
  const name = address.startsWith(home) && address.slice(home.length);
  const path = name && resolve(folder, name);
  if (!path || !isInside(folder, path)) throw refusal(400, `Invalid ${kind} URL format`);
  const file = await findFileInside(folder, path);
  if (file) return file;
  console.error(`[${trimTitles[kind]} Trim] Input file not found: ${path}`);
  throw refusal(404, `Source ${kind} not found`);
}

export async function trimWithFFmpeg(
  kind: TrimmedKind,
  input: string,
  output: string,
  start: number,
  end: number,
) {
  const duration = end - start;
  if (duration <= 0) {
    throw new Error('Invalid trim range: end time must be greater than start time');
  }
  // Written under a temporary name, so that the library never contains half a video.
  const unfinished = join(dirname(output), UNFINISHED + basename(output));
  // After the input, `-ss` decodes from the start, which makes the cut exact.
  const cut = ['-ss', `${start}`, '-t', `${duration}`];
  const filters = kind === 'video' ? ['-vf', await filtersFor(input)] : [];
  const args = [...cut, ...filters, ...formats[kind].options, unfinished];
  console.log(
    `[${trimTitles[kind]} Trim] Running FFmpeg with args:`,
    ['-i', input, ...args].join(' '),
  );
  try {
    await runFFmpeg({ input, output: args }, { label: 'FFmpeg', notStarted: 'FFmpeg error' });
    // Some recordings don't contain their length.
    const { duration: length } = await readRecording(input);
    await checkCut(kind, unfinished, Math.min(end, length) - start);
    renameSync(unfinished, output);
  } finally {
    rmSync(unfinished, { force: true });
  }
  console.log(`[${trimTitles[kind]} Trim] Successfully trimmed ${kind}`);
}

const STILL_SECONDS = 0.5;
/** How many times as long as usual a frame has to last to count as a still stretch. */
const STILL_FRAMES = 5;

/**
 * A recording of a browser's tab has frames only while something moves, and a cut that begins in a
 * still stretch would be empty. Such recordings get frames for every moment.
 */
async function filtersFor(input: string) {
  const times = await readFrameTimes(input).catch(() => []);
  const lengths = times.slice(1).map((time, index) => time - times[index]!);
  const usual = lengths.toSorted((a, b) => a - b)[lengths.length >> 1] ?? 0;
  const longest = Math.max(STILL_SECONDS, usual * STILL_FRAMES);
  const { video } = await readRecording(input).catch(() => ({ video: undefined }));
  const isStill = lengths.some((length) => length > longest);
  return [...(isStill ? ['fps=30'] : []), ...(await colourFilters(video)), EVEN_SIDES].join();
}

/**
 * Checks the length of the cut, since FFmpeg reports success even for an empty or a damaged result.
 */
async function checkCut(kind: TrimmedKind, file: string, expected: number) {
  const { [kind]: stream, duration } = await readRecording(file);
  if (!stream || duration === 0) {
    throw refusal(400, `The ${kind} ends before the part to keep begins.`);
  }
  if (duration < expected - TOLERATED_LOSS) {
    throw refusal(400, `The ${kind} is damaged: it breaks off within the part to keep.`);
  }
}
