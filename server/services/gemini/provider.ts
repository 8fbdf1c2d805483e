/*
 * Connects Google's image and video generators to the shared provider interface, and checks a key
 * on request. A model id selects the generator, whose result is returned with a task id and a task
 * kind. The entries under tasks recognise that kind later and read the state of the work again
 * from its id. The kinds written by the generators and those matched by the tasks must therefore
 * stay the same.
 */
import { Failure } from '../../../shared/failure.ts';
import { isAutoAspectRatio } from '../library/imageHelpers.ts';
import { resolveProviderAspectRatio } from '../providers/aspect-ratio.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import type { ImageAdapterRequest } from '../providers/provider-adapter.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import { requireCredential } from '../providers/require-credential.ts';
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
} from './index.ts';

/**
 * Ends a key check that gets no answer, so that it cannot hang.
 */
const KEY_CHECK_TIMEOUT_MS = 30_000;

/**
 * Google as a provider. It must be the last in the table, since it accepts every image model that
 * no other provider knows.
 */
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
      // aspectRatio comes after the spread so that the resolved ratio replaces the requested one.
      const { media, interactionId, apiModelId } = await generateGeminiImageWithMetadata({
        ...request,
        aspectRatio: await aspectRatioFor(request),
      });
      // Without an interaction id there is nothing to read again later, so the task fields are
      // left out entirely and the picture is marked as not editable by interaction.
      const task = interactionId
        ? { providerTaskId: interactionId, providerTaskKind: 'interactions' }
        : {};
      return {
        media,
        ...task,
        providerGeneration: createProviderGenerationMetadata({
          providerId: 'google',
          modelId: request.modelId || 'gemini-pro',
          apiModelId,
          ...task,
          interactionId,
          statefulEditable: Boolean(interactionId),
        }),
      };
    },
  },
  videos: [
    {
      serves: (modelId) => modelId === 'gemini-omni',
      async generate(request) {
        const { media, interactionId, providerGeneration } = await generateGeminiOmniVideo(request);
        // This kind is what the google-omni task looks for, even when the model id is not at hand.
        const task = { providerTaskId: interactionId, providerTaskKind: 'interactions' };
        return { media, ...task, providerGeneration };
      },
    },
    {
      // An empty model id means Veo, so a video request that names no model is served here.
      serves: (modelId) => modelId === '' || modelId.startsWith('veo-'),
      async generate(request) {
        const { media, operationName } = await generateVeoVideo(request);
        return { media, providerTaskId: operationName, providerTaskKind: 'operations' };
      },
    },
  ],
  tasks: [
    {
      id: 'google-omni',
      providerLabel: 'Google Gemini Omni',
      waitingLabel: 'Waiting on Gemini Omni',
      resumes: ['image', 'video'],
      // One match is enough. The label is compared in lower case, so it has to arrive that way.
      reads: ({ modelId, kind, label }) =>
        modelId === 'gemini-omni' ||
        ['interaction', 'interactions'].includes(kind) ||
        label.includes('gemini omni'),
      // Pictures are made by interactions too.
      recover: ({ providerTaskId = '', type }, apiKey) =>
        getGeminiOmniInteractionRecord({
          interactionId: providerTaskId,
          apiKey,
          mediaType: type === 'image' ? 'image' : 'video',
        }),
    },
    {
      id: 'google-veo',
      providerLabel: 'Google Veo',
      waitingLabel: 'Waiting on Google Veo',
      resumes: ['video'],
      // The veo- prefix counts only together with the google provider, since the model name alone
      // does not tell whose task it is. An operation kind or the label is enough by itself.
      reads: ({ providerId, modelId, kind, label }) =>
        (providerId === 'google' && modelId.startsWith('veo-')) ||
        ['operation', 'operations'].includes(kind) ||
        label.includes('google veo'),
      recover: ({ providerTaskId = '' }, apiKey) =>
        getGoogleVeoOperationRecord({ operationName: providerTaskId, apiKey }),
    },
  ],
};

/**
 * The aspect ratio for "Auto": the one nearest to the input pictures, or without pictures the
 * model's own choice.
 */
async function aspectRatioFor(request: ImageAdapterRequest) {
  const { aspectRatio, imageBase64Array: images, modelId } = request;
  // An explicit ratio is passed on unchanged, and so is Auto without pictures, which leaves the
  // choice to the model.
  if (!isAutoAspectRatio(aspectRatio) || images.length === 0) return aspectRatio;
  // The supported ratios depend on the model, so the nearest one is chosen from the list for this
  // modelId.
  const supportedRatios = getGeminiImageAspectRatios(modelId);
  return resolveProviderAspectRatio({ aspectRatio, imageInputs: images, supportedRatios });
}

/**
 * Returns nothing if Google accepts the key and throws a Failure otherwise. Listing a single model
 * is enough to learn this, and generates nothing.
 */
async function checkGeminiKey(given?: string) {
  const key = requireCredential(given, 'Missing Google API key');
  const address = withKey(googleApiAddress('/v1/models?pageSize=1'), key);
  const signal = AbortSignal.timeout(KEY_CHECK_TIMEOUT_MS);
  const response = await fetchGoogleApi(address, { signal });
  const { ok, status } = response;
  // The body is parsed before the status is judged, so even a 200 fails if it is not JSON, as with
  // a web page sent by a proxy.
  const answer = await response.json().catch(() => {
    throw new Failure(`Google API error: HTTP ${status}`, { statusCode: status });
  });
  if (ok) return;
  // JSON may also be null, hence the empty object. With no message in the answer, a 403 is
  // reported as HTTP 403.
  const { error } = (answer ?? {}) as { error?: { message?: string } };
  throw new Failure(error?.message || `HTTP ${status}`, {
    statusCode: status,
    providerError: answer,
  });
}
