import { Failure } from '../../shared/failure.ts';
import type { ClipMeasures } from '../../shared/models/source-settings.ts';
import { pause } from '../../shared/pause.ts';
import { resolveMediaUrl } from '../backend/media-url.ts';

const FRAME_PATIENCE = 30_000;
const SIZE_PATIENCE = 15_000;
/**
 * How long to wait for pixels in ms: on a busy computer, they can come a while after the "seeked"
 * event.
 */
const PICTURE_PATIENCE = 2000;
const LOOK_AGAIN_MS = 20;
const NEW_PICTURE_MS = 100;
/** The distance from the end in seconds, because some clips have no picture at the very end. */
const BEFORE_END = 0.05;
/** The width and height in pixels to which a frame is reduced to check whether it is empty. */
const SAMPLE = 8;
/** The height of film strip pictures: twice that of the time line, for high-resolution screens. */
const STRIP_HEIGHT = 128;

/** For clips whose pictures this browser can't decode. Some play their sound and stay black. */
export const CANNOT_SHOW_CLIP =
  "This computer can't show this clip. To convert it, install FFmpeg and add it again.";

/** Whether a clip can't be opened because the browser doesn't know its format. */
export const isUnknownFormat = ({ error }: HTMLMediaElement) =>
  /no.supported.streams/i.test(error?.message ?? '');

interface VideoFrame {
  /** A PNG data URL. */
  picture: string;
  /** The time of the frame in the clip. */
  seconds: number;
}

/** Extracts the frame of a clip at a time, or its last frame if the clip is shorter. */
export const extractVideoFrameAt = (videoUrl: string, seconds: number) =>
  lookAt(videoUrl, FRAME_PATIENCE, async (video): Promise<VideoFrame> => {
    const isShown = next(video, 'loadeddata');
    await next(video, 'loadedmetadata');
    await findLength(video);
    if (hasLength(video)) return findFrameIn(video, seconds);
    // Without a known length, only the first frame can be extracted.
    await isShown;
    return findFrame(0, async () => drawFrame(video));
  });

const findFrameIn = (video: HTMLVideoElement, seconds: number, height?: number) =>
  findFrame(frameTime(seconds, video.duration), async (time) => {
    const isThere = next(video, 'seeked');
    const isShown = new Promise((done) => video.requestVideoFrameCallback(done));
    video.currentTime = time;
    await isThere;
    // The event can come before the new picture. There is none if the same frame is shown again.
    await Promise.race([isShown, pause(NEW_PICTURE_MS)]);
    return drawFrame(video, height);
  });

export const frameTime = (seconds: number, duration: number) =>
  Math.min(Math.max(seconds, 0), Math.max(duration - BEFORE_END, 0));

/** Draws the frame at a time. If it has no picture, earlier frames are tried. */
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

/** Extracts small pictures of a clip, spread over its whole length. */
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

/** The length of a clip or a sound in seconds. Undefined if it can't be loaded. */
export const measureLength = (url: string) =>
  lookAt(url, SIZE_PATIENCE, async (recording) => {
    await next(recording, 'loadedmetadata');
    return findLength(recording);
  }).catch(() => undefined);

/**
 * The length of a recording. Files recorded by browsers don't contain it, so it is found by seeking
 * to the end.
 */
export async function findLength(recording: HTMLMediaElement) {
  if (recording.duration === Number.POSITIVE_INFINITY) {
    const isKnown = next(recording, 'durationchange');
    recording.currentTime = Number.MAX_SAFE_INTEGER;
    await isKnown;
  }
  return recording.duration;
}

/** The aspect ratio of a clip, such as "1920/1080". Undefined if it can't be loaded. */
export const measureVideo = (videoUrl: string) =>
  lookAt(videoUrl, SIZE_PATIENCE, async (video) => {
    await next(video, 'loadedmetadata');
    const { videoWidth, videoHeight } = video;
    return videoWidth && videoHeight ? `${videoWidth}/${videoHeight}` : undefined;
  }).catch(() => undefined);

/** The length and the size of a clip. Undefined if it can't be played. */
export const measureSource = (videoUrl: string) =>
  lookAt(videoUrl, SIZE_PATIENCE, async (video): Promise<ClipMeasures | undefined> => {
    await next(video, 'loadedmetadata');
    await findLength(video);
    const { duration: seconds, videoWidth: width, videoHeight: height } = video;
    return width && height && hasLength(video) ? { seconds, width, height } : undefined;
  }).catch(() => undefined);

type MediaEvent = 'loadedmetadata' | 'loadeddata' | 'seeked' | 'durationchange';

const next = (media: HTMLMediaElement, event: MediaEvent) =>
  new Promise((done) => media.addEventListener(event, done, { once: true }));

const hasLength = ({ duration }: HTMLVideoElement) => Number.isFinite(duration) && duration > 0;

/** Opens a clip, reads something from it, and closes it again, also after errors. */
async function lookAt<Seen>(
  url: string,
  patience: number,
  look: (video: HTMLVideoElement) => Promise<Seen>,
) {
  const video = document.createElement('video');
  // Without this attribute, the browser doesn't let the page read the pixels.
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
        new Failure(
          isUnknownFormat(video)
            ? CANNOT_SHOW_CLIP
            : "This clip can't be opened. Save it as MP4, add it again and try once more.",
        ),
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

/** Draws the current frame as a PNG data URL. Undefined if the clip has no picture there. */
async function drawFrame(video: HTMLVideoElement, height = video.videoHeight) {
  if (!video.videoWidth) throw new Failure(CANNOT_SHOW_CLIP);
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
