/*
 * Connects the Runware functions to the common provider interface: keys, balance, image and video
 * generation, and the recovery of tasks. Each generator returns the task id together with the task
 * kind. For an image order that is still pending, this id is what recover later needs to ask
 * Runware for the result.
 */
import type { GenerationProvider } from '../providers/provider.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { getRunwareAccountDetails, requireRunwareKey, validateRunwareApiKey } from './account.ts';
import { countRunwareImages, generateRunwareImage, isRunwareImageModel } from './images.ts';
import { RUNWARE_TASK } from './order.ts';
import { getRunwareTaskRecord } from './tasks.ts';
import { generateRunwareVideo, isRunwareVideoModel } from './videos.ts';

export const runware: GenerationProvider = {
  id: 'runware',
  label: 'Runware',
  keys: ['RUNWARE_API_KEY'],
  credential: ({ RUNWARE_API_KEY }) => requireRunwareKey(RUNWARE_API_KEY),
  async checkKeys({ RUNWARE_API_KEY }) {
    // Checked here first, so that a missing key is reported with this shorter message and not with
    // the one about .env.
    const key = requireCredential(RUNWARE_API_KEY, 'Missing Runware API key');
    await validateRunwareApiKey(key);
  },
  async readBalance({ RUNWARE_API_KEY = '' }) {
    const { balance } = await getRunwareAccountDetails(RUNWARE_API_KEY);
    // An unknown balance becomes an amount of null, which differs from an empty account with 0.
    // The free balance isn't passed on.
    const { amount = null, currency } = balance ?? {};
    return { amount, currency: currency ?? 'USD', scope: 'account' };
  },
  images: {
    serves: isRunwareImageModel,
    async generate(request) {
      const { taskId, media, cost, resultCosts } = await generateRunwareImage(request);
      const task = { providerTaskId: taskId, providerTaskKind: RUNWARE_TASK };
      // No media means that there is nothing to deliver yet. The order is reported as pending and
      // keeps its task id.
      if (!media) {
        return {
          status: 'pending',
          phase: 'generating',
          label: 'Runware is generating',
          detail: 'Task accepted for asynchronous processing',
          providerState: 'processing',
          ...task,
        };
      }
      // A cost of null or undefined is left undefined, so that an unreported cost isn't taken for
      // a free picture.
      return {
        media,
        ...task,
        providerCost: cost ?? undefined,
        providerDetails: { taskUUID: taskId, cost, resultCosts },
      };
    },
  },
  videos: [
    {
      serves: isRunwareVideoModel,
      async generate(request) {
        const { videoUrl, taskId, cost, draftId } = await generateRunwareVideo(request);
        const task = { providerTaskId: taskId, providerTaskKind: RUNWARE_TASK };
        // Unlike images, a clip has no pending form here: the generator is awaited until it gives
        // the address of the video.
        return {
          media: { url: videoUrl },
          ...task,
          providerCost: cost ?? undefined,
          providerGeneration: createProviderGenerationMetadata({
            providerId: 'runware',
            modelId: request.modelId,
            ...task,
            draftId,
            statefulEditable: false,
          }),
          providerDetails: { taskUUID: taskId, cost },
        };
      },
    },
  ],
  tasks: [
    {
      id: 'runware',
      providerLabel: 'Runware',
      waitingLabel: 'Waiting on Runware',
      resumes: ['image', 'video'],
      // One of the three signs is enough to assign a task to Runware.
      reads: ({ providerId, label, modelId }) =>
        providerId === 'runware' || label.includes('runware') || modelId.startsWith('runware-'),
      // The start of the order decides how long an unknown task counts as on its way and when
      // missing pictures are given up. The number of pictures must be counted as it was when
      // ordering: 3 requested variations count as 1 picture, since only 2 and 4 are sent on.
      recover: ({ providerTaskId: taskId = '', type, metadata, startedAt, createdAt }, apiKey) =>
        getRunwareTaskRecord({
          taskId,
          apiKey,
          type: type === 'image' ? 'image' : 'video',
          orderedAt: Date.parse(startedAt ?? createdAt),
          expectedResults: countRunwareImages(metadata.requestedVariations),
        }),
    },
  ],
};
