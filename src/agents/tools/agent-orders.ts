import { isImportedNode, isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import type { Canvas } from '../../document/store.ts';
import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';
import { hasRequiredPrompt } from '../../generation/required-prompt.ts';
import type { QueueRequest } from '../../queue/plan-request.ts';
import type { Queue } from '../../queue/queue.ts';
import type { QueueJob } from '../../queue/queue-job.ts';
import type { AgentMemory } from './agent-memory.ts';
import type { KnownNodes } from './known-nodes.ts';
import { type Outcome, refuse } from './outcome.ts';

type QueueNodes = Extract<CanvasOperation, { type: 'queueNodes' }>;

export interface OrderDependencies {
  canvas: Canvas;
  queue: Pick<Queue, 'triggerQueue' | 'findNodesToStart'>;
  /** Why the node can't be ordered as it is; nothing when it can. */
  findRefusal(node: WorkflowNode): string | undefined;
  /** The node in which the person has typed a moment ago, so that its words may be incomplete. */
  findUnfinishedNodeId(): string | undefined;
}

/** The number of reasons that one answer gives. */
const MOST_REFUSALS = 5;

const IMPORTED =
  'This was imported, not generated, and stays as it is. Connect it to a new node that is made from it, or give it a prompt first to replace it.';

const MADE_MEANWHILE =
  'This was generated since you read it, so it was not ordered again. Look at the result, and queue it once more if another one is wanted.';

const WORDS_ARE_TYPED =
  'The person is typing the words for this right now, so it was not queued. Queue it again once they have finished.';

/** Orders the generations that one agent asks for. */
export function createAgentOrders(
  { canvas, queue, findRefusal, findUnfinishedNodeId }: OrderDependencies,
  memory: AgentMemory,
  known: KnownNodes,
) {
  const describeOrder = ({ mode }: QueueNodes, targetNodeIds: readonly string[]): QueueRequest => ({
    targetNodeIds,
    remakeNodeIds: memory.rewordedNodeIds(),
    mode,
    origin: 'agent',
  });

  /** A photo's prompt may be no more than the name of its file. */
  function staysAsImported(nodeId: string) {
    const node = canvas.getNode(nodeId);
    return node && isImportedNode(node) && !memory.rewordedNodeIds().includes(nodeId);
  }

  /** Whether one of the nodes to generate would get words that the person is still typing. */
  function needsUnfinishedWords(operation: QueueNodes, nodeId: string) {
    const unfinished = findUnfinishedNodeId();
    if (unfinished === undefined) return false;
    return queue
      .findNodesToStart(describeOrder(operation, [nodeId]))
      .some((id) => id === unfinished || canvas.getNode(id)?.parentIds.includes(unfinished));
  }

  function describeRefusal(nodeId: string) {
    const node = canvas.getNode(nodeId);
    const refusal = node && !isNodeAtWork(node) && findRefusal(node);
    return refusal ? `Node ${nodeId}: ${refusal}` : [];
  }

  return {
    order(operation: QueueNodes, targetNodeIds: readonly string[], callId: string): Outcome {
      const imported = targetNodeIds.filter(staysAsImported);
      if (imported.length > 0 && imported.length === targetNodeIds.length) {
        return { ...refuse(IMPORTED), queuedNodeIds: [], skippedNodeIds: imported };
      }
      const made = targetNodeIds.filter((id) => known.hasNewerResult(id, callId));
      if (made.length > 0 && made.length === targetNodeIds.length) {
        return { ...refuse(MADE_MEANWHILE), queuedNodeIds: [], skippedNodeIds: made };
      }
      const typed = targetNodeIds.filter((id) => needsUnfinishedWords(operation, id));
      const left = new Set([...made, ...typed]);
      const wanted = targetNodeIds.filter((id) => !left.has(id));
      if (typed.length > 0 && wanted.length === 0) {
        return { ...refuse(WORDS_ARE_TYPED), queuedNodeIds: [], skippedNodeIds: [...left] };
      }
      const request: QueueRequest = {
        ...describeOrder(operation, wanted),
        autoStart: operation.autoStart,
        failurePolicy: operation.failurePolicy,
        runId: queueRunOf(callId),
      };
      const refusals = queue.findNodesToStart(request).flatMap(describeRefusal);
      if (refusals.length > 0) {
        const error = `Nothing was queued. ${refusals.slice(0, MOST_REFUSALS).join(' ')}`;
        return { ...refuse(error), queuedNodeIds: [], skippedNodeIds: [...targetNodeIds] };
      }
      const answer = queue.triggerQueue(request);
      known.note(answer.enqueuedNodeIds, { isQueued: true });
      return {
        ok: answer.ok,
        ...(answer.error && { error: answer.error }),
        queuedNodeIds: [...answer.enqueuedNodeIds],
        skippedNodeIds: [...answer.skippedNodeIds, ...imported, ...left],
        ...(answer.runId && { queueRunId: answer.runId }),
      };
    },

    /** The nodes that an order would generate, including inputs that the agent hasn't named. */
    findNodesToGenerate(operation: QueueNodes, targetNodeIds: readonly string[]) {
      const index = indexNodes(canvas.getState().nodes);
      return (
        queue
          .findNodesToStart(describeOrder(operation, targetNodeIds))
          .flatMap((id) => index.get(id) ?? [])
          // The others fail before they cost anything.
          .filter((node) => hasRequiredPrompt(node, index))
      );
    },
  };
}

const queueRunOf = (callId: string) => `queue-run-${callId}`;

/** Whether a run of an agent has asked for this generation. */
export const isQueuedBy = (agentRunId: string, { runId, releasedBy = '' }: QueueJob) =>
  [runId, releasedBy].some((id) => id.startsWith(queueRunOf(`${agentRunId}-`)));
