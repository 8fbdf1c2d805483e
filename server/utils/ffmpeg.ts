import { Failure, messageOf } from '../../shared/failure.ts';
import { systemCodeOf, systemFailure } from '../../shared/failure-text.ts';
import type { ClipMeasures } from '../../shared/models/source-settings.ts';
import { installAdvice } from './installed-programs.ts';
import { MAX_PIXELS } from './pictures.ts';
import { runProgram } from './run-program.ts';

/** The FFmpeg program, which cuts videos and extracts frames. */
const ffmpegProgram = () => process.env.FFMPEG_PATH || 'ffmpeg';

/** The FFprobe program, which is installed in the same folder as FFmpeg. */
const ffprobeProgram = () => ffmpegProgram().replace(/ffmpeg(?=[^/\\]*$)/i, 'ffprobe');

/**
 * Whether both programs can be started. Checked before each use, since people install them while
 * the application runs.
 */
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
 * Options that make it safe to open files from outside. A playlist could make FFmpeg read other
 * files and web addresses, so only formats that contain their own media are allowed. The pixel
 * limit protects the memory.
 */
const SAFE_INPUT = [
  '-protocol_whitelist',
  'file',
  '-format_whitelist',
  'mov,matroska,avi,asf,flv,mpeg,mpegts,mp3,wav,aac,ogg,flac,aiff,amr,bmp_pipe',
  '-max_pixels',
  `${MAX_PIXELS}`,
];

interface Work {
  input: string;
  /** The number of seconds to skip at the start of the input. */
  from?: number;
  /** The options and the path of the output. */
  output: string[];
}

/** Makes the width and height even, which H.264 needs. */
export const EVEN_SIDES = 'scale=trunc(iw/2)*2:trunc(ih/2)*2';

/**
 * Turns the colours of an HDR clip into those of usual screens. Its white is 203 nits bright, and what is
 * brighter is cut off.
 */
const HDR_COLOURS =
  'zscale=t=linear:npl=203,format=gbrpf32le,zscale=p=bt709,tonemap=clip,zscale=t=bt709:m=bt709:r=tv,format=yuv420p';

/** How phones that film in HDR store the brightness. Where that is ignored, the pictures are pale. */
const HDR_CURVES = ['arib-std-b67', 'smpte2084'];

/** The filters that a clip needs for usual colours. Some versions of FFmpeg lack them. */
export async function colourFilters(video: Stream | undefined) {
  if (!HDR_CURVES.includes(video?.color_transfer ?? '')) return [];
  const question = ['-hide_banner', '-h', 'filter=zscale'];
  const help = await runProgram(ffmpegProgram(), question, { label: 'FFmpeg' });
  return help.startsWith('Filter') ? [HDR_COLOURS] : [];
}

export const UNREADABLE_RECORDING = 'UNREADABLE_RECORDING';

/** What FFmpeg's last lines say about the reason, as the system's code for it or as our own. */
const SIGNS: readonly [RegExp, string][] = [
  [/no space left on device/i, 'ENOSPC'],
  [/read-only file system/i, 'EROFS'],
  [/permission denied/i, 'EACCES'],
  [
    /invalid data found|moov atom not found|could not find codec|does not contain any stream|matches no streams|error while decoding|header parsing failed|error opening input/i,
    UNREADABLE_RECORDING,
  ],
  [/unknown encoder|unrecognized option|no such filter|encoder not found/i, 'INCOMPLETE_FFMPEG'],
];

const SENTENCES: Record<string, string> = {
  [UNREADABLE_RECORDING]:
    "This recording is damaged, or of a kind that FFmpeg can't read. Save it as MP4, add it again and try once more.",
  INCOMPLETE_FFMPEG:
    'The installed FFmpeg lacks a part that is needed for this. Install a complete version and try again.',
};

/** The failure of FFmpeg in a sentence for people. What it wrote itself stays in the cause. */
function ffmpegFailure(cause: unknown) {
  console.error('[FFmpeg]', messageOf(cause));
  const code = systemCodeOf(cause) ?? SIGNS.find(([sign]) => sign.test(messageOf(cause)))?.[1];
  if (code === 'ENOENT') {
    const message = `FFmpeg could not be started. Install it again. ${installAdvice('ffmpeg')}`;
    return new Failure(message, { code: 'FFMPEG_MISSING', cause });
  }
  if (code && !SENTENCES[code]) return systemFailure(code, cause);
  return new Failure(SENTENCES[code ?? ''] ?? 'FFmpeg could not finish this. Try again.', {
    code: code ?? 'FFMPEG_FAILED',
    cause,
  });
}

/** Runs FFmpeg with the safe input options. Use it for every call of FFmpeg. */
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
  ).catch((cause) => {
    throw wording.signal?.aborted ? cause : ffmpegFailure(cause);
  });

/** The parts of FFprobe's answer that are used here. */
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
  width?: number;
  height?: number;
  color_transfer?: string;
  side_data_list?: { rotation?: number }[];
}

async function askFFprobe(input: string, questions: string[]): Promise<Answer> {
  const args = ['-v', 'error', ...SAFE_INPUT, ...questions, '-of', 'json', input];
  return JSON.parse(
    await runProgram(ffprobeProgram(), args, { label: 'FFprobe', timeoutMs: 60_000 }),
  );
}

/** The streams, length and tags of a recording. Throws for any other file. */
export async function readRecording(input: string) {
  const ofStreams =
    'stream=index,codec_type,codec_name,color_transfer:stream_disposition=attached_pic';
  const { streams, format } = await askFFprobe(input, [
    '-show_entries',
    `${ofStreams}:format=duration:format_tags`,
  ]);
  // The cover picture of a song is stored as a video stream, but isn't one.
  const streamOf = (type: string) =>
    streams.find((one) => one.codec_type === type && !one.disposition?.attached_pic);
  return {
    video: streamOf('video'),
    audio: streamOf('audio'),
    duration: Number(format.duration) || 0,
    tags: Object.keys(format.tags ?? {}),
    /** Whether there are other streams, such as subtitles or a drone's flight data. */
    hasNotes: streams.some(({ codec_type: type }) => type !== 'video' && type !== 'audio'),
  };
}

/** The length and the size of a video, as people see it. Throws for any other file. */
export async function measureVideo(input: string): Promise<ClipMeasures> {
  const { streams, format } = await askFFprobe(input, [
    '-select_streams',
    'v:0',
    '-show_entries',
    'stream=width,height:stream_side_data=rotation:format=duration',
  ]);
  const { width = 0, height = 0, side_data_list: notes = [] } = streams[0] ?? {};
  const seconds = Number(format.duration) || 0;
  if (!width || !height || !seconds) throw new Error('The file holds no video of a known length');
  // A phone stores an upright video on its side.
  const isTurned = notes.some(({ rotation = 0 }) => Math.abs(rotation) % 180 === 90);
  return isTurned ? { seconds, width: height, height: width } : { seconds, width, height };
}

/** The times of the frames in seconds from the start of the video, in their order. */
export async function readFrameTimes(input: string) {
  const { packets, format } = await askFFprobe(input, [
    '-select_streams',
    'v:0',
    '-show_entries',
    'packet=pts_time:format=start_time',
  ]);
  const start = Number(format.start_time) || 0;
  return packets.map(({ pts_time }) => (Number(pts_time) || 0) - start).sort((a, b) => a - b);
}
