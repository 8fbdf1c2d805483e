/*
 * Connects Fal to the app's general provider interface: it offers pictures, clips, key checks, the
 * balance, and the reading and cancelling of tasks. A generate call passes the request to Fal,
 * waits for the finished result and returns the media addresses together with the task's id and
 * endpoint. Those two values are what a later recovery or cancellation needs to find the same
 * request again. Key checks and the balance go to Fal's account API and create no task.
 */
import { FAL_NEEDS_ADMIN_KEY, type ProviderBalance } from '../../../shared/provider-keys.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { askWithKey } from '../providers/ask-with-key.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import { requireCredential } from '../providers/require-credential.ts';
import {
  cancelFalTask,
  type FalResult,
  falAddress,
  generateFalImage,
  generateFalVideo,
  getFalTaskRecord,
  isFalImageModel,
  isFalVideoModel,
  requireFalKey,
} from './index.ts';

export const fal: GenerationProvider = {
  id: 'fal',
  label: 'Fal',
  keys: ['FAL_API_KEY'],
  credential: ({ FAL_API_KEY }) => requireFalKey(FAL_API_KEY),
  checkKeys: ({ FAL_API_KEY }) => checkFalKey(FAL_API_KEY),
  readBalance: ({ FAL_API_KEY }) => readFalBalance(FAL_API_KEY),
  images: {
    serves: isFalImageModel,
    async generate(request) {
      const result = await generateFalImage(request);
      const media = result.resultUrls.map((url) => ({ url }));
      return { media, ...describeTask(request.modelId, result) };
    },
  },
  videos: [
    {
      serves: isFalVideoModel,
      async generate({ motionReferenceUrl, ...request }) {
        // The rest pattern takes motionReferenceUrl out of the request, so the address travels on
        // only under the name motionReferenceBase64.
        const source = { motionReferenceBase64: motionReferenceUrl };
        const result = await generateFalVideo({ ...request, ...source });
        return { media: { url: result.videoUrl }, ...describeTask(request.modelId, result) };
      },
    },
  ],
  tasks: [
    {
      id: 'fal',
      providerLabel: 'Fal',
      waitingLabel: 'Waiting on Fal',
      resumes: ['image', 'video'],
      // One match is enough: a task whose model is "fal-veo-3.1" is read here even if its provider
      // id and label say nothing of Fal.
      reads: ({ providerId, label, modelId }) =>
        providerId === 'fal' || label.includes('fal') || modelId.startsWith('fal-'),
      recover: (job, apiKey) => getFalTaskRecord(taskOf(job, apiKey)),
      cancel: async (job, apiKey) => {
        await cancelFalTask(taskOf(job, apiKey));
      },
    },
  ],
};

/**
 * The endpoint saved with the job wins, and the model's name stands in when it is empty. A job
 * without a task id gives an empty requestId, which getFalTaskRecord refuses.
 */
const taskOf = (
  { providerTaskId = '', providerTaskKind, model = '' }: GenerationJob,
  apiKey: string,
) => ({ requestId: providerTaskId, modelId: providerTaskKind || model, apiKey });

function describeTask(modelId: string, { taskId, providerTaskKind, draftId }: FalResult) {
  const task = { providerTaskId: taskId, providerTaskKind };
  return {
    ...task,
    providerGeneration: createProviderGenerationMetadata({
      providerId: 'fal',
      modelId,
      ...task,
      draftId,
      statefulEditable: false,
    }),
    providerDetails: { requestId: taskId, endpoint: providerTaskKind },
  };
}

async function checkFalKey(given?: string) {
  const key = requireCredential(given, 'Missing Fal AI key');
  // The queue can't check a key without a task, so the list of models is requested.
  await askWithKey(falAddress('api', '/v1/models?limit=1'), {
    headers: { Authorization: `Key ${key}` },
    // A reason given in the answer is shown for other refusals, such as a 500, and the bare status
    // only without one.
    describeRefusal: (status, reason) =>
      status === 401 || status === 403
        ? 'Invalid Fal AI key'
        : (reason ?? `Fal AI validation failed: HTTP ${status}`),
  });
}

async function readFalBalance(key = ''): Promise<ProviderBalance> {
  const answer = await askWithKey(falAddress('api', '/v1/account/billing?expand=credits'), {
    headers: { Authorization: `Key ${key.trim()}` },
    describeRefusal: (status, reason) =>
      status === 403 ? FAL_NEEDS_ADMIN_KEY : (reason ?? `HTTP ${status}`),
  });
  const { current_balance, currency } = (answer.credits ?? {}) as Record<string, unknown>;
  // Number(null) would be 0 and look like an empty account, so a missing balance becomes NaN first
  // and is then returned as null.
  const amount = Number(current_balance ?? Number.NaN);
  return {
    amount: Number.isFinite(amount) ? amount : null,
    currency: String(currency || 'USD'),
    scope: 'account',
  };
}
