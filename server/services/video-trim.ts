import { randomBytes } from 'node:crypto';
import { renameSync, rmSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { Failure } from '../../shared/failure.ts';
import type { TrimmedVideo } from '../../shared/library-documents.ts';
import { ffmpegProgram, isFFmpegAvailable } from '../utils/ffmpeg.ts';
import { findFileInside, isInside } from '../utils/file-inside.ts';
import { runProgram } from '../utils/run-program.ts';
import { UNFINISHED, writeSidecar } from './library-sidecar.ts';

interface TrimRequest {
  videoUrl: string;
  startTime: number;
  endTime: number;
}

/** Cuts a part out of a library video into a video of its own. */
export async function trimVideo(
  videosDir: string,
  { videoUrl, startTime, endTime }: Partial<TrimRequest> = {},
): Promise<TrimmedVideo> {
  if (typeof videoUrl !== 'string' || !videoUrl || startTime == null || endTime == null) {
    throw refusal(400, 'videoUrl, startTime, and endTime are required');
  }
  if (![startTime, endTime].every((time) => Number.isFinite(time) && time >= 0)) {
    throw refusal(400, 'startTime and endTime must be finite non-negative numbers');
  }
  console.log(`[Video Trim] Request: ${videoUrl}, ${startTime}s to ${endTime}s`);
  if (!(await isFFmpegAvailable())) {
    throw refusal(
      500,
      'FFmpeg is not installed. Video trimming requires FFmpeg to be installed on the server.',
    );
  }
  const source = await findVideo(videosDir, videoUrl);

  const id = `${Date.now()}_${randomBytes(4).toString('hex')}`;
  const filename = `trimmed_${id}.mp4`;
  const output = join(videosDir, filename);
  await trimVideoWithFFmpeg(source, output, startTime, endTime);
  try {
    writeSidecar(videosDir, {
      id,
      filename,
      prompt: `Trimmed video (${startTime.toFixed(1)}s - ${endTime.toFixed(1)}s)`,
      model: 'video-trim',
      sourceUrl: videoUrl,
      trimStart: startTime,
      trimEnd: endTime,
      createdAt: new Date().toISOString(),
      type: 'videos',
    });
  } catch (error) {
    // Nobody would ever find it.
    rmSync(output, { force: true });
    throw error;
  }
  const url = `/library/videos/${filename}`;
  console.log(`[Video Trim] Saved: ${url}`);
  return { success: true, url, filename, duration: endTime - startTime };
}

const refusal = (statusCode: number, message: string) => new Failure(message, { statusCode });

async function findVideo(videosDir: string, videoUrl: string) {
  const [address = ''] = videoUrl.split('?', 1);
  if (address.startsWith('http')) throw refusal(400, 'Only local library videos can be trimmed');
  const [, name] = /^\/library\/videos\/(.*)$/s.exec(address) ?? [];
  const path = name && resolve(videosDir, name);
  if (!path || !isInside(videosDir, path)) throw refusal(400, 'Invalid video URL format');
  const file = await findFileInside(videosDir, path);
  if (file) return file;
  console.error(`[Video Trim] Input file not found: ${path}`);
  throw refusal(404, 'Source video not found');
}

export async function trimVideoWithFFmpeg(
  input: string,
  output: string,
  start: number,
  end: number,
) {
  const duration = end - start;
  if (duration <= 0) {
    throw new Error('Invalid trim range: end time must be greater than start time');
  }
  // The library never holds half a video.
  const unfinished = join(dirname(output), UNFINISHED + basename(output));
  // Seeking after the input decodes from the start, and cuts at the exact time.
  const cut = ['-y', '-i', input, '-ss', `${start}`, '-t', `${duration}`];
  const format = ['-c:v', 'libx264', '-c:a', 'aac', '-preset', 'fast', '-crf', '23'];
  const args = [...cut, ...format, unfinished];
  console.log('[Video Trim] Running FFmpeg with args:', args.join(' '));
  try {
    await runProgram(ffmpegProgram(), args, { label: 'FFmpeg', notStarted: 'FFmpeg error' });
    renameSync(unfinished, output);
  } finally {
    rmSync(unfinished, { force: true });
  }
  console.log('[Video Trim] Successfully trimmed video');
}
