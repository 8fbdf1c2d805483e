import { Failure } from '../../shared/failure.ts';
import { pause } from '../../shared/pause.ts';
import { resolveMediaUrl } from '../backend/media-url.ts';

const FRAME_PATIENCE = 30_000;
const SIZE_PATIENCE = 15_000;
/** A busy machine draws nothing for a while after it has said that a moment is there. */
const PICTURE_PATIENCE = 2000;
const LOOK_AGAIN_MS = 20;
/** At the very end some clips have no picture any more. */
const BEFORE_END = 0.05;
/** As many pixels a side tell whether there is anything in a picture. */
const SAMPLE = 8;
/** Twice as high as a time line shows them, for sharp screens. */
const STRIP_HEIGHT = 128;

export interface VideoFrame {
  /** A PNG data URL. */
  picture: string;
  /** When the clip shows it. */
  seconds: number;
}

/** What a clip shows at a time, or at its end when that comes before. */
export const extractVideoFrameAt = (videoUrl: string, seconds: number) =>
  lookAt(videoUrl, FRAME_PATIENCE, async (video): Promise<VideoFrame> => {
    const isShown = next(video, 'loadeddata');
    await next(video, 'loadedmetadata');
    await findLength(video);
    if (hasLength(video)) return findFrameIn(video, seconds);
    // A recording without a length at all shows its beginning.
    await isShown;
    return findFrame(0, async () => drawFrame(video));
  });

const findFrameIn = (video: HTMLVideoElement, seconds: number, height?: number) =>
  findFrame(frameTime(seconds, video.duration), async (time) => {
    const isThere = next(video, 'seeked');
    video.currentTime = time;
    await isThere;
    return drawFrame(video, height);
  });

export const frameTime = (seconds: number, duration: number) =>
  Math.min(Math.max(seconds, 0), Math.max(duration - BEFORE_END, 0));

/** The frame at a time, or the last one before it that has a picture. */
export async function findFrame(
  time: number,
  draw: (seconds: number) => Promise<string | undefined>,
): Promise<VideoFrame> {
  for (let seconds = time, step = BEFORE_END; ; step *= 2) {
    const picture = await draw(seconds);
    if (picture) return { picture, seconds };
    if (seconds === 0) throw new Failure('The video has no picture there.');
    seconds = Math.max(seconds - step, 0);
  }
}

/** Small pictures of a clip, spread over its whole length. */
export const takeFilmStrip = (videoUrl: string, count: number, signal: AbortSignal) =>
  lookAt(videoUrl, FRAME_PATIENCE, async (video) => {
    await next(video, 'loadedmetadata');
    const length = await findLength(video);
    const frames: string[] = [];
    while (frames.length < count) {
      signal.throwIfAborted();
      const seconds = (length * frames.length) / (count - 1);
      const { picture } = await findFrameIn(video, seconds, STRIP_HEIGHT);
      frames.push(picture);
    }
    return frames;
  });

/** How long a clip or a sound is, in seconds; nothing when it doesn't load. */
export const measureLength = (url: string) =>
  lookAt(url, SIZE_PATIENCE, async (recording) => {
    await next(recording, 'loadedmetadata');
    return findLength(recording);
  }).catch(() => undefined);

/** What browsers record doesn't say how long it is: that shows only at its end. */
export async function findLength(recording: HTMLMediaElement) {
  if (recording.duration === Number.POSITIVE_INFINITY) {
    const isKnown = next(recording, 'durationchange');
    recording.currentTime = Number.MAX_SAFE_INTEGER;
    await isKnown;
  }
  return recording.duration;
}

/** The ratio of a clip as "1920/1080"; nothing when it doesn't load. */
export const measureVideo = (videoUrl: string) =>
  lookAt(videoUrl, SIZE_PATIENCE, async (video) => {
    await next(video, 'loadedmetadata');
    const { videoWidth, videoHeight } = video;
    return videoWidth && videoHeight ? `${videoWidth}/${videoHeight}` : undefined;
  }).catch(() => undefined);

type MediaEvent = 'loadedmetadata' | 'loadeddata' | 'seeked' | 'durationchange';

const next = (media: HTMLMediaElement, event: MediaEvent) =>
  new Promise((done) => media.addEventListener(event, done, { once: true }));

const hasLength = ({ duration }: HTMLVideoElement) => Number.isFinite(duration) && duration > 0;

/** Opens a clip for one look at it, and lets go of it whatever comes. */
async function lookAt<Seen>(
  url: string,
  patience: number,
  look: (video: HTMLVideoElement) => Promise<Seen>,
) {
  const video = document.createElement('video');
  // Without it the page could show the frame, but not read it.
  video.crossOrigin = 'anonymous';
  video.preload = 'metadata';
  video.muted = true;
  video.playsInline = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const trouble = new Promise<never>((_, reject) => {
    timer = setTimeout(
      () => reject(new Failure('The clip took too long to open. Try again.')),
      patience,
    );
    video.onerror = () =>
      reject(
        new Failure('This clip can’t be opened. Save it as MP4, add it again and try once more.'),
      );
  });
  try {
    const seen = look(video);
    video.src = resolveMediaUrl(url);
    return await Promise.race([seen, trouble]);
  } finally {
    clearTimeout(timer);
    video.onerror = null;
    video.pause();
    video.removeAttribute('src');
    video.load();
  }
}

/** Nothing when the clip has no picture to draw at that moment. */
async function drawFrame(video: HTMLVideoElement, height = video.videoHeight) {
  for (const end = performance.now() + PICTURE_PATIENCE; !hasPicture(video); ) {
    if (performance.now() > end) return undefined;
    await pause(LOOK_AGAIN_MS);
  }
  const width = Math.round((video.videoWidth / video.videoHeight) * height);
  return drawIn(video, width, height).canvas.toDataURL('image/png');
}

function hasPicture(video: HTMLVideoElement) {
  const { data } = drawIn(video, SAMPLE, SAMPLE).getImageData(0, 0, SAMPLE, SAMPLE);
  return data.some((value, index) => index % 4 === 3 && value > 0);
}

function drawIn(source: CanvasImageSource, width: number, height: number) {
  const context = Object.assign(document.createElement('canvas'), { width, height }).getContext(
    '2d',
  );
  if (!context) throw new Failure('Canvas context unavailable');
  context.drawImage(source, 0, 0, width, height);
  return context;
}
