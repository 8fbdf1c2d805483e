import type {
  ImageAdapterRequest,
  Order,
  VideoAdapterRequest,
} from '../providers/provider-adapter.ts';
import { sortReferences } from '../providers/references.ts';

/** An order for a picture or a video. */
export type PikaOrder = Order<ImageAdapterRequest & VideoAdapterRequest>;

export interface PikaMedia {
  first?: string;
  last?: string;
  images: string[];
  /** The clip to edit, to extend or to take the motion from. */
  clip?: string;
  /** All reference videos, beginning with that clip. */
  videos: string[];
  audios: string[];
}

export function sortMedia(order: PikaOrder): PikaMedia {
  const references = sortReferences(order);
  const images = order.imageBase64Array?.filter(Boolean) ?? references.images;
  const clip = order.motionReferenceUrl || references.videos[0];
  return {
    first: order.imageBase64 || images[0],
    last: order.lastFrameBase64,
    images,
    clip,
    videos: clip ? [...new Set([clip, ...references.videos])] : [],
    audios: references.audios,
  };
}
