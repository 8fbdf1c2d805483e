import { Failure } from '../../shared/failure.ts';
import { resolveMediaUrl } from '../backend/media-url.ts';

const FRAME_PATIENCE = 30_000;
const SIZE_PATIENCE = 15_000;
/** At the very end some clips have no picture any more. */
const BEFORE_END = 0.05;

/** What a clip shows at a time, or at its end when that comes before, as a PNG data URL. */
export function extractVideoFrameAt(videoUrl: string, seconds: number) {
  const seek = (video: HTMLVideoElement, isReady: () => void) => {
    video.onloadedmetadata = () => {
      if (!hasLength(video)) return;
      video.onseeked = isReady;
      video.currentTime = frameTime(seconds, video.duration);
    };
    // A recording that doesn't know its length shows its beginning.
    video.onloadeddata = () => {
      if (!hasLength(video)) isReady();
    };
  };
  return lookAt(videoUrl, FRAME_PATIENCE, seek, drawFrame);
}

export const frameTime = (seconds: number, duration: number) =>
  Math.min(Math.max(seconds, 0), Math.max(duration - BEFORE_END, 0));

/** The ratio of a clip as "1920/1080"; nothing when it doesn't load. */
export async function measureVideo(videoUrl: string) {
  const load = (video: HTMLVideoElement, isReady: () => void) => {
    video.onloadedmetadata = isReady;
  };
  const ratioOf = ({ videoWidth, videoHeight }: HTMLVideoElement) =>
    videoWidth && videoHeight ? `${videoWidth}/${videoHeight}` : undefined;
  return lookAt(videoUrl, SIZE_PATIENCE, load, ratioOf).catch(() => undefined);
}

const hasLength = ({ duration }: HTMLVideoElement) => Number.isFinite(duration) && duration > 0;

/** Opens a clip for one look at it, and lets go of it whatever comes. */
async function lookAt<Seen>(
  url: string,
  patience: number,
  prepare: (video: HTMLVideoElement, isReady: () => void) => void,
  read: (video: HTMLVideoElement) => Seen,
) {
  const video = document.createElement('video');
  // Without it the page could show the frame, but not read it.
  video.crossOrigin = 'anonymous';
  video.preload = 'metadata';
  video.muted = true;
  video.playsInline = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    await new Promise<void>((resolve, reject) => {
      timer = setTimeout(() => reject(new Failure('Video load timeout')), patience);
      video.onerror = () => reject(new Failure('Video load failed'));
      prepare(video, resolve);
      video.src = resolveMediaUrl(url);
    });
    return read(video);
  } finally {
    clearTimeout(timer);
    video.onloadedmetadata = video.onloadeddata = video.onseeked = video.onerror = null;
    video.pause();
    video.removeAttribute('src');
    video.load();
  }
}

function drawFrame(video: HTMLVideoElement) {
  const picture = document.createElement('canvas');
  picture.width = Math.max(video.videoWidth, 1);
  picture.height = Math.max(video.videoHeight, 1);
  const context = picture.getContext('2d');
  if (!context) throw new Failure('Canvas context unavailable');
  context.drawImage(video, 0, 0, picture.width, picture.height);
  return picture.toDataURL('image/png');
}
