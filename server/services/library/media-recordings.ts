import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { limitConcurrency } from '../../../shared/limit-concurrency.ts';
import { MEDIA_FORMATS, type MediaFormat } from '../../../shared/media-types.ts';
import {
  colourFilters,
  EVEN_SIDES,
  isFFmpegAvailable,
  readRecording,
  runFFmpeg,
  type Stream,
  UNREADABLE_RECORDING,
} from '../../utils/ffmpeg.ts';
import { installAdvice } from '../../utils/installed-programs.ts';
import { copyWithoutPlace } from './place-in-clip.ts';

type Kind = 'video' | 'audio';

const UNREADABLE = {
  video: 'This file holds no video that can be read here. Save it as MP4 and try again.',
  audio: 'This file holds no sound that can be read here. Save it as MP3 or WAV and try again.',
};

/** The audio codecs that play everywhere as part of a video. */
const FILM_SOUNDS = ['aac', 'mp3', 'opus', 'vorbis'];

/** The time limit for a conversion. The request that waits for it ends after 25 minutes. */
const CONVERSION_TIMEOUT_MS = 20 * 60_000;

/** Two at once: each conversion uses all cores, but a short one shouldn't wait for a long video. */
const inSlot = limitConcurrency(2);

/** Whether a recording has no pictures. False where FFmpeg is missing. */
export const holdsOnlySound = (path: string) =>
  readRecording(path).then(
    ({ video, audio }) => !video && audio !== undefined,
    () => false,
  );

/**
 * Returns the recording's file if it plays everywhere, or else a converted copy without the place
 * where it was made. For a sound, only the audio of a video is kept.
 */
export async function makeRecordingUsable(
  kind: Kind,
  source: string,
  folder: string,
  format: MediaFormat | undefined,
) {
  const [extension = ''] = format?.extensions ?? [];
  const own = { path: source, extension };
  const recording = await readRecording(source).catch(async (cause) => {
    if (await isFFmpegAvailable()) throw new Failure(UNREADABLE[kind], { cause });
  });
  if (!recording) {
    if (format?.kind === kind && format.codecs?.length) {
      const copy = join(folder, `placeless.${extension}`);
      return (await copyWithoutPlace(source, copy)) ? { path: copy, extension } : own;
    }
    throw new Failure(
      `FFmpeg is not installed. Without it, this recording can't be converted. ${installAdvice('ffmpeg')}`,
    );
  }
  const stream = recording[kind];
  if (!stream) throw new Failure(UNREADABLE[kind]);
  const { video, audio, tags, hasNotes, duration } = recording;
  const hasUsualSound = kind === 'audio' || !audio || FILM_SOUNDS.includes(audio.codec_name);
  // Drones and action cameras record the place as an extra stream.
  const tellsPlace = hasNotes || tags.some((tag) => /location/i.test(tag));
  const plays = format?.kind === kind && format.codecs?.includes(stream.codec_name);
  const colours = kind === 'video' ? await colourFilters(stream) : [];
  const isFine = plays && hasUsualSound && !tellsPlace && colours.length === 0;
  if (isFine && duration > 0) return own;

  const copy = isFine
    ? // What a browser records doesn't always contain its length, which a copy does.
      { extension, options: ['-c', 'copy'] }
    : kind === 'video'
      ? videoConversion(colours, video!, audio)
      : audioConversion(audio!);
  const path = join(folder, `converted.${copy.extension}`);
  const output = ['-map_metadata', '-1', ...copy.options, path];
  const limits = { label: 'FFmpeg', timeoutMs: CONVERSION_TIMEOUT_MS };
  await inSlot(() => runFFmpeg({ input: source, output }, limits)).catch((cause: Failure) => {
    throw cause.code === UNREADABLE_RECORDING ? new Failure(UNREADABLE[kind], { cause }) : cause;
  });
  return { path, extension: copy.extension };
}

/**
 * Chooses the options for a video file. Streams that already play everywhere are copied without a
 * loss of quality.
 */
function videoConversion(colours: string[], video: Stream, audio?: Stream) {
  const fits = MEDIA_FORMATS.some(
    ({ extensions, codecs }) => extensions.includes('mp4') && codecs?.includes(video.codec_name),
  );
  const copiesVideo = fits && colours.length === 0;
  const copiesAudio = ['aac', 'mp3'].includes(audio?.codec_name ?? '');
  const newVideo = ['libx264', '-preset', 'fast', '-crf', '18', '-pix_fmt', 'yuv420p'];
  return {
    extension: 'mp4',
    options: [
      '-map',
      `0:${video.index}`,
      ...(audio ? ['-map', `0:${audio.index}`] : []),
      '-c:v',
      ...(copiesVideo ? ['copy'] : [...newVideo, '-vf', [...colours, EVEN_SIDES].join()]),
      '-c:a',
      copiesAudio ? 'copy' : 'aac',
      '-movflags',
      '+faststart',
    ],
  };
}

function audioConversion({ index, codec_name }: Stream) {
  const holder = MEDIA_FORMATS.find(
    ({ kind, codecs }) => kind === 'audio' && codecs?.includes(codec_name),
  );
  return {
    extension: holder?.extensions[0] ?? 'm4a',
    options: ['-map', `0:${index}`, '-c:a', ...(holder ? ['copy'] : ['aac', '-b:a', '256k'])],
  };
}
