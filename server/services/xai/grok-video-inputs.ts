/*
 * Settles the aspect ratio of a Grok video and then fits the pictures to it. The ratio has to be
 * known first, because the crop of the first frame depends on it. References help to choose the
 * ratio but are only resized.
 */
import {
  inferClosestAspectRatioFromImageInputs,
  parseAspectRatioValue,
} from '../providers/aspect-ratio.ts';
import { fitReferenceImage, normalizeImageDataUrlForVeo } from '../providers/input-image-sizing.ts';
import type { VideoAdapterRequest } from '../providers/provider-adapter.ts';
import { XAI_VIDEO_ASPECT_RATIOS } from './video-request.ts';

const CROP_RESOLUTION = '720p';

type Inputs = Pick<VideoAdapterRequest, 'aspectRatio' | 'imageBase64' | 'referenceImages'>;

/**
 * Crops the first frame to an aspect ratio that Grok Imagine supports. It would distort others. Reference
 * pictures stay whole.
 */
export async function fitGrokVideoInputs(
  { imageBase64, referenceImages, ...request }: Inputs,
  ratios = XAI_VIDEO_ASPECT_RATIOS,
) {
  const images = [imageBase64, ...referenceImages].filter((image) => image !== undefined);
  const aspectRatio = await resolveGrokVideoAspectRatio(request.aspectRatio, images, ratios);
  // Only embedded pictures can be cropped, so a web address passes through unchanged. The original
  // is also kept when the helper returns nothing.
  const crop = async (image: string) =>
    image.startsWith('data:image/')
      ? ((await normalizeImageDataUrlForVeo(image, aspectRatio, CROP_RESOLUTION)) ?? image)
      : image;
  return {
    aspectRatio,
    imageBase64: imageBase64 && (await crop(imageBase64)),
    referenceImages: await Promise.all(referenceImages.map((image) => fitReferenceImage(image))),
  };
}

async function resolveGrokVideoAspectRatio(
  requested: string | undefined,
  images: string[],
  ratios: readonly string[],
) {
  if (requested && ratios.includes(requested)) return requested;
  if (images.length > 0) {
    const closest = await inferClosestAspectRatioFromImageInputs(images, ratios, '16:9');
    console.log(`[Video Gen] Grok video aspect ratio inferred as ${closest}`);
    return closest;
  }
  // A missing or unreadable ratio counts as 1 and so becomes landscape. 9:21 is about 0.43, below
  // 1, and becomes 9:16.
  return (parseAspectRatioValue(requested) ?? 1) < 1 ? '9:16' : '16:9';
}
