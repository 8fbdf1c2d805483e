/*
 * Joins the Kie modules into one provider: key checks, balance, images, videos and the recovery of
 * earlier tasks. New generations are ordered and awaited by the image and video modules, while
 * recovery reads the state of an existing task. All three pass their task through describeTask, so
 * cost and details have the same form.
 */
import { withoutUndefined } from '../../../shared/fields.ts';
import { CREDITS } from '../../../shared/provider-keys.ts';
import type { GenerationProvider } from '../providers/provider.ts';
import { createProviderGenerationMetadata } from '../providers/provider-generation.ts';
import { requireCredential } from '../providers/require-credential.ts';
import { readKieCredits } from './api.ts';
import { generateKieImage, isKieImageModel } from './images.ts';
import { getKieJobTaskRecord, type KieTask, type KieTaskKind, kieTaskKindOf } from './tasks.ts';
import { isKieVideoModel } from './video-request.ts';
import { generateKieVideo } from './videos.ts';

export const kie: GenerationProvider = {
  id: 'kie',
  label: 'Kie',
  keys: ['KIE_API_KEY'],
  credential: ({ KIE_API_KEY }) =>
    requireCredential(KIE_API_KEY, 'Kie API key not configured. Add KIE_API_KEY to .env'),
  async checkKeys({ KIE_API_KEY }) {
    // The key is tested by reading the credits, which throws if Kie refuses it. The amount itself
    // is ignored.
    const key = requireCredential(KIE_API_KEY, 'Missing Kie API key');
    await readKieCredits(key);
  },
  async readBalance({ KIE_API_KEY = '' }) {
    // The amount is null if Kie accepts the key but sends no number.
    return { amount: await readKieCredits(KIE_API_KEY), currency: CREDITS, scope: 'account' };
  },
  images: {
    serves: isKieImageModel,
    async generate(request) {
      const task = await generateKieImage(request);
      const media = task.resultUrls.map((url) => ({ url }));
      const { taskId: providerTaskId, providerTaskKind } = task;
      return {
        media,
        providerGeneration: createProviderGenerationMetadata({
          providerId: 'kie',
          modelId: request.modelId,
          providerTaskId,
          providerTaskKind,
          statefulEditable: false,
        }),
        ...describeTask(task),
      };
    },
  },
  videos: [
    {
      serves: isKieVideoModel,
      async generate(request) {
        const task = await generateKieVideo(request);
        return { media: { url: task.videoUrl }, ...describeTask(task) };
      },
    },
  ],
  tasks: [
    {
      id: 'kie',
      providerLabel: 'Kie',
      waitingLabel: 'Waiting on Kie',
      resumes: ['image', 'video'],
      // One match is enough, so a task whose model id starts with "kie-" is recognised even
      // without the provider's id.
      reads: ({ providerId, label, modelId }) =>
        providerId === 'kie' || label.includes('kie') || modelId.startsWith('kie-'),
      // Asks once and doesn't wait, so the record can still be pending.
      async recover({ providerTaskId: taskId = '', model: modelId }, apiKey) {
        const task = await getKieJobTaskRecord({ taskId, modelId, apiKey });
        // The record contains neither the task's id nor its kind, so both are added for
        // describeTask.
        const { providerDetails } = describeTask({
          ...task,
          taskId,
          providerTaskKind: kieTaskKindOf(modelId),
        });
        return { ...task, providerDetails };
      },
    },
  ],
};

/**
 * Expects the task's id and kind beside the record. Usage figures that Kie didn't send are left
 * out of the details.
 */
function describeTask(task: KieTask & { taskId: string; providerTaskKind: KieTaskKind }) {
  const { taskId, providerTaskKind, creditsConsumed, costTime, providerCost: cost } = task;
  return {
    providerTaskId: taskId,
    providerTaskKind,
    providerCost: cost,
    providerDetails: withoutUndefined({
      taskId,
      endpoint: providerTaskKind,
      creditsConsumed,
      costTime,
      cost,
    }),
  };
}
