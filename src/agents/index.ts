import type { AgentCanvasContext, AgentReferenceAsset } from '../../shared/agent/canvas-context.ts';
import { isFinishedJobStatus, type QueueLedgerSnapshot } from '../../shared/agent/queue-ledger.ts';
import { Failure } from '../../shared/failure.ts';
import type { LibraryAsset } from '../../shared/library-documents.ts';
import { MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { fetchLocalBackend } from '../backend/local-backend.ts';
import { refuseOrder } from '../document/changes/node-order.ts';
import { describeReference, referenceKindForCategory } from '../document/files/reference-node.ts';
import type { Sight } from '../document/places/place-nodes.ts';
import { canvas } from '../document/store.ts';
import { getActiveModelIds } from '../models/active-models.ts';
import { useProviderStatuses, validProviderIds } from '../providers/provider-status.ts';
import { CHANGED_ELSEWHERE, generationQueue } from '../queue/index.ts';
import { getProgress, isExecuting } from '../queue/queue-job.ts';
import { session } from '../session/index.ts';
import { isTextEntryTarget } from '../ui/key-target.ts';
import { project } from '../workflow/index.ts';
import { loadReferenceAssets, useReferenceAssets } from '../workflow/reference-assets.ts';
import { buildCanvasCapabilities } from './canvas-capabilities.ts';
import { buildAgentCanvasContext, findExecutionErrors } from './canvas-snapshot.ts';
import { createAgentCanvasTools } from './canvas-tools.ts';
import { describeOutcome } from './job-outcome.ts';
import { syncQueueLedger } from './queue-ledger-sync.ts';

/** The references that agents can use. Sounds can't be references for pictures. */
const getReferenceAssets = () =>
  useReferenceAssets
    .getState()
    .assets.filter(({ category }) => referenceKindForCategory(category) !== undefined);

function getCapabilities() {
  const isManagedReady = session.store.getState().session?.managedProvider?.status === 'ready';
  return buildCanvasCapabilities({
    enabledModels: getActiveModelIds(),
    validatedProviderIds: [
      ...(isManagedReady ? [MORLAVEX_PROVIDER_ID] : []),
      ...validProviderIds(useProviderStatuses.getState()),
    ],
  });
}

function findWrittenNodeId() {
  const { activeElement } = document;
  if (!isTextEntryTarget(activeElement)) return undefined;
  return activeElement?.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId;
}

/** The person may still look for the next word after so long. */
const LOOKS_FOR_WORDS_MS = 10_000;
let lastTyped: { target: EventTarget | null; at: number } | undefined;
document.addEventListener(
  'input',
  ({ target }) => {
    lastTyped = { target, at: performance.now() };
  },
  { capture: true },
);

/** A field keeps the focus while the person does something else, so only typing counts. */
export const isPersonWriting = () =>
  lastTyped !== undefined && performance.now() - lastTyped.at < LOOKS_FOR_WORDS_MS;

function findUnfinishedNodeId() {
  const isUnfinished = isPersonWriting() && lastTyped?.target === document.activeElement;
  return isUnfinished ? findWrittenNodeId() : undefined;
}

/** As the person reads it on the node's card. */
function findRefusal(node: WorkflowNode) {
  if (project.isChangedElsewhere()) return CHANGED_ELSEWHERE;
  const refusal = refuseOrder(node, canvas.getNodeIndex(), getActiveModelIds());
  return refusal && [refusal.message, refusal.action].filter(Boolean).join(' ');
}

let getSight = (): Sight | undefined => undefined;

/** Tells agents how to find out where the person looks. Only the canvas knows that. */
export const tellAgentsWhatIsSeen = (read: typeof getSight) => {
  getSight = read;
};

/** Creates the tools for one agent. Each agent has its own names for nodes. */
export function createTools({ hasTurns = false } = {}) {
  const tools = createAgentCanvasTools({
    hasTurns,
    canvas,
    queue: generationQueue,
    getCapabilities,
    getReferenceAssets,
    getSight: () => getSight(),
    findRefusal,
    findWrittenNodeId,
    findUnfinishedNodeId,
  });
  return {
    ...tools,
    async executeToolCall(...[call, origin]: Parameters<typeof tools.executeToolCall>) {
      // Another computer may have made these nodes already, and this window may not have been in front since.
      if (call.toolName === 'queueNodes') await project.lookForOtherVersion();
      return tools.executeToolCall(call, origin);
    },
  };
}

export const assistantTools = createTools({ hasTurns: true });

syncQueueLedger(generationQueue.store, sendQueueLedger, (job) =>
  describeOutcome(job, canvas.getNode(job.nodeId)),
);

async function sendQueueLedger(workflowId: string, snapshot: QueueLedgerSnapshot) {
  // Whoever waits for the result reads it from the saved project.
  const isNews = snapshot.jobs.some(({ status }) => isFinishedJobStatus(status));
  if (isNews && canvas.hasUnsavedChanges()) await project.save();
  const path = `/api/new-agent/workflows/${encodeURIComponent(workflowId)}/queue-ledger`;
  const { ok, status } = await fetchLocalBackend(path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(snapshot),
  });
  if (!ok) throw new Failure(`Queue ledger sync failed (${status})`);
}

/**
 * The description of the open canvas with the current library, for the assistant and for outside agents.
 */
export async function buildAgentCanvasContextPayload(): Promise<AgentCanvasContext> {
  const open = canvas.getState();
  const queue = generationQueue.store.getState();
  const recentlyCreatedNodeIds = assistantTools.getRecentlyCreatedNodeIds();
  await loadReferenceAssets();

  const { x, y, zoom } = open.viewport;
  const { innerWidth: width, innerHeight: height } = window;
  return buildAgentCanvasContext({
    workflowId: open.workflowId ?? '',
    workflowTitle: open.title,
    nodes: open.nodes,
    groups: open.groups,
    selectedNodeIds: open.selectedNodeIds,
    recentlyCreatedNodeIds,
    viewport: {
      x,
      y,
      zoom,
      width,
      height,
      centerCanvasX: (width / 2 - x) / zoom,
      centerCanvasY: (height / 2 - y) / zoom,
    },
    capabilities: getCapabilities(),
    availableReferenceAssets: getReferenceAssets().map(toAgentReferenceAsset),
    queueContext: {
      isExecuting: isExecuting(queue),
      progress: getProgress(queue),
      lastExecutionErrors: findExecutionErrors(open.nodes),
    },
  });
}

function toAgentReferenceAsset(asset: LibraryAsset): AgentReferenceAsset {
  const { id, name, category, referenceId, styleId, referenceKind } = describeReference(asset);
  return { id, name, category, referenceKind: referenceKind ?? 'product', referenceId, styleId };
}
