import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { decodeAddress } from '../../../shared/decode-address.ts';
import { Failure } from '../../../shared/failure.ts';
import type { FrozenFrame } from '../../../shared/library-documents.ts';
import {
  colourFilters,
  isFFmpegAvailable,
  readFrameTimes,
  readRecording,
  runFFmpeg,
} from '../../utils/ffmpeg.ts';
import { findFileInside } from '../../utils/file-inside.ts';
import { makeFolder } from '../../utils/files.ts';
import { installAdvice } from '../../utils/installed-programs.ts';
import { openPicture } from '../../utils/pictures.ts';
import { inTemporaryFolder } from '../../utils/temporary-folder.ts';
import { saveBufferToFile } from './library-paths.ts';
import { writeSidecar } from './library-sidecar.ts';

interface FrameRequest {
  videoUrl?: string;
  timeSeconds?: number;
  /**
   * The node that shows the frame. It has one frame at a time, so a new one replaces the old file.
   */
  nodeId?: string;
}

const refusal = (statusCode: number, message: string) => new Failure(message, { statusCode });

/** Saves a frame of a library video as a picture in the library. */
export async function extractVideoFrameToLibrary({
  videoUrl,
  timeSeconds,
  nodeId,
  imagesDir,
  videosDir,
}: FrameRequest & { imagesDir: string; videosDir: string }): Promise<FrozenFrame> {
  if (!videoUrl || timeSeconds == null) {
    throw refusal(400, 'videoUrl and timeSeconds are required');
  }
  if (!(await isFFmpegAvailable())) {
    throw refusal(
      500,
      `FFmpeg is not installed. Freeze-frame extraction requires FFmpeg to be installed on the server. ${installAdvice('ffmpeg')}`,
    );
  }
  const video = await resolveLibraryVideoPath(videoUrl, videosDir);
  const wanted = `${timeSeconds}`.trim() ? Number(timeSeconds) : Number.NaN;
  if (!Number.isFinite(wanted) || wanted < 0) {
    throw refusal(400, 'timeSeconds must be a finite non-negative number');
  }
  const { frame, time } = await takeFrame(video, wanted);

  makeFolder(imagesDir);
  const node = `${nodeId ?? ''}`.trim().replace(/[^\w-]/g, '_');
  const { id, filename, url } = saveBufferToFile(
    frame,
    imagesDir,
    'freeze',
    'png',
    node && `freeze_${node}`,
  );
  const createdAt = new Date().toISOString();
  const source = { sourceUrl: videoUrl, sourceTimeSeconds: time };
  writeSidecar(
    imagesDir,
    {
      id,
      filename,
      prompt: `Freeze frame at ${time.toFixed(2)}s`,
      model: 'freeze-frame',
      ...source,
      createdAt,
      type: 'images',
    },
    { secret: true },
  );
  return { success: true, resultUrl: url, frameUrl: url, filename, createdAt, ...source };
}

export async function resolveLibraryVideoPath(videoUrl: string, videosDir: string) {
  const [, encoded] =
    /^(?:app:\/\/|\/)?library\/videos\/(.*)$/s.exec(`${videoUrl}`.split('?', 1)[0] ?? '') ?? [];
  if (encoded === undefined) {
    throw refusal(400, 'Freeze-frame extraction only supports local library videos');
  }
  const name = decodeAddress(encoded);
  if (!name || /[/\\]/.test(name) || name === '.' || name === '..') {
    throw refusal(400, 'Invalid library video path');
  }
  const file = await findFileInside(videosDir, name);
  if (!file) throw refusal(404, 'Source video not found');
  return file;
}

/** How many seconds longer than FFmpeg's length the page may believe a clip to be. */
const ROUNDING = 0.1;

/** The frame at the given time, or the last frame if the time is at the very end of the clip. */
async function takeFrame(video: string, time: number) {
  const frame = await extractFrame(video, time);
  if (frame) return { frame, time };
  const { duration } = await readRecording(video);
  const last = time <= duration + ROUNDING ? (await readFrameTimes(video)).at(-1) : undefined;
  // Slightly earlier, since FFmpeg rounds the time and skips all frames before it.
  const lastFrame = last !== undefined && (await extractFrame(video, Math.max(0, last - 0.001)));
  if (lastFrame) return { frame: lastFrame, time: last };
  throw new Error('FFmpeg completed but did not create a frame image');
}

async function extractFrame(input: string, from: number) {
  return inTemporaryFolder('freeze-frame', async (folder) => {
    const file = join(folder, 'frame.png');
    const { video } = await readRecording(input).catch(() => ({ video: undefined }));
    const filters = ['null', ...(await colourFilters(video))].join();
    const output = ['-vf', filters, '-frames:v', '1', '-f', 'image2', file];
    await runFFmpeg({ input, from, output }, { label: 'FFmpeg freeze-frame extraction' });
    const frame = await readFile(file).catch(() => undefined);
    if (frame && (await isEmpty(frame))) throw new Error('FFmpeg produced an empty frame image');
    return frame;
  });
}

/**
 * Whether the frame is completely transparent, as at the end of some clips. A provider would ignore
 * such an input and invent something.
 */
async function isEmpty(frame: Buffer) {
  if (frame.length === 0) return true;
  const { channels } = await (await openPicture(frame)).stats();
  return channels[3]?.max === 0;
}
