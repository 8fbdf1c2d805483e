import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import type { CreateNodeEntry } from '../../document/transactions/transaction-schema.ts';
import { isOutdated, readInputs } from '../../queue/queue-plan.ts';
import { isFinishedAsIs } from './finished-nodes.ts';

/**
 * What one run of the assistant has done so far. Its model may repeat itself, or overlook that a change
 * has failed, so the rules for its next calls rest on this record.
 */
export interface RunRecord {
  creations: readonly Creation[];
  createdIds: ReadonlySet<string>;
  /** The nodes whose latest change has failed, with the reason. Unknown ones by the agent's names. */
  failedNodes: ReadonlyMap<string, string>;
  /** The latest failed change. */
  failure?: FailedChange;
  /** The nodes that were ordered and not changed since. */
  orders: ReadonlyMap<string, OrderedNode>;
  /** What the model was told, with the answer that heard it first. For a finished node, that is the node's id. */
  told: ReadonlyMap<string, string>;
  /** The changed nodes as they were before the run. For a copy, that is the node that was copied. */
  originals: ReadonlyMap<string, WorkflowNode>;
}

export const UNUSED_PICTURE = 'a picture is unused';
const DELETION_IS_LATE = 'a deletion comes late';

/** A call that has created nodes. */
interface Creation {
  /** What the call asked for. */
  signature: string;
  /** The ids of the nodes, by the agent's names. */
  createdNodeIds: Readonly<Record<string, string>>;
}

interface FailedChange {
  /** The number of the model's answer that contained the change. */
  step: number | undefined;
  toolName: string;
  reason: string;
}

interface OrderedNode {
  /** The number of the order in this run. */
  order: number;
  words: string;
}

export const EMPTY_RECORD: RunRecord = {
  creations: [],
  createdIds: new Set(),
  failedNodes: new Map(),
  orders: new Map(),
  told: new Map(),
  originals: new Map(),
};

/** What a new node is asked to be. The place doesn't count, since nodes are moved to free space. */
const signCreation = (nodes: readonly CreateNodeEntry[]) =>
  JSON.stringify(nodes.map(({ position: _, ...entry }) => entry));

/** The words and the inputs with which a node is generated. */
const wordsOf = ({ prompt, parentIds }: WorkflowNode, nodes: NodeIndex) =>
  JSON.stringify([
    prompt,
    ...parentIds.map((id) => (nodes.get(id)?.type === 'Text' ? [id, nodes.get(id)?.prompt] : id)),
  ]);

export const noteCreation = (
  record: RunRecord,
  nodes: readonly CreateNodeEntry[],
  createdNodeIds: Creation['createdNodeIds'],
): RunRecord => ({
  ...record,
  creations: [...record.creations, { signature: signCreation(nodes), createdNodeIds }],
  // A failed change may have been meant for a node that is there only now.
  failedNodes: new Map(
    [...record.failedNodes].map(([id, reason]) => [createdNodeIds[id] ?? id, reason]),
  ),
});

export const noteFailure = (
  record: RunRecord,
  nodeIds: readonly string[],
  failure: FailedChange,
): RunRecord => ({ ...noteFailedNodes(record, nodeIds, failure.reason), failure });

export const noteFailedNodes = (
  record: RunRecord,
  nodeIds: readonly string[],
  reason: string,
): RunRecord => ({
  ...record,
  failedNodes: new Map([...record.failedNodes, ...nodeIds.map((id) => [id, reason] as const)]),
});

export const noteCreatedIds = (record: RunRecord, ids: readonly string[]): RunRecord => ({
  ...record,
  createdIds: new Set([...record.createdIds, ...ids]),
});

/** Notes a successful change of these nodes, which may have left some of them as they were. */
export function noteChange(
  record: RunRecord,
  nodeIds: readonly string[],
  /** Missing for a change that an earlier window has made. */
  before: NodeIndex | undefined,
  after: NodeIndex,
): RunRecord {
  const isChanged = (id: string) => {
    if (!before) return true;
    const [then, now] = [before.get(id), after.get(id)];
    return then !== now && (!then || !now || isOutdated(readInputs(then), now));
  };
  const changed = nodeIds.filter(isChanged).flatMap((id) => (before ?? after).get(id) ?? []);
  const older = changed.filter(({ id }) => !record.createdIds.has(id));
  return {
    ...record,
    failedNodes: new Map([...record.failedNodes].filter(([id]) => !nodeIds.includes(id))),
    orders: new Map([...record.orders].filter(([id]) => !changed.some((node) => node.id === id))),
    originals: new Map([...older.map((node) => [node.id, node] as const), ...record.originals]),
  };
}

export const noteSource = (record: RunRecord, copyId: string, source: WorkflowNode): RunRecord => ({
  ...record,
  originals: new Map(record.originals).set(copyId, source),
});

export function noteOrder(
  record: RunRecord,
  nodeIds: readonly string[],
  nodes: NodeIndex,
): RunRecord {
  const order = Math.max(0, ...[...record.orders.values()].map((one) => one.order)) + 1;
  const ordered = nodeIds.flatMap((id) => {
    const node = nodes.get(id);
    return node ? [[id, { order, words: wordsOf(node, nodes) }] as const] : [];
  });
  return { ...record, orders: new Map([...record.orders, ...ordered]) };
}

export const noteTold = (
  record: RunRecord,
  news: readonly string[],
  answerId: string,
): RunRecord => ({
  ...record,
  told: new Map([...news.map((one) => [one, answerId] as const), ...record.told]),
});

/** Whether an earlier answer of the run was told this. */
export const wasToldBefore = ({ told }: RunRecord, news: string, answerId: string) =>
  (told.get(news) ?? answerId) !== answerId;

/** The earlier call that asked for the same nodes, if one of them is still there. */
export const findSameCreation = (
  { creations }: RunRecord,
  nodes: readonly CreateNodeEntry[],
  known: NodeIndex,
) =>
  creations.find(
    ({ signature, createdNodeIds }) =>
      signature === signCreation(nodes) &&
      Object.values(createdNodeIds).some((id) => known.has(id)),
  );

/** Why nothing of an answer may be ordered: a change beside the order has failed. */
export function explainFailedAnswer({ failure }: RunRecord, step: number | undefined) {
  if (!failure || step === undefined || failure.step !== step) return undefined;
  return `Nothing was queued, since ${failure.toolName} in the same answer has failed: ${failure.reason} Put that right first, then queue again.`;
}

/** Why a node may not be ordered: it or one of its inputs lacks a change that has failed. */
export function explainFailedChange({ failedNodes }: RunRecord, { id, parentIds }: WorkflowNode) {
  const failed = [id, ...parentIds].find((one) => failedNodes.has(one));
  if (failed === undefined) return undefined;
  const what = failed === id ? 'Its latest change' : `The latest change of its input ${failed}`;
  return `${what} has failed, so it was not queued: ${failedNodes.get(failed)} Put that right first, then queue it again.`;
}

/**
 * Whether an order would pay for the same again. After a failure the run may try once more, but not after
 * the person has stopped the generation.
 */
export function isOrderedAgain({ orders }: RunRecord, node: WorkflowNode, nodes: NodeIndex) {
  const earlier = orders.get(node.id);
  const isOver = node.status === 'success' || node.status === 'idle';
  return (
    earlier !== undefined &&
    isOver &&
    earlier.words === wordsOf(node, nodes) &&
    node.parentIds.every((id) => (orders.get(id)?.order ?? 0) <= earlier.order)
  );
}

/** Whether a node was finished before the run, which has neither changed its words nor ordered it. */
export function isFinishedBefore(
  { orders, originals }: RunRecord,
  node: WorkflowNode,
  nodes: NodeIndex,
) {
  // Cards of older projects don't know with which words they were made.
  const texts = node.parentIds.filter((id) => nodes.get(id)?.type === 'Text');
  const isChanged = [node.id, ...texts].some((id) => originals.has(id));
  return !isChanged && !orders.has(node.id) && isFinishedAsIs(node, nodes);
}

/** Whether the run has created or changed something. */
export const hasChanged = ({ creations, originals }: RunRecord) =>
  creations.length > 0 || originals.size > 0;

/**
 * Whether a deletion comes after other work of its run, and no earlier answer was told so. Some models tidy up
 * at the end what nobody asked them to.
 */
export const isLateDeletion = (record: RunRecord, answerId: string) =>
  !wasToldBefore(record, DELETION_IS_LATE, answerId) &&
  (hasChanged(record) || record.orders.size > 0);

export const noteLateDeletion = (record: RunRecord, answerId: string) =>
  noteTold(record, [DELETION_IS_LATE], answerId);
