import { MOST_PIXELS } from './pictures.ts';
import { runProgram } from './run-program.ts';

/** The program that cuts videos and takes frames out of them. */
const ffmpegProgram = () => process.env.FFMPEG_PATH || 'ffmpeg';

/** It comes with the other one and lies beside it. */
const ffprobeProgram = () => ffmpegProgram().replace(/ffmpeg(?=[^/\\]*$)/i, 'ffprobe');

/** Asked before each use: people install it while the application runs. */
export async function isFFmpegAvailable() {
  const programs = await Promise.all([ffmpegProgram(), ffprobeProgram()].map(runs));
  return programs.every(Boolean);
}

const runs = (program: string) =>
  runProgram(program, ['-version'], { label: program }).then(
    () => true,
    () => false,
  );

/**
 * A playlist may call itself a film, and would have other files read and addresses asked. So only
 * what holds its media itself is opened, and no picture that would fill the memory.
 */
const SAFE_INPUT = [
  '-protocol_whitelist',
  'file',
  '-format_whitelist',
  'mov,matroska,avi,asf,flv,mpeg,mpegts,mp3,wav,aac,ogg,flac,aiff,amr,bmp_pipe',
  '-max_pixels',
  `${MOST_PIXELS}`,
];

interface Work {
  input: string;
  /** Seconds that are skipped before anything is decoded. */
  from?: number;
  /** What follows the input: options of the output, and its path. */
  output: string[];
}

/** Every run of FFmpeg goes through here. */
export const runFFmpeg = (
  { input, from, output }: Work,
  wording: Parameters<typeof runProgram>[2],
) =>
  runProgram(
    ffmpegProgram(),
    [
      '-y',
      ...SAFE_INPUT,
      ...(from === undefined ? [] : ['-ss', `${from}`]),
      '-i',
      input,
      ...output,
    ],
    wording,
  );

/** What FFprobe tells, as far as it was asked. */
interface Answer {
  streams: Stream[];
  packets: { pts_time?: string }[];
  format: { duration?: string; start_time?: string; tags?: Record<string, string> };
}

export interface Stream {
  index: number;
  codec_type?: string;
  codec_name: string;
  disposition?: { attached_pic: number };
}

async function askFFprobe(input: string, questions: string[]): Promise<Answer> {
  const args = ['-v', 'error', ...SAFE_INPUT, ...questions, '-of', 'json', input];
  return JSON.parse(
    await runProgram(ffprobeProgram(), args, { label: 'FFprobe', timeoutMs: 60_000 }),
  );
}

/** What a recording holds; any other file is an error. */
export async function readRecording(input: string) {
  const ofStreams = 'stream=index,codec_type,codec_name:stream_disposition=attached_pic';
  const { streams, format } = await askFFprobe(input, [
    '-show_entries',
    `${ofStreams}:format=duration:format_tags`,
  ]);
  // The cover of a song is no film.
  const streamOf = (type: string) =>
    streams.find((one) => one.codec_type === type && !one.disposition?.attached_pic);
  return {
    video: streamOf('video'),
    audio: streamOf('audio'),
    duration: Number(format.duration) || 0,
    tags: Object.keys(format.tags ?? {}),
    /** Such as subtitles, or the flight data of a drone. */
    hasNotes: streams.some(({ codec_type: type }) => type !== 'video' && type !== 'audio'),
  };
}

/** When the last picture of a film comes, in seconds from its beginning. */
export async function findLastFrame(input: string) {
  const { packets, format } = await askFFprobe(input, [
    '-select_streams',
    'v:0',
    '-show_entries',
    'packet=pts_time:format=start_time',
  ]);
  const last = packets.reduce((latest, { pts_time }) => Math.max(latest, Number(pts_time) || 0), 0);
  return last - (Number(format.start_time) || 0);
}
