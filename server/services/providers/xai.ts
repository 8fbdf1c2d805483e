/*
 * Connects xAI to the application's provider interface: it finds the credential, checks a key,
 * orders pictures and videos, and reads the state of video tasks. A video request is first fitted
 * to the model's inputs and then sent with a mode derived from what it contains. The task id that
 * comes back is returned with the video's address, and the recovery entry asks for the task by
 * such an id.
 */
import { Failure } from '../../../shared/failure.ts';
import { fitGrokVideoInputs } from '../grok-video-inputs.ts';
import { requireCredential } from '../require-credential.ts';
import {
  generateXAIImage,
  generateXAIVideo,
  getXAIVideoTaskRecord,
  type XaiVideoMode,
  xaiAddress,
} from '../xai/index.ts';
import { getXaiOAuthStatus, resolveXaiCredential, setXaiAuthMode } from '../xai-oauth/index.ts';
import { askWithKey } from './ask-with-key.ts';
import type { GenerationProvider, VideoRequest } from './provider.ts';

const IMAGE_MODELS = ['grok-imagine-image-2.0', 'grok-imagine-image-quality'];
const VIDEO_MODELS = ['grok-imagine-video-1.5', 'grok-imagine-video-1.5-preview'];
const DEFAULT_SECONDS = 6;

export const xai: GenerationProvider = {
  id: 'xai',
  label: 'xAI',
  keys: ['XAI_API_KEY'],
  async credential({ XAI_API_KEY, BYOK_API_KEY_ONLY, XAI_OAUTH_ONLY }) {
    // An unset flag counts as false here. If nothing is found, `requireCredential` throws before a
    // request is sent.
    const credential = await resolveXaiCredential(XAI_API_KEY, {
      apiKeyOnly: BYOK_API_KEY_ONLY === true,
      oauthOnly: XAI_OAUTH_ONLY === true,
    });
    return requireCredential(credential?.token, 'Connect xAI with an API key or SuperGrok.');
  },
  async checkKeys({ XAI_API_KEY }) {
    const key = XAI_API_KEY?.trim();
    if (!key) throw new Failure('Missing xAI API key');
    await askWithKey(xaiAddress('/models'), { headers: { Authorization: `Bearer ${key}` } });
  },
  /** A signed-in account takes the place of a deleted key. */
  onKeysChanged(change) {
    // Without a connected account, deleting the key leaves the mode as it is.
    if (change === 'saved') setXaiAuthMode('api-key');
    else if (getXaiOAuthStatus().connected) setXaiAuthMode('oauth');
  },
  images: {
    serves: (modelId) => IMAGE_MODELS.includes(modelId),
    async generate({ images, ...request }) {
      const result = await generateXAIImage({ ...request, imageBase64Array: images });
      const toMedia = (bytes: Buffer) => ({ bytes, extension: 'jpg' });
      return { media: Array.isArray(result) ? result.map(toMedia) : toMedia(result) };
    },
  },
  videos: [
    {
      serves: (modelId) => VIDEO_MODELS.includes(modelId),
      async generate(request) {
        const fitted = await fitGrokVideoInputs(request);
        // The fitted inputs are spread last, so they replace those of the request. The mode still
        // comes from the request as it was before fitting.
        const { videoUrl, taskId } = await generateXAIVideo({
          ...{ ...request, ...fitted, imageBase64: fitted.firstFrame },
          motionReferenceUrl: request.sourceVideo,
          duration: request.duration ?? DEFAULT_SECONDS,
          mode: modeOf(request),
        });
        const task = { providerTaskId: taskId, providerTaskKind: 'videos' };
        return { media: { url: videoUrl }, ...task };
      },
    },
  ],
  tasks: [
    {
      id: 'xai',
      providerLabel: 'xAI',
      waitingLabel: 'Waiting on xAI',
      resumes: ['video'],
      // One match is enough, so a task with an unknown provider is still found by its model's id.
      reads: ({ providerId, label, modelId }) =>
        providerId === 'xai' || label.includes('xai') || modelId.startsWith('grok-imagine-video'),
      recover: ({ providerTaskId = '' }, apiKey) =>
        getXAIVideoTaskRecord({ requestId: providerTaskId, apiKey }),
    },
  ],
};

function modeOf({ videoMode, referenceImages, firstFrame }: VideoRequest): XaiVideoMode {
  // The order decides: a request with two reference images and a first frame becomes
  // 'reference-to-video', as the frame is looked at last.
  if (videoMode === 'video-edit') return 'edit-video';
  if (referenceImages.length) return 'reference-to-video';
  return firstFrame ? 'image-to-video' : 'text-to-video';
}
