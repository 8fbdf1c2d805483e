import { Failure } from '../../shared/failure.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import { isMorlavexManagedMediaModel } from '../../shared/morlavex-managed-models.ts';
import type { BackendCalls } from './backend-calls.ts';
import { laterStatus } from './managed-generation-status.ts';
import type { ManagedGenerations } from './managed-generations.ts';

/** Managed models run in the shell, all others in the backend. */
export function createGenerationHandlers(
  { callBackend, callLongRunningGeneration }: BackendCalls,
  managed: ManagedGenerations,
): Handlers {
  const generateInBackend = (path: string, payload: Record<string, unknown>) =>
    callLongRunningGeneration(path, payload).catch((error) => {
      throw error.statusCode === 404 ? notOffered(error) : error;
    });

  /** Nothing when the backend knows no generations. */
  async function backendStatus({ nodeId, workflowId }: { nodeId: string; workflowId?: string }) {
    const query = workflowId ? `?workflowId=${encodeURIComponent(workflowId)}` : '';
    const path = `/api/generation-status/${encodeURIComponent(nodeId)}${query}`;
    const answer = await callBackend(path).catch((error) => {
      if (error.statusCode !== 404) throw error;
    });
    return answer && typeof answer === 'object' ? answer : undefined;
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

    'generation-status': async (node) => {
      const own = managed.status(node);
      // A result of our own must not wait for a backend that has just died.
      const other = await backendStatus(node).catch((error) => {
        if (!own) throw error;
        return undefined;
      });
      return (own ? laterStatus(own, other) : other) ?? { status: 'none' };
    },
  };
}

const notOffered = (cause: unknown) =>
  new Failure(
    'The local backend cannot run this model. Choose one of the models that Morlavex hosts.',
    { code: 'MODEL_NOT_AVAILABLE', statusCode: 501, managed: false, cause },
  );
