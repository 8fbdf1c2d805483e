import type { GenerationAnswer, GenerationStatus } from '../../shared/generation-answers.ts';
import type { Handlers, ValidPayload } from '../../shared/ipc-contracts.ts';
import { isMorlavexManagedMediaModel } from '../../shared/morlavex-managed-models.ts';
import type { BackendCalls } from './backend-calls.ts';
import { laterStatus } from './managed-generation-status.ts';
import type { ManagedGenerations } from './managed-generations.ts';

/** Managed models run in the shell, all others in the backend. */
export function createGenerationHandlers(
  { callLongRunningGeneration, generationStatus }: BackendCalls,
  managed: ManagedGenerations,
): Handlers {
  const generateInBackend = async (path: string, payload: Record<string, unknown>) =>
    (await callLongRunningGeneration(path, payload)) as GenerationAnswer;

  const backendStatus = async (node: ValidPayload<'generation-status'>) =>
    (await generationStatus(node)) as GenerationStatus;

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
      if (!own) return backendStatus(node);
      // What the shell knows must not wait for a backend that has just died.
      return backendStatus(node).then(
        (other) => laterStatus(own, other),
        () => own,
      );
    },
  };
}
