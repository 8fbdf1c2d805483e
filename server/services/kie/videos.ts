/*
 * Produces a video with Kie in three steps: it fits the input pictures to the clip, builds the
 * task from the fitted request, and runs that task under a time limit. The fitting returns only
 * the fields it changes, and these are laid over the request. Grok and Veo have their own ways of
 * fitting; other models get their pictures unchanged.
 */
import { lowerCaseOf } from '../../../shared/fields.ts';
import { findVideoModel } from '../../../shared/providers.ts';
import { fitReferenceImage, normalizeImageDataUrlForVeo } from '../providers/input-image-sizing.ts';
import { fitGrokVideoInputs } from '../xai/grok-video-inputs.ts';
import { runKieTask } from './order.ts';
import { kieTaskKindOf } from './tasks.ts';
import { toKieVideoTask, type VideoOrder } from './video-request.ts';

/**
 * Twenty minutes, unless a number other than zero is set.
 */
const LONGEST_WAIT_MS = Number(process.env.KIE_VIDEO_MAX_WAIT_MS) || 20 * 60_000;
const GROK = 'kie-grok-imagine-video-1-5-preview';

export async function generateKieVideo(request: VideoOrder) {
  const fitted = { ...request, ...(await fitPictures(request)) };
  // The fitted pictures matter only to the task's fields; the run takes its other settings from
  // the original request.
  const task = await runKieTask(toKieVideoTask(fitted), { ...request, limitMs: LONGEST_WAIT_MS });
  return { ...task, videoUrl: task.resultUrls[0]! };
}

/**
 * Crops the frames to the aspect ratio of the clip. Kie would distort or refuse others. Reference pictures
 * stay whole.
 */
async function fitPictures({ modelId, aspectRatio, resolution, ...request }: VideoOrder) {
  const { imageBase64, lastFrameBase64, referenceImages = [] } = request;
  if (lowerCaseOf(modelId) === GROK) {
    // "Auto" is no shape that a picture could be cropped to.
    const ratios = findVideoModel(GROK)!.aspectRatios.filter((ratio) => ratio !== 'Auto');
    const fitted = await fitGrokVideoInputs({ aspectRatio, imageBase64, referenceImages }, ratios);
    const [only, ...others] = referenceImages;
    // With a single picture, Kie gives the clip its shape.
    return only && !imageBase64 && others.length === 0
      ? { ...fitted, referenceImages: [await fitReferenceImage(only, fitted.aspectRatio)] }
      : fitted;
  }
  // Only an explicit "Auto" skips the cropping for Veo. A missing ratio goes on and is treated as
  // 16:9.
  if (kieTaskKindOf(modelId) !== 'veo' || aspectRatio === 'Auto') return {};
  // Web addresses pass through untouched, and a picture for which the normalizing gives nothing is
  // kept as it was.
  const reshape = async (image: string | undefined) =>
    image?.startsWith('data:image/')
      ? ((await normalizeImageDataUrlForVeo(image, aspectRatio ?? '16:9', resolution ?? '720p')) ??
        image)
      : image;
  return {
    imageBase64: await reshape(imageBase64),
    lastFrameBase64: await reshape(lastFrameBase64),
    referenceImages: await Promise.all(referenceImages.map((image) => fitReferenceImage(image))),
  };
}
