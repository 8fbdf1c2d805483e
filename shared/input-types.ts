import type { ImageGenerationRequest, VideoGenerationRequest } from './generation-requests.ts';
import type { NodeType } from './workflow-node.ts';

/** The types of the media that a result is made from. They are saved with its description. */
export function inputTypesOf(order: ImageGenerationRequest | VideoGenerationRequest): NodeType[] {
  const {
    imageBase64,
    ...others
  }: Partial<Omit<VideoGenerationRequest, 'imageBase64'>> & {
    imageBase64?: string | string[];
  } = order;
  const media = {
    Image: [imageBase64, others.lastFrameBase64, others.referenceImages],
    Video: [others.motionReferenceUrl, others.referenceVideos],
    Audio: [others.referenceAudios],
  };
  return Object.entries(media).flatMap(([type, given]) =>
    given.flat().flatMap((one) => (one ? [type as NodeType] : [])),
  );
}
