import {
  type MediaKind,
  resolveImageToBase64,
  resolveMediaToBase64,
} from '../../utils/imageHelpers.ts';
import type { VideoRequest } from '../providers/provider.ts';
import type { GenerationRun } from './handler.ts';
import { requireReadableMedia } from './media-inputs.ts';
import type { SourceVideo } from './source-video.ts';

/** Reference images, videos and audios of one request together. */
const MAX_ACTIVE_VIDEO_MEDIA_INPUTS = 50;

type VideoInputs = Pick<
  VideoRequest,
  | 'firstFrame'
  | 'lastFrame'
  | 'sourceVideo'
  | 'referenceImages'
  | 'referenceVideos'
  | 'referenceAudios'
>;

/** The media of a request as its provider gets them. What cannot be read is left out. */
export function readVideoInputs(body: GenerationRun['body'], source: SourceVideo): VideoInputs {
  const firstFrame = resolveImageToBase64(body.imageBase64) ?? undefined;
  const lastFrame = resolveImageToBase64(body.lastFrameBase64) ?? undefined;
  const sourceVideo = source.isKeptByProvider ? undefined : readVideo(source.address);

  let room = MAX_ACTIVE_VIDEO_MEDIA_INPUTS;
  const sent: unknown[] = [body.imageBase64, body.lastFrameBase64, source.address];
  const readReferences = (list: unknown, kind: MediaKind) => {
    const taken = [list].flat().filter(Boolean).slice(0, room);
    room -= taken.length;
    sent.push(...taken);
    return taken.map((one) => readReference(one, kind)).filter((one) => one !== undefined);
  };
  const images = readReferences(body.referenceImages, 'image');
  const videos = readReferences(body.referenceVideos, 'video');
  const audios = readReferences(body.referenceAudios, 'audio');

  const sourceMedia = sourceVideo ?? webAddressOf(source.address);
  const references = [...images, ...videos, ...audios];
  requireReadableMedia(sent, [
    ...[firstFrame, lastFrame, sourceMedia, source.isKeptByProvider],
    ...references,
  ]);
  // An edited video counts as the first reference.
  const edited = body.videoMode === 'video-edit' && sourceMedia ? [sourceMedia] : [];
  const mostVideos = MAX_ACTIVE_VIDEO_MEDIA_INPUTS - images.length - audios.length;
  return {
    ...{ firstFrame, lastFrame, sourceVideo },
    referenceImages: images,
    referenceVideos: [...new Set([...edited, ...videos])].slice(0, mostVideos),
    referenceAudios: audios,
  };
}

/** Recordings of a camera are no MP4 files, and must not be taken for pictures. */
const readVideo = (address: unknown) =>
  resolveMediaToBase64(address, 'video') ?? resolveImageToBase64(address) ?? undefined;

function readReference(value: unknown, kind: MediaKind) {
  const media = kind === 'image' ? resolveImageToBase64(value) : resolveMediaToBase64(value, kind);
  return media ?? webAddressOf(value);
}

function webAddressOf(value: unknown) {
  const text = String(value ?? '').trim();
  return /^https?:\/\//i.test(text) ? text : undefined;
}
