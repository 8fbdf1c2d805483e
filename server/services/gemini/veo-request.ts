/*
 * Translates an order into the body that Veo expects, along with a summary and the saved debug
 * pictures. Model, ratio, resolution and length are first mapped to allowed values, because the
 * pictures are then resized to that ratio and resolution. Reference images exclude first and last
 * frames: if there are any, the frames are left out.
 */
import { saveBufferToFile } from '../library/imageHelpers.ts';
import { normalizeImageForVeo } from '../providers/input-image-sizing.ts';
import type { Order, VideoAdapterRequest } from '../providers/provider-adapter.ts';

const MOST_REFERENCE_IMAGES = 3;
const LONGEST_SECONDS = 8;

export type VeoRequest = Order<VideoAdapterRequest>;

const API_MODELS = new Map([
  ['veo-3.1-fast', 'veo-3.1-fast-generate-preview'],
  ['veo-3.1-lite', 'veo-3.1-lite-generate-preview'],
]);

/**
 * Compares strictly, so a value of another type or spelling gets the fallback: '4k' becomes
 * '720p', and the text '6' is no match for the number 6.
 */
const oneOf = <Value>(allowed: readonly Value[], value: unknown, otherwise: Value) =>
  allowed.find((one) => one === value) ?? otherwise;

/** The request's body, and a summary of it for errors and logs. */
export async function buildVeoRequest(request: VeoRequest) {
  const { prompt, imageBase64, lastFrameBase64, duration } = request;
  const model = API_MODELS.get(request.modelId ?? '') ?? 'veo-3.1-generate-preview';
  const resolution = oneOf(['4K', '1080p', '720p'], request.resolution, '720p');
  const aspectRatio = oneOf(['16:9', '9:16'], request.aspectRatio, '16:9');
  const isFullLength = (imageBase64 && lastFrameBase64) || resolution !== '720p';
  // A shorter clip is possible only at 720p and without a pair of frames. There 4 stays 4 while 5
  // becomes 8; at 1080p even 4 becomes 8.
  const mappedDuration = isFullLength ? LONGEST_SECONDS : oneOf([4, 6], duration, LONGEST_SECONDS);

  async function prepare(dataUrl: string, label: string) {
    const picture = await normalizeImageForVeo(dataUrl, aspectRatio, resolution);
    return {
      image: { bytesBase64Encoded: picture?.imageBytes, mimeType: picture?.mimeType },
      debugImage: saveNormalizedDebugImage(picture, request, label),
    };
  }

  const references = (request.referenceImages ?? []).slice(0, MOST_REFERENCE_IMAGES);
  const parameters = {
    sampleCount: 1,
    durationSeconds: mappedDuration,
    aspectRatio,
    resolution: resolution.toLowerCase(),
  };
  const instance: Record<string, unknown> = { prompt };
  const debugAssets: Record<string, unknown> = {};
  if (references.length > 0) {
    // References need the full length too, so a requested 4 at 720p is sent as 8.
    parameters.durationSeconds = LONGEST_SECONDS;
    const pictures = [];
    // One after another, which keeps the pictures in the order of the request and numbers their
    // labels from reference_1.
    for (const [index, reference] of references.entries()) {
      pictures.push(await prepare(reference, `reference_${index + 1}`));
    }
    instance.referenceImages = pictures.map(({ image }) => ({ image, referenceType: 'asset' }));
    // Drops the nulls of pictures that were not saved, so the key is missing when debugging is
    // off.
    const saved = pictures.map(({ debugImage }) => debugImage).filter(Boolean);
    if (saved.length > 0) debugAssets.referenceImages = saved;
  } else if (imageBase64) {
    const first = await prepare(imageBase64, 'first');
    instance.image = first.image;
    debugAssets.firstFrame = first.debugImage;
    // A last frame counts only together with a first one; alone it is ignored.
    if (lastFrameBase64) {
      const last = await prepare(lastFrameBase64, 'last');
      instance.lastFrame = last.image;
      debugAssets.lastFrame = last.debugImage;
    }
  }
  return {
    model,
    debugAssets,
    body: { instances: [instance], parameters },
    requestSummary: {
      model,
      mappedRatio: aspectRatio,
      mappedResolution: parameters.resolution,
      requestedDuration: duration,
      mappedDuration,
    },
  };
}

/**
 * Saves the resized input picture for debugging. Each run of a node replaces the pictures of its
 * previous run.
 */
function saveNormalizedDebugImage(
  picture: Awaited<ReturnType<typeof normalizeImageForVeo>>,
  { debugImagesDir, debugNodeId }: VeoRequest,
  label: string,
) {
  if (!picture || !debugImagesDir || !debugNodeId) return null;
  // Takes the picture's bytes out of what is returned, since the debug assets end up in logs and
  // error details.
  const { buffer, imageBytes: _, ...sizes } = picture;
  // Characters other than letters, digits, _ and - are replaced, so node "a:1" with label "first"
  // gives veo_debug_a_1_first. The id has no changing part, so it is the same in each run.
  const id = `veo_debug_${debugNodeId.replace(/[^\w-]/g, '_')}_${label}`;
  const { url } = saveBufferToFile(buffer, debugImagesDir, 'veo_debug', 'jpg', id);
  return { label, url, ...sizes };
}
