import type { AgentToolCall, MessageDoubt } from '../../../shared/agent/run.ts';
import { hashText } from '../../../shared/hash-text.ts';
import { isImportedNode, isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import type { Canvas } from '../../document/store.ts';
import type { CanvasOperation } from '../../document/transactions/transaction-schema.ts';
import type { QueueRequest } from '../../queue/plan-request.ts';
import type { Queue } from '../../queue/queue.ts';
import type { AgentMemory } from './agent-memory.ts';
import type { KnownNodes } from './known-nodes.ts';
import type { Outcome } from './outcome.ts';
import type { Asking } from './read-operation.ts';
import {
  explainFailedAnswer,
  explainFailedChange,
  hasChanged,
  isFinishedBefore,
  isOrderedAgain,
  UNUSED_PICTURE,
  wasToldBefore,
} from './run-record.ts';

export type QueueNodes = Extract<CanvasOperation, { type: 'queueNodes' }>;

export interface OrderDependencies {
  canvas: Canvas;
  queue: Pick<Queue, 'triggerQueue' | 'findNodesToStart'>;
  /** Why the node can't be ordered as it is; nothing when it can. */
  findRefusal(node: WorkflowNode): string | undefined;
  /** The node in which the person has typed a moment ago, so that its words may be incomplete. */
  findUnfinishedNodeId(): string | undefined;
}

/** The call that places an order. */
export interface OrderOrigin extends Asking {
  callId: string;
  step: number | undefined;
  /** Calls of one answer have the same. */
  answerId: string;
  doubt?: MessageDoubt;
  attachedPictures?: readonly string[];
}

export type ToolCall = Omit<AgentToolCall, 'frontendExecuted'>;

/** Adds the ids by which a call and its answer are known. Calls are numbered anew in each run. */
export function originOf(call: ToolCall, asking: Asking): OrderOrigin {
  const { toolCallId, step, doubt, attachedPictures } = call;
  const callId = `${asking.runId}-${hashText(toolCallId).toString(36)}`;
  const answerId = step === undefined ? callId : `${asking.runId} ${step}`;
  return { ...asking, callId, step, answerId, doubt, attachedPictures };
}

/** Reasons by node id. */
type Reasons = ReadonlyMap<string, string>;

export type OrderPlan =
  | { refusal: string; skipped?: Outcome['skipped']; leftOut: Reasons }
  | {
      refusal?: undefined;
      request: QueueRequest;
      /** The ids of the targets that it generates, and all that the queue would start for them. */
      wanted: readonly string[];
      startedNodeIds: readonly string[];
      leftOut: Reasons;
      /** Whether all of this was ordered before, so that the person has to allow it. */
      isRepeated: boolean;
    };

/** The number of reasons that one answer gives. */
const MOST_REASONS = 5;

const IMPORTED =
  'This was imported, not generated, and stays as it is. Connect it to a new node that is made from it, or give it a prompt first to replace it.';

const MADE_MEANWHILE =
  'This was generated since you read it, so it was not ordered again. Look at the result, and queue it once more if another one is wanted.';

export const ORDERED_BEFORE =
  'This was ordered before, and nothing has changed since, so it was not ordered again. If another take is wanted, queue it by itself: the person is asked first.';

export const FINISHED =
  'This is finished, and nothing has changed since, so it was left out. If the person wants another take of it, queue it by itself.';

export const PICTURE_IS_UNUSED =
  'A picture is attached to the message, and connected to nothing. If this is made from it or shows it, connect it first. Otherwise queue this once more.';

export const PHOTO_IS_UNUSED =
  'What this node holds was imported, and would not be changed but replaced by something made from the words alone. To change it, connect it to a new node with these words, and queue that. To replace it, queue this once more.';

const NEEDLESS = [IMPORTED, MADE_MEANWHILE, ORDERED_BEFORE, FINISHED];

/** Returns a function that works out what an order would generate now, or why it is refused. */
export function createOrderPlanner(
  { canvas, queue, findRefusal }: OrderDependencies,
  memory: AgentMemory,
  known: KnownNodes,
) {
  /** A photo's prompt may be no more than the name of its file. */
  const staysAsImported = (node: WorkflowNode) =>
    isImportedNode(node) && !memory.rewordedNodeIds().includes(node.id);

  /** Why a node can't be part of an order. */
  function findObjection(node: WorkflowNode, origin: OrderOrigin) {
    const { runId, answerId } = origin;
    if (staysAsImported(node)) return IMPORTED;
    const failure = explainFailedChange(memory.recordOf(runId), node);
    if (failure) return failure;
    if (known.hasNewerResult(node.id, answerId)) return MADE_MEANWHILE;
    return remindOfPicture(node, origin);
  }

  /** What the agent seems to have forgotten about a photo that is attached, or in the node itself. It is told once. */
  function remindOfPicture(node: WorkflowNode, origin: OrderOrigin) {
    const { runId, answerId, attachedPictures = [] } = origin;
    const record = memory.recordOf(runId);
    const { createdIds, originals } = record;
    const wasTold = wasToldBefore(record, UNUSED_PICTURE, answerId);
    if (node.parentIds.length > 0 || wasTold) return undefined;
    if (isImportedNode(node)) return originals.has(node.id) ? PHOTO_IS_UNUSED : undefined;
    if (!createdIds.has(node.id)) return undefined;
    const inputIds = [...createdIds].flatMap((made) => canvas.getNode(made)?.parentIds ?? []);
    const isForgotten = attachedPictures.some((id) => {
      const picture = canvas.getNode(id);
      // Of a generated picture, the words may be used instead.
      return (!picture || isImportedNode(picture)) && !inputIds.includes(id);
    });
    return isForgotten ? PICTURE_IS_UNUSED : undefined;
  }

  /** Splits the targets into those that are generated and those that are left out. */
  function choose(targets: readonly WorkflowNode[], origin: OrderOrigin, nodes: NodeIndex) {
    const record = memory.recordOf(origin.runId);
    // The calls of an outside agent belong to no answer of Morly's model, and mean all that they name.
    const isAllowed = origin.step === undefined || origin.asked !== undefined || isPlaced(origin);
    const wasTold = ({ id }: WorkflowNode) => wasToldBefore(record, id, origin.answerId);
    const finished = targets.filter((node) => !isAllowed && isFinishedBefore(record, node, nodes));
    // Beside what is new, some models order all that they see, and after their work another card.
    const isAmongOthers = finished.length < targets.length;
    const isLeftOut = (node: WorkflowNode) =>
      finished.includes(node) && (isAmongOthers || (hasChanged(record) && !wasTold(node)));
    const leftOut = new Map<string, string>();
    for (const node of targets) {
      const objection = findObjection(node, origin) ?? (isLeftOut(node) ? FINISHED : undefined);
      if (objection) leftOut.set(node.id, objection);
    }
    const left = targets.filter(({ id }) => !leftOut.has(id));
    /** Some models order what is finished before they have changed it, although the message wants that. */
    const isOrderedTooSoon = (node: WorkflowNode) =>
      origin.doubt === 'no-new-take' && !hasChanged(record) && finished.includes(node);
    const again = left.filter(
      (node) => (!isAllowed && isOrderedAgain(record, node, nodes)) || isOrderedTooSoon(node),
    );
    // The agent is told first. Only if it then orders them by themselves does it mean another take.
    const isRepeated = again.length > 0 && again.length === left.length && again.every(wasTold);
    if (!isRepeated) for (const { id } of again) leftOut.set(id, ORDERED_BEFORE);
    const wanted = left.map(({ id }) => id).filter((id) => !leftOut.has(id));
    return { wanted, leftOut, isRepeated };
  }

  function describeRefusal(nodeId: string) {
    const node = canvas.getNode(nodeId);
    const refusal = node && !isNodeAtWork(node) && findRefusal(node);
    return refusal ? [[nodeId, refusal] as const] : [];
  }

  /** Whether the call has placed its order already. After a crash, it may come again. */
  const isPlaced = ({ callId }: OrderOrigin) =>
    queue.findNodesToStart({ runId: queueRunOf(callId) }).length > 0;

  const describeOrder = ({ mode }: QueueNodes, targetNodeIds: readonly string[]): QueueRequest => ({
    targetNodeIds,
    remakeNodeIds: memory.rewordedNodeIds(),
    mode,
    origin: 'agent',
  });

  function planOrder(
    operation: QueueNodes,
    targetNodeIds: readonly string[],
    origin: OrderOrigin,
  ): OrderPlan {
    const failure = explainFailedAnswer(memory.recordOf(origin.runId), origin.step);
    if (failure) return { refusal: failure, skipped: 'premature', leftOut: new Map() };
    const nodes = canvas.getNodeIndex();
    const targets = [...new Set(targetNodeIds)].flatMap((id) => nodes.get(id) ?? []);
    const { wanted, leftOut, isRepeated } = choose(targets, origin, nodes);
    if (wanted.length === 0) {
      const isDone = [...leftOut.values()].every((reason) => NEEDLESS.includes(reason));
      const skipped = isDone ? 'needless' : 'premature';
      return { refusal: listReasons(leftOut), skipped, leftOut };
    }
    const request: QueueRequest = {
      ...describeOrder(operation, wanted),
      // Whoever has allowed a generation expects it to start.
      autoStart: origin.asked ? true : operation.autoStart,
      failurePolicy: operation.failurePolicy,
      runId: queueRunOf(origin.callId),
    };
    const startedNodeIds = queue.findNodesToStart(request);
    const refusals = startedNodeIds.flatMap(describeRefusal);
    return refusals.length > 0
      ? { refusal: `Nothing was queued. ${listReasons(refusals)}`, leftOut }
      : { request, wanted, startedNodeIds, leftOut, isRepeated };
  }

  return { planOrder, describeOrder, isPlaced };
}

export const listReasons = (reasons: Iterable<readonly [nodeId: string, reason: string]>) =>
  [...reasons]
    .slice(0, MOST_REASONS)
    .map(([nodeId, reason]) => `Node ${nodeId}: ${reason}`)
    .join(' ');

export const queueRunOf = (callId: string) => `queue-run-${callId}`;
