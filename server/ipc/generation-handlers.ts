/*
 * Sends each request either to the managed generations in this process or to the backend. For a
 * new generation the model decides. Cancelling, withdrawing and status requests are looked up by
 * job or node instead, so there the managed side is consulted first and the backend answers for
 * what it doesn't know.
 */
import type { GenerationResult } from '../../shared/generation-answers.ts';
import type { Answer, Handlers } from '../../shared/ipc-contracts.ts';
import { readGenerationStatuses } from '../../shared/managed-generations.ts';
import { isMorlavexManagedMediaModel } from '../../shared/morlavex-managed-models.ts';
import type { BackendCalls } from './backend-calls.ts';
import type { ManagedGenerations } from './managed-generations.ts';

/** The handlers for generations. Managed models run in this process, all others in the backend. */
export function createGenerationHandlers(
  {
    callBackend,
    callLongRunningGeneration,
    generationStatus,
    generationStatuses,
    cancelUnsentGeneration,
  }: BackendCalls,
  managed: ManagedGenerations,
) {
  // The cast checks nothing at run time, so the backend's answer is passed on as it came.
  const generateInBackend = async (path: string, payload: Record<string, unknown>) =>
    (await callLongRunningGeneration(path, payload)) as GenerationResult;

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
      // The order isn't sorted by model here, so both sides are told to drop the job if it is
      // still unsent.
      managed.cancelUnsent(order.jobId);
      cancelUnsentGeneration(order.jobId);
      // A sent order for a managed model can't be cancelled. Its result goes into the media history.
      if (managed.status(order)) return { success: true, stopped: 0 };
      // Reached only when the managed side has no status for this order.
      return (await callBackend('/api/cancel-generation', {
        method: 'POST',
        body: order,
      })) as Answer<'cancel-generation'>;
    },

    'withdraw-generation': async (order) =>
      managed.withdraw(order.jobId)
        ? { isWithdrawn: true }
        : ((await callBackend('/api/withdraw-generation', {
            method: 'POST',
            body: order,
          })) as Answer<'withdraw-generation'>),

    async 'generation-status'(node) {
      // The shared reader works on lists, so the single node and its status are wrapped in one.
      // One node in gives one status out, which is why the result is taken as present.
      const backend = async () => [await generationStatus(node)];
      const [status] = await readGenerationStatuses([node], { managed: managed.status, backend });
      return status!;
    },

    'generation-statuses': ({ nodes }) =>
      readGenerationStatuses(nodes, { managed: managed.status, backend: generationStatuses }),
  } satisfies Partial<Handlers>;
}
