/*
 * Connects Google's picture and film models to the common provider interface. Each generate method
 * renames the request's fields for its Gemini, Omni or Veo call and returns the media along with
 * the id and kind of the provider's task. The task entries later use that kind, or the model or
 * label, to recognise a stored task and fetch its record again. A key check and the choice of an
 * automatic aspect ratio stand at the end.
 */
import { Failure } from '../../../shared/failure.ts';
import { isAutoAspectRatio } from '../../utils/imageHelpers.ts';
import { resolveProviderAspectRatio } from '../aspect-ratio.ts';
import {
  fetchGoogleApi,
  generateGeminiImageWithMetadata,
  generateGeminiOmniVideo,
  generateVeoVideo,
  getGeminiImageAspectRatios,
  getGeminiOmniInteractionRecord,
  getGoogleVeoOperationRecord,
  googleApiAddress,
  withKey,
} from '../gemini/index.ts';
import { createProviderGenerationMetadata } from '../generation/provider-generation.ts';
import { requireCredential } from '../require-credential.ts';
import type { GenerationProvider, ImageRequest } from './provider.ts';

const KEY_CHECK_TIMEOUT_MS = 30_000;
/**
 * Used for both film families when the request has no duration.
 */
const DEFAULT_SECONDS = 8;

/** Serves every picture model that no other provider knows, so it stands last in the table. */
export const google: GenerationProvider = {
  id: 'google',
  label: 'Google Gemini',
  keys: ['GEMINI_API_KEY'],
  credential: ({ GEMINI_API_KEY }) =>
    requireCredential(GEMINI_API_KEY, 'Server missing API Key config'),
  checkKeys: ({ GEMINI_API_KEY }) => checkGeminiKey(GEMINI_API_KEY),
  images: {
    serves: () => true,
    async generate(request) {
      // The request is spread first so that the resolved aspect ratio replaces the one given,
      // which may be "auto".
      const { imageBuffer, interactionId, apiModelId } = await generateGeminiImageWithMetadata({
        ...request,
        imageBase64Array: request.images,
        aspectRatio: await aspectRatioFor(request),
      });
      // Without an interaction id both fields stay absent rather than undefined. The same object
      // goes into the result and into its metadata, so the two can't disagree.
      const task = interactionId
        ? { providerTaskId: interactionId, providerTaskKind: 'interactions' }
        : {};
      return {
        media: { bytes: imageBuffer, extension: 'jpg' },
        ...task,
        providerGeneration: createProviderGenerationMetadata({
          ...{ providerId: 'google', modelId: request.modelId || 'gemini-pro', apiModelId },
          ...{ ...task, interactionId, statefulEditable: Boolean(interactionId) },
        }),
      };
    },
  },
  videos: [
    {
      serves: (modelId) => modelId === 'gemini-omni',
      // The fields taken out here go on under other names. A source video in sourceVideo comes
      // before the one in sourceVideoAsSent.
      async generate({ firstFrame, lastFrame, sourceVideo, sourceVideoAsSent, ...request }) {
        const result = await generateGeminiOmniVideo({
          ...request,
          imageBase64: firstFrame,
          lastFrameBase64: lastFrame,
          motionReferenceUrl: sourceVideo ?? sourceVideoAsSent,
          sourceVideoProviderGeneration: request.sourceVideoGeneration,
          duration: request.duration ?? DEFAULT_SECONDS,
        });
        return {
          media: { bytes: result.videoBuffer, extension: 'mp4' },
          providerTaskId: result.interactionId,
          providerTaskKind: 'interactions',
          providerGeneration: result.providerGeneration,
        };
      },
    },
    {
      // An empty model id counts as Veo, so a film request without a model still finds a generator
      // here.
      serves: (modelId) => modelId === '' || modelId.startsWith('veo-'),
      // Settings and node id are taken out of the rest, so the generator gets only the images
      // folder and the id, as its debug options.
      async generate({ firstFrame, lastFrame, settings, nodeId, ...request }) {
        const { videoBuffer, operationName } = await generateVeoVideo({
          ...request,
          imageBase64: firstFrame,
          lastFrameBase64: lastFrame,
          duration: request.duration ?? DEFAULT_SECONDS,
          debugImagesDir: settings.IMAGES_DIR,
          debugNodeId: nodeId,
        });
        return {
          media: { bytes: videoBuffer, extension: 'mp4' },
          providerTaskId: operationName,
          providerTaskKind: 'operations',
        };
      },
    },
  ],
  tasks: [
    {
      id: 'google-omni',
      providerLabel: 'Google Gemini Omni',
      waitingLabel: 'Waiting on Gemini Omni',
      resumes: ['video'],
      // One match is enough, so a stored kind suffices even if the model id is gone. The label is
      // compared in lower case and must arrive that way.
      reads: ({ modelId, kind, label }) =>
        modelId === 'gemini-omni' ||
        ['interaction', 'interactions'].includes(kind) ||
        label.includes('gemini omni'),
      // Pictures are interactions as well.
      recover: ({ providerTaskId = '', type }, apiKey) =>
        getGeminiOmniInteractionRecord({
          ...{ interactionId: providerTaskId, apiKey },
          mediaType: type === 'image' ? 'image' : 'video',
        }),
    },
    {
      id: 'google-veo',
      providerLabel: 'Google Veo',
      waitingLabel: 'Waiting on Google Veo',
      resumes: ['video'],
      // The model prefix counts only together with the provider id, while the kind or the label is
      // enough alone. The plural "operations" is what generate stores above.
      reads: ({ providerId, modelId, kind, label }) =>
        (providerId === 'google' && modelId.startsWith('veo-')) ||
        ['operation', 'operations'].includes(kind) ||
        label.includes('google veo'),
      recover: ({ providerTaskId = '' }, apiKey) =>
        getGoogleVeoOperationRecord({ operationName: providerTaskId, apiKey }),
    },
  ],
};

/** "Auto" follows the input pictures; without any, the model chooses. */
async function aspectRatioFor({ aspectRatio, images, modelId }: ImageRequest) {
  // An explicit ratio is passed on untouched, even if the model's list lacks it. The list matters
  // only when a ratio is inferred from pictures.
  if (!isAutoAspectRatio(aspectRatio) || images.length === 0) return aspectRatio;
  const supportedRatios = getGeminiImageAspectRatios(modelId);
  return resolveProviderAspectRatio({ aspectRatio, imageInputs: images, supportedRatios });
}

/**
 * Returns nothing if the key works and throws otherwise. Listing a single model tests the key
 * without generating anything.
 */
async function checkGeminiKey(key = '') {
  if (!key.trim()) throw new Failure('Missing Google API key');
  const address = withKey(googleApiAddress('/v1/models?pageSize=1'), key.trim());
  const signal = AbortSignal.timeout(KEY_CHECK_TIMEOUT_MS);
  const response = await fetchGoogleApi(address, { signal });
  const { ok, status } = response;
  // The body is parsed before the status is looked at, so an answer that isn't JSON fails even
  // with a successful status.
  const answer = await response.json().catch(() => {
    throw new Failure(`Google API error: HTTP ${status}`, { statusCode: status });
  });
  if (ok) return;
  // The JSON may be a bare null, which can't be destructured.
  const { error } = (answer ?? {}) as { error?: { message?: string } };
  throw new Failure(error?.message || `HTTP ${status}`, { statusCode: status });
}
