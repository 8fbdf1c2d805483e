/*
 * Checks a raw transaction against its schema, then applies its operations in order to one shared
 * draft, which collects their changes and answers their lookups. Connections and media operations
 * find their nodes first, then check the rules, and record a change only when nothing objects. An
 * objection travels as a thrown TransactionRefusal from any depth up to the loop, which turns it
 * into a result with the index of the operation. After the last operation, the draft's changes and
 * document are handed back together with the ids and warnings.
 */
import type { NodeRef } from '../../../shared/agent/node-schema.ts';
import type { AppliedOperation } from '../../../shared/agent/run.ts';
import { isVideoNode, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { disconnectNodes } from '../changes/connecting.ts';
import {
  getVideoFrameSelectionDefaults,
  hasVideoFrameSourceConflict,
  isConnectionAllowed,
} from '../inputs/connections.ts';
import { selectVideoFrame } from '../results/video-moment.ts';
import { validateConnectionInputs } from './connection-inputs.ts';
import { applyCreateNode } from './create-nodes.ts';
import { createDraft, type TransactionDraft, type TransactionInput } from './transaction-draft.ts';
import {
  type CanvasTransactionResult,
  refuseIf,
  TransactionRefusal,
} from './transaction-result.ts';
import {
  type CanvasOperation,
  CanvasTransaction,
  type CreateNodeEntry,
  describeProblem,
  type MediaOperation,
} from './transaction-schema.ts';
import { applyUpdate, refuseCycle } from './update-nodes.ts';

/**
 * Works out the changes for an agent's transaction, or the reason why it is refused. The canvas itself
 * isn't changed here.
 */
export function applyCanvasTransaction(input: TransactionInput): CanvasTransactionResult {
  // A failure here has no operationIndex, because no operation has been started yet.
  const { success, data, error } = CanvasTransaction.safeParse(input.transaction);
  if (!success) {
    const message = describeProblem(error, 'Transaction schema is invalid');
    return { ok: false, errorCode: 'schemaInvalid', message };
  }
  const draft = createDraft(input);
  const appliedOperations: AppliedOperation[] = [];
  // The first refusal ends the run and nothing of the draft is handed back. If the second of three
  // operations is refused, the result has operationIndex 1 and doesn't contain the changes of the
  // first one either.
  for (const [operationIndex, operation] of data.operations.entries()) {
    try {
      const done = applyOperation(operation, draft);
      appliedOperations.push({ type: operation.type, operationIndex, ...done });
    } catch (refusal) {
      // Only refusals are answers for the agent. Any other error goes on to the caller, so that it
      // doesn't look like a rule the agent broke.
      if (!(refusal instanceof TransactionRefusal)) throw refusal;
      const { errorCode, message, suggestions } = refusal;
      return {
        ok: false,
        errorCode,
        message,
        operationIndex,
        ...(suggestions !== undefined && { suggestions }),
      };
    }
  }
  return {
    ok: true,
    changes: draft.changes,
    document: draft.document(),
    createdNodeIds: Object.fromEntries(draft.createdNodeIds),
    appliedOperations,
    warnings: data.operations.flatMap(warnOfQueue),
  };
}

/**
 * The part of the report that an operation works out itself. The loop adds the type and the index,
 * and operations without ids or connections to report answer an empty object.
 */
type Done = Pick<AppliedOperation, 'nodeIds' | 'connections'>;

function applyOperation(operation: CanvasOperation, draft: TransactionDraft): Done {
  switch (operation.type) {
    case 'createNodes': {
      // After a crash, the same call may arrive again, and the person may have deleted some of its
      // nodes.
      const isDone = operation.nodes.some(({ clientRef }) => draft.isThere(clientRef));
      const create = (entry: CreateNodeEntry) =>
        isDone ? draft.name(entry.clientRef) : applyCreateNode(entry, draft);
      return { nodeIds: operation.nodes.map(create) };
    }
    case 'updateNodes': {
      // Updates for which applyUpdate answers nothing are dropped from the list. If none is left,
      // nodeIds is omitted instead of being empty.
      const copies = operation.updates.flatMap(
        (one, place) => applyUpdate(one, place, draft) ?? [],
      );
      return copies.length > 0 ? { nodeIds: copies } : {};
    }
    case 'connectNodes':
      return { connections: operation.connections.map((one) => connect(one, draft)) };
    case 'disconnectNodes':
      for (const connection of operation.connections) disconnect(connection, draft);
      return {};
    case 'deleteNodes': {
      // All targets are looked up before the one removal is recorded, so a missing target refuses
      // the operation before any node is removed, and no lookup depends on an earlier removal in
      // the same list.
      const ids = operation.targets.map(
        (target) => findOrRefuse(target, draft, 'deleteNodes target was not found').id,
      );
      draft.change({ kind: 'remove', ids });
      return { nodeIds: ids };
    }
    case 'mediaOperations':
      for (const one of operation.operations) applyMediaOperation(one, draft);
      return {};
    case 'queueNodes':
      // Queueing changes nothing in the draft. The targets are only checked, and their ids are
      // reported.
      return { nodeIds: operation.targets.map((target) => checkQueueTarget(target, draft)) };
  }
}

/**
 * Throws instead of answering undefined, so that callers can go on with a node. The suggestions
 * end up in the refused result; here they are usually the reference or connection that was asked
 * for.
 */
function findOrRefuse(
  ref: NodeRef,
  draft: TransactionDraft,
  message: string,
  suggestions?: unknown,
): WorkflowNode {
  const node = draft.find(ref);
  if (!node) throw new TransactionRefusal('nodeNotFound', message, suggestions);
  return node;
}

interface Ends {
  source: NodeRef;
  target: NodeRef;
}

/**
 * The order of the checks decides which error code the agent gets: first whether the two types
 * fit, then whether the model can take the input, then whether a cycle would arise.
 */
function connect(connection: Ends, draft: TransactionDraft) {
  const message = 'connectNodes source or target was not found';
  const source = findOrRefuse(connection.source, draft, message, connection);
  const target = findOrRefuse(connection.target, draft, message, connection);
  const nodes = draft.nodes();
  refuseIf(
    isConnectionAllowed(source, target, nodes)
      ? undefined
      : `Cannot connect "${source.type}" to "${target.type}"`,
    'connectionInvalid',
  );
  refuseIf(
    validateConnectionInputs(source, target, nodes, draft.capabilities),
    'modelCapabilityRejected',
  );
  refuseIf(refuseCycle(source.id, target.id, draft), 'connectionCycle');
  // A source that is already a parent isn't added twice. The connection is still reported, so
  // repeating it succeeds without a change.
  if (!target.parentIds.includes(source.id)) {
    const frame = getVideoFrameSelectionDefaults(source, target, nodes);
    const parentIds = [...target.parentIds, source.id];
    // The marker 'refused' has to be turned into false first: spreading false adds nothing, while
    // spreading the string would add its letters under the keys 0 to 6. The parentIds come last,
    // so that no frame default can replace them.
    const patch = { ...(frame !== 'refused' && frame), parentIds };
    draft.change({ kind: 'patch', id: target.id, patch });
  }
  return { sourceId: source.id, targetId: target.id };
}

/**
 * Both nodes have to exist, but whether they are connected isn't checked here. The answer of
 * disconnectNodes may hold several changes, hence the spread.
 */
function disconnect(connection: Ends, draft: TransactionDraft) {
  const message = 'disconnectNodes source or target was not found';
  const { id: parentId } = findOrRefuse(connection.source, draft, message, connection);
  const { id: childId } = findOrRefuse(connection.target, draft, message, connection);
  draft.change(...disconnectNodes({ parentId, childId }, draft.document().nodes));
}

function applyMediaOperation(operation: MediaOperation, draft: TransactionDraft) {
  if (operation.kind === 'setVideoTrimRange') {
    const target = findOrRefuse(operation.target, draft, 'setVideoTrimRange target was not found');
    const { startSeconds: trimStart, endSeconds: trimEnd } = operation;
    // The node type is checked before the range, so a wrong node is named first. Equal ends are
    // refused too: 5 to 5 is an objection, 5 to 6 isn't.
    const objection =
      target.type !== 'Video Trim'
        ? 'Trim ranges can only be set on Video Trim nodes'
        : trimStart >= trimEnd
          ? 'Trim start must be less than trim end'
          : undefined;
    refuseIf(objection, 'mediaOperationInvalid');
    draft.change({ kind: 'patch', id: target.id, patch: { trimStart, trimEnd } });
    return;
  }
  const message = 'setSelectedVideoFrame target or source video was not found';
  const target = findOrRefuse(operation.target, draft, message);
  const source = findOrRefuse(operation.sourceVideo, draft, message);
  const objection =
    target.type !== 'Image'
      ? 'Selected video frames can only be set on Image nodes'
      : isVideoNode(source)
        ? undefined
        : 'Selected video frame source must be a Video or Video Trim node';
  refuseIf(objection, 'mediaOperationInvalid');
  // Asked only once the source is known to be a clip and the target an image, since the message
  // speaks of both.
  refuseIf(
    hasVideoFrameSourceConflict(source, target, draft.nodes())
      ? 'Image node with selected video frame can only have one video source'
      : undefined,
    'selectedVideoFrameInputConflict',
  );
  // Checked as for a connection, with the clip as source and the image as target.
  refuseIf(refuseCycle(source.id, target.id, draft), 'connectionCycle');
  const patch = selectVideoFrame(target, source.id, operation.timeSeconds);
  draft.change({ kind: 'patch', id: target.id, patch });
}

/** Whether agents can generate this node. The queue runs only images and videos for them. */
export const canAgentGenerate = (node: WorkflowNode) => node.type === 'Image' || isVideoNode(node);

function checkQueueTarget(ref: NodeRef, draft: TransactionDraft) {
  const node = findOrRefuse(ref, draft, 'queueNodes target was not found', ref);
  refuseIf(
    canAgentGenerate(node) ? undefined : `Node type "${node.type}" cannot be queued by the agent`,
    'queueTargetInvalid',
  );
  return node.id;
}

/**
 * Answers a list, so that flatMap drops the operations without a warning. The index is the place
 * among all operations, the same as in appliedOperations.
 */
function warnOfQueue(operation: CanvasOperation, operationIndex: number) {
  if (operation.type !== 'queueNodes') return [];
  const [code, what] =
    operation.mode === 'dependency_graph'
      ? ['dependencyGraphQueue', 'dependency-graph enqueue through the queue revamp planner']
      : ['targetsOnlyQueue', 'target-only enqueue'];
  return [{ code, message: `queueNodes validates ${what}`, operationIndex }];
}
