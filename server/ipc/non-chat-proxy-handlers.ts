import { Failure } from '../../shared/failure.ts';
import type { BackendAddress, Handlers } from '../../shared/ipc-contracts.ts';
import type { FrozenFrame, StoredDocument, TrimmedVideo } from '../../shared/library-documents.ts';
import { type BackendCalls, createBackendCalls } from './backend-calls.ts';
import { createGenerationHandlers } from './generation-handlers.ts';
import { createKeyHandlers } from './key-handlers.ts';
import type { ManagedGenerations } from './managed-generations.ts';

interface Dependencies {
  /** Starts the backend, or waits for a start under way. */
  getBackendAddress: () => Promise<BackendAddress>;
  managedGenerations: ManagedGenerations;
}

/** The requests that the backend answers. */
export function createNonChatProxyIpcHandlers({
  getBackendAddress,
  managedGenerations,
}: Dependencies): Handlers {
  const backend = createBackendCalls(getBackendAddress);
  const runTool = async <Result>(path: string, body: object) =>
    (await backend.callBackend(path, { method: 'POST', body, longRunning: true })) as Result;

  return {
    'backend-address': () => getBackendAddress(),
    'get-public-workflow': ({ workflowId }) => publicWorkflow(backend.callBackend, workflowId),
    ...createGenerationHandlers(backend, managedGenerations),
    'trim-video': (cut) => runTool<TrimmedVideo>('/api/trim-video', cut),
    'freeze-frame': (frame) => runTool<FrozenFrame>('/api/freeze-frame', frame),
    ...createKeyHandlers(backend),
  };
}

/** A backend without public workflows may answer its start page, which is no workflow. */
async function publicWorkflow(callBackend: BackendCalls['callBackend'], workflowId: string) {
  const path = `/api/public-workflows/${encodeURIComponent(workflowId)}`;
  const answer = await callBackend(path).catch((error) => {
    if (error.statusCode !== 404) throw error;
  });
  const workflow = answer as StoredDocument | string | null | undefined;
  if (typeof workflow === 'object' && Array.isArray(workflow?.nodes)) return workflow;
  throw new Failure('Workflow not found', { code: 'NOT_FOUND', statusCode: 404 });
}
