import type { NodeType } from './workflow-node.ts';

/** The media that go along with an order, as addresses or data URLs. */
export interface OrderMedia {
  imageBase64?: string | string[];
  lastFrameBase64?: string;
  referenceImages?: string[];
  motionReferenceUrl?: string;
  referenceVideos?: string[];
  referenceAudios?: string[];
}

/** The types of the media that a result is made from. They are saved with its description. */
export function inputTypesOf(order: OrderMedia): NodeType[] {
  const media = {
    Image: [order.imageBase64, order.lastFrameBase64, order.referenceImages],
    Video: [order.motionReferenceUrl, order.referenceVideos],
    Audio: [order.referenceAudios],
  };
  return Object.entries(media).flatMap(([type, given]) =>
    given.flat().flatMap((one) => (one ? [type as NodeType] : [])),
  );
}
