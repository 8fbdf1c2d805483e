/*
 * Maps request names to functions that pass the payload to a route of the backend. Tools share a
 * helper that posts the payload as a long-running call. Updates of library assets and public
 * workflows call the backend directly, because they need another method or their own check of the
 * answer. The handlers for generations and keys are built elsewhere from the same backend calls
 * and are spread into the result.
 */
import type { SavedAsset } from '../../shared/contracts/library.ts';
import type { BackendAddress } from '../../shared/contracts/shell.ts';
import { Failure } from '../../shared/failure.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import type { FrozenFrame, StoredDocument, TrimmedMedia } from '../../shared/library-documents.ts';
import { type BackendCalls, createBackendCalls } from './backend-calls.ts';
import { createGenerationHandlers } from './generation-handlers.ts';
import { createKeyHandlers } from './key-handlers.ts';
import type { ManagedGenerations } from './managed-generations.ts';

interface Dependencies {
  /** Starts the backend if necessary, and returns its address once it is running. */
  getBackendAddress: () => Promise<BackendAddress>;
  /**
   * Goes to the generation handlers only.
   */
  managedGenerations: ManagedGenerations;
}

/** The handlers for requests that the backend or a managed service answers. */
export function createNonChatProxyIpcHandlers({
  getBackendAddress,
  managedGenerations,
}: Dependencies) {
  // Receives the function and not an address, so the handlers can be created without waiting for
  // the backend.
  const backend = createBackendCalls(getBackendAddress);
  // `Result` is only a cast. The shape of the answer isn't checked when the program runs.
  const runTool = async <Result>(path: string, body: object) =>
    (await backend.callBackend(path, { method: 'POST', body, longRunning: true })) as Result;

  // If a name occurs twice in this object, the later entry replaces the earlier one silently, so
  // the spread groups must not reuse a name.
  return {
    'backend-address': () => getBackendAddress(),
    'get-public-workflow': ({ workflowId }) => publicWorkflow(backend.callBackend, workflowId),
    ...createGenerationHandlers(backend, managedGenerations),
    'trim-video': (cut) => runTool<TrimmedMedia>('/api/trim-video', cut),
    'trim-audio': (cut) => runTool<TrimmedMedia>('/api/trim-audio', cut),
    'freeze-frame': (frame) => runTool<FrozenFrame>('/api/freeze-frame', frame),
    'save-library-asset': (asset) => runTool<SavedAsset>('/api/library', asset),
    'update-library-asset': async ({ assetId, ...changes }) =>
      (await backend.callBackend(`/api/library/${encodeURIComponent(assetId)}`, {
        method: 'PATCH',
        body: changes,
      })) as SavedAsset,
    'analyze-image': (picture) => runTool('/api/agent/analyze-image', picture),
    'improve-prompt': (prompt) => runTool('/api/agent/improve-prompt', prompt),
    'describe-image': (picture) => runTool('/api/gemini/describe-image', picture),
    'optimize-prompt': (prompt) => runTool('/api/gemini/optimize-prompt', prompt),
    ...createKeyHandlers(backend),
  } satisfies Partial<Handlers>;
}

/**
 * Loads a public workflow. A backend without public workflows can answer with its start page instead.
 */
async function publicWorkflow(callBackend: BackendCalls['callBackend'], workflowId: string) {
  // Without the encoding, an id such as "a/b" would address a different route.
  const path = `/api/public-workflows/${encodeURIComponent(workflowId)}`;
  // A 404 becomes undefined and ends in the same failure as an unusable answer below. Other errors
  // are passed on unchanged.
  const answer = await callBackend(path).catch((error) => {
    if (error.statusCode !== 404) throw error;
  });
  const workflow = answer as StoredDocument | string | null | undefined;
  // `typeof null` is 'object' too, hence the `?.`. An empty list of nodes is still a valid
  // workflow.
  if (typeof workflow === 'object' && Array.isArray(workflow?.nodes)) return workflow;
  throw new Failure('Workflow not found', { code: 'NOT_FOUND', statusCode: 404 });
}
