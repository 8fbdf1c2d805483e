/*
 * Chooses one aspect ratio for a Grok video and crops the input pictures to it. The ratio is
 * settled first, from the request or else from the pictures, because every crop depends on it.
 */
import { inferClosestAspectRatioFromImageInputs, parseAspectRatioValue } from './aspect-ratio.ts';
import { normalizeImageDataUrlForVeo } from './input-image-sizing.ts';
import type { VideoRequest } from './providers/provider.ts';
import { XAI_VIDEO_ASPECT_RATIOS } from './xai/video-request.ts';

const CROP_RESOLUTION = '720p';

type Inputs = Pick<VideoRequest, 'aspectRatio' | 'firstFrame' | 'referenceImages'>;

/** Grok Imagine knows few shapes of film, and would squeeze pictures of another shape into it. */
export async function fitGrokVideoInputs({ firstFrame, referenceImages, ...request }: Inputs) {
  const images = [firstFrame, ...referenceImages].filter((image) => image !== undefined);
  const aspectRatio = await resolveGrokVideoAspectRatio(request.aspectRatio, images);
  // Only pictures given as data URLs can be cropped here; web addresses pass unchanged. If the
  // cropping yields nothing, the original picture is used.
  const crop = async (image: string) =>
    image.startsWith('data:image/')
      ? ((await normalizeImageDataUrlForVeo(image, aspectRatio, CROP_RESOLUTION)) ?? image)
      : image;
  return {
    aspectRatio,
    firstFrame: firstFrame && (await crop(firstFrame)),
    referenceImages: await Promise.all(referenceImages.map(crop)),
  };
}

async function resolveGrokVideoAspectRatio(requested: string | undefined, images: string[]) {
  // A ratio that the service supports wins, whatever shape the pictures have.
  if (requested && XAI_VIDEO_ASPECT_RATIOS.includes(requested)) return requested;
  if (images.length > 0) {
    const ratios = XAI_VIDEO_ASPECT_RATIOS;
    const closest = await inferClosestAspectRatioFromImageInputs(images, ratios, '16:9');
    console.log(`[Video Gen] Grok video aspect ratio inferred as ${closest}`);
    return closest;
  }
  // Without pictures only the orientation is kept: a parsed value of 0.5 gives 9:16, while 1 or an
  // unreadable ratio gives 16:9.
  return (parseAspectRatioValue(requested) ?? 1) < 1 ? '9:16' : '16:9';
}
