import { Failure } from '../../shared/failure.ts';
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
  async function generateInBackend(path: string, payload: Record<string, unknown>) {
    const answer = await callLongRunningGeneration(path, payload).catch((error) => {
      throw error.statusCode === 404 ? notOffered(error) : error;
    });
    return answer as GenerationAnswer;
  }

  async function backendStatus(node: ValidPayload<'generation-status'>): Promise<GenerationStatus> {
    const answer = await generationStatus(node).catch((error) => {
      if (error.statusCode !== 404) throw error;
    });
    // Without generations, the backend may answer its start page.
    return answer && typeof answer === 'object' ? (answer as GenerationStatus) : { status: 'none' };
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
      if (!own) return backendStatus(node);
      // What the shell knows must not wait for a backend that has just died.
      return backendStatus(node).then(
        (other) => laterStatus(own, other),
        () => own,
      );
    },
  };
}

const notOffered = (cause: unknown) =>
  new Failure(
    'The local backend cannot run this model. Choose one of the models that Morlavex hosts.',
    { code: 'MODEL_NOT_AVAILABLE', statusCode: 501, managed: false, cause },
  );
