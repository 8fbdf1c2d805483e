import type {
  GenerationResult,
  GenerationStatusResponse,
} from '../../shared/generation-answers.ts';
import type { Answer, Handlers, ValidPayload } from '../../shared/ipc-contracts.ts';
import { newerGenerationStatus } from '../../shared/managed-generations.ts';
import { isMorlavexManagedMediaModel } from '../../shared/morlavex-managed-models.ts';
import type { BackendCalls } from './backend-calls.ts';
import type { ManagedGenerations } from './managed-generations.ts';

/** A large project asks for all of its nodes when it opens. */
const ASK_AT_ONCE = 6;

/** Managed models run in this process, all others in the backend. */
export function createGenerationHandlers(
  { callBackend, callLongRunningGeneration, generationStatus, recallGeneration }: BackendCalls,
  managed: ManagedGenerations,
) {
  const generateInBackend = async (path: string, payload: Record<string, unknown>) =>
    (await callLongRunningGeneration(path, payload)) as GenerationResult;

  const backendStatus = async (node: ValidPayload<'generation-status'>) =>
    (await generationStatus(node)) as GenerationStatusResponse;

  async function statusOf(node: ValidPayload<'generation-status'>) {
    const own = managed.status(node);
    if (!own) return backendStatus(node);
    if (node.jobId) return own;
    // What this process knows must not wait for a backend that has just died.
    return backendStatus(node).then(
      (other) => newerGenerationStatus(own, other),
      () => own,
    );
  }

  return {
    'image-generation': (payload) =>
      isMorlavexManagedMediaModel(payload.imageModel)
        ? managed.generate('image', payload)
        : generateInBackend('/api/generate-image', payload),

    'video-generation': (payload) =>
      isMorlavexManagedMediaModel(payload.videoModel)
        ? managed.generate('video', payload)
        : generateInBackend('/api/generate-video', payload),

    'cancel-generation': async (order) => {
      managed.recall(order.jobId);
      recallGeneration(order.jobId);
      // What the gateway has already can't be stopped: its result comes into the media history.
      if (managed.status(order)) return { success: true, stopped: 0 };
      return (await callBackend('/api/cancel-generation', {
        method: 'POST',
        body: order,
      })) as Answer<'cancel-generation'>;
    },

    'generation-status': statusOf,

    async 'generation-statuses'({ nodes }) {
      const answers: Answer<'generation-statuses'> = [];
      const left = nodes.entries();
      const answerNext = async () => {
        // All of them take their next one from the same list.
        for (const [i, node] of left) answers[i] = await statusOf(node).catch(() => null);
      };
      await Promise.all(Array.from({ length: ASK_AT_ONCE }, answerNext));
      return answers;
    },
  } satisfies Partial<Handlers>;
}
