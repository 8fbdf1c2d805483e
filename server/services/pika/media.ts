import type {
  ImageAdapterRequest,
  Order,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';

/** Pictures and clips are ordered alike. */
export type PikaOrder = Order<ImageAdapterRequest & VideoAdapterRequest>;

export interface PikaMedia {
  first?: string;
  last?: string;
  images: string[];
  /** The clip to edit, to extend or to take the motion from. */
  clip?: string;
  /** With that clip. */
  videos: string[];
  audios: string[];
}

const filled = (list: readonly string[] = []) => list.filter(Boolean);

export function sortMedia(order: PikaOrder): PikaMedia {
  const images = filled(order.imageBase64Array ?? order.referenceImages);
  const references = filled(order.referenceVideos);
  const clip = order.motionReferenceUrl || references[0];
  return {
    ...{ first: order.imageBase64 || images[0], last: order.lastFrameBase64, images, clip },
    videos: clip ? [...new Set([clip, ...references])] : [],
    audios: filled(order.referenceAudios),
  };
}
