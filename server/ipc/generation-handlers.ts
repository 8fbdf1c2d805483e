import type {
  GenerationResult,
  GenerationStatusResponse,
} from '../../shared/generation-answers.ts';
import type { Answer, Handlers, ValidPayload } from '../../shared/ipc-contracts.ts';
import { newerGenerationStatus } from '../../shared/managed-generations.ts';
import { isMorlavexManagedMediaModel } from '../../shared/morlavex-managed-models.ts';
import type { BackendCalls } from './backend-calls.ts';
import type { ManagedGenerations } from './managed-generations.ts';

/**
 * How many statuses are read at the same time. A large project asks for all of its nodes when it opens.
 */
const ASK_AT_ONCE = 6;

/** The handlers for generations. Managed models run in this process, all others in the backend. */
export function createGenerationHandlers(
  {
    callBackend,
    callLongRunningGeneration,
    generationStatus,
    cancelUnsentGeneration,
  }: BackendCalls,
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
    // If the backend isn't running, the status from this process is enough.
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
      managed.cancelUnsent(order.jobId);
      cancelUnsentGeneration(order.jobId);
      // A sent order for a managed model can't be cancelled. Its result goes into the media history.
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
        // All workers take their next node from the same iterator.
        for (const [i, node] of left) answers[i] = await statusOf(node).catch(() => null);
      };
      await Promise.all(Array.from({ length: ASK_AT_ONCE }, answerNext));
      return answers;
    },
  } satisfies Partial<Handlers>;
}
