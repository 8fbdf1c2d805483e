/*
 * Connects xAI to the app's common provider interface: credentials, pictures, videos and the
 * recovery of tasks. A generation gets its credential from the API key or the signed-in account,
 * and the work itself is passed to the image and video modules. Results carry the id and kind of
 * their task, and `recover` uses such an id to read the task again later.
 */
import { askWithKey } from '../providers/ask-with-key.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import type { VideoAdapterRequest } from '../providers/provider-adapter.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { getXaiOAuthStatus, resolveXaiCredential, setXaiAuthMode } from '../xai-oauth/index.ts';
import { fitGrokVideoInputs } from './grok-video-inputs.ts';
import {
  generateXAIImage,
  generateXAIVideo,
  getXAIVideoTaskRecord,
  type XaiVideoMode,
  xaiAddress,
} from './index.ts';
import { readXaiTask } from './tasks.ts';

const IMAGE_MODELS = ['grok-imagine-image-2.0', 'grok-imagine-image-quality'];
const VIDEO_MODELS = ['grok-imagine-video-1.5', 'grok-imagine-video-1.5-preview'];
const DEFAULT_SECONDS = 6;

export const xai: GenerationProvider = {
  id: 'xai',
  label: 'xAI',
  keys: ['XAI_API_KEY'],
  async credential({ XAI_API_KEY, BYOK_API_KEY_ONLY, XAI_OAUTH_ONLY }) {
    // The flags count only when they are exactly `true`, so a missing flag or a text such as
    // "true" restricts nothing.
    const credential = await resolveXaiCredential(XAI_API_KEY, {
      apiKeyOnly: BYOK_API_KEY_ONLY === true,
      oauthOnly: XAI_OAUTH_ONLY === true,
    });
    return requireCredential(credential?.token, 'Connect xAI with an API key or SuperGrok.');
  },
  async checkKeys({ XAI_API_KEY }) {
    // This tests the API key alone, so a signed-in account can't stand in for it. Listing the
    // models orders nothing.
    const key = requireCredential(XAI_API_KEY, 'Missing xAI API key');
    await askWithKey(xaiAddress('/models'), { headers: { Authorization: `Bearer ${key}` } });
  },
  /** After the API key was deleted, a signed-in account is used instead. */
  onKeysChanged(change) {
    // A newly saved key takes over even while an account is signed in.
    if (change === 'saved') setXaiAuthMode('api-key');
    else if (getXaiOAuthStatus().connected) setXaiAuthMode('oauth');
  },
  images: {
    serves: (modelId) => IMAGE_MODELS.includes(modelId),
    async generate(request) {
      const { media, taskId } = await generateXAIImage(request);
      // A single picture is returned by itself, several as a list. The task fields are left out
      // when the pictures came directly with the answer.
      return {
        media: media.length === 1 ? media[0]! : media,
        ...(taskId && { providerTaskId: taskId, providerTaskKind: 'images' }),
      };
    },
  },
  videos: [
    {
      serves: (modelId) => VIDEO_MODELS.includes(modelId),
      async generate(request) {
        const fitted = await fitGrokVideoInputs(request);
        // `fitted` has to be spread after `request`, or the original ratio and pictures would
        // replace the fitted ones.
        const { videoUrl, taskId } = await generateXAIVideo({
          ...request,
          ...fitted,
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
      resumes: ['image', 'video'],
      // One match is enough, so a record with a model id such as "grok-imagine-video-1.5" is
      // recognized without a provider id.
      reads: ({ providerId, label, modelId }) =>
        providerId === 'xai' || label.includes('xai') || modelId.startsWith('grok-imagine-'),
      recover: ({ providerTaskId = '', type }, apiKey) =>
        type === 'image'
          ? readXaiTask('images', providerTaskId, apiKey)
          : getXAIVideoTaskRecord({ requestId: providerTaskId, apiKey }),
    },
  ],
};

function modeOf({ videoMode, referenceImages, imageBase64 }: VideoAdapterRequest): XaiVideoMode {
  // The order of these checks decides. An edit wins over all pictures, and references win over a
  // first frame. For the latest models, `toXaiVideoRequest` refuses a frame together with
  // references.
  if (videoMode === 'video-edit') return 'edit-video';
  if (referenceImages.length) return 'reference-to-video';
  return imageBase64 ? 'image-to-video' : 'text-to-video';
}
