import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { applyChanges, type CanvasChange } from '../document.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { CARD_GAP, EVERYWHERE } from '../places/find-room.ts';
import { getNodeBox, getNodeWidth, getRoomBelow, NODE_GAP } from '../places/node-size.ts';
import {
  findNewest,
  findNewestInSight,
  placeAfter,
  placeInputs,
  placeInSight,
  placeMadeFrom,
  placeNearby,
  type Sight,
  stackNodes,
} from '../places/place-nodes.ts';
import type { Box, CanvasPoint } from '../places/points.ts';
import { applyCanvasTransaction } from './apply-transaction.ts';
import type { TransactionInput } from './transaction-draft.ts';
import type { CanvasTransactionResult } from './transaction-result.ts';

export interface AgentPlacement {
  /** The agent's latest node, after which new ones go on. */
  anchorNodeId?: string;
  /** The nodes that may move next to their new connections when the transaction creates none. */
  movableNodeIds?: readonly string[];
  /** Where the person looks. */
  sight?: Sight;
}

/**
 * Applies an agent's transaction and places its nodes in free space, since agents don't see where that
 * is.
 */
export function applyCanvasTransactionWithPlacement({
  agentPlacement: { anchorNodeId, movableNodeIds = [], sight } = {},
  ...input
}: TransactionInput & { agentPlacement?: AgentPlacement }): CanvasTransactionResult {
  const result = applyCanvasTransaction(input);
  if (!result.ok) return result;
  const known = indexNodes(input.document.nodes);
  const createdIds = Object.values(result.createdNodeIds).filter((id) => !known.has(id));
  const connections = result.appliedOperations.flatMap((done) => done.connections ?? []);
  const { nodes } = result.document;
  const copies = findCopies(result.changes, nodes);
  const besideOriginals = placeCopies(nodes, copies);
  const otherIds = createdIds.filter((id) => copies.every(({ copy }) => copy.id !== id));
  const placed = placeCreatedNodes(besideOriginals, otherIds, anchorNodeId, sight);
  const movableIds = createdIds.length > 0 ? createdIds : movableNodeIds;
  const aligned = alignConnectedNodes(placed, connections, new Set(movableIds), sight?.visible);

  const before = indexNodes(nodes);
  const patches = aligned
    .filter((node) => node !== before.get(node.id))
    .map(({ id, x, y }) => ({ id, x, y }));
  if (patches.length === 0) return result;
  const move = { kind: 'patch-each', patches } as const;
  return {
    ...result,
    changes: [...result.changes, move],
    document: applyChanges(result.document, [move]),
  };
}

/** The copies that these changes add, each with its original. */
function findCopies(changes: readonly CanvasChange[], nodes: readonly WorkflowNode[]) {
  const index = indexNodes(nodes);
  const copies = changes.flatMap((change) => (change.kind === 'add-copies' ? change.nodes : []));
  return copies.flatMap(({ id, calloutCode }) => {
    const copy = index.get(id);
    // Until it is added, a copy has the code of its original.
    const original = calloutCode && nodes.find((node) => node.calloutCode === calloutCode);
    return copy && original ? { copy, original } : [];
  });
}

/** Places copies beside or below their originals: nothing else tells which of several clips was corrected. */
function placeCopies(nodes: readonly WorkflowNode[], copies: ReturnType<typeof findCopies>) {
  const index = indexNodes(nodes);
  const ids = new Set(copies.map(({ copy }) => copy.id));
  let placed = nodes.filter(({ id }) => !ids.has(id));
  for (const [original, own] of Map.groupBy(copies, (one) => one.original)) {
    const column = stackNodes(
      own.map(({ copy }) => copy),
      original,
      index,
    );
    const visible = { ...EVERYWHERE, left: original.x };
    const beside = placeAfter(column, placed, original, { visible, gap: NODE_GAP, family: [] });
    placed = [...placed, ...beside];
  }
  const places = indexNodes(placed);
  return nodes.map((node) => places.get(node.id) ?? node);
}

/**
 * Places new nodes in a column after the newest card, or else in the middle of the view. Where nobody looks at an empty
 * canvas, they start at the position that the agent gave.
 */
export function placeCreatedNodes(
  nodes: readonly WorkflowNode[],
  createdIds: readonly string[],
  anchorId: string | undefined,
  sight?: Sight,
): readonly WorkflowNode[] {
  const index = indexNodes(nodes);
  const created = createdIds.flatMap((id) => index.get(id) ?? []);
  const [first] = created;
  if (!first) return nodes;
  const others = nodes.filter((node) => !created.includes(node));
  const latest = others.findIndex(({ id }) => id === anchorId);
  // The latest one may be a corrected copy. The new ones go on after the last card, and not among the others.
  const anchor =
    latest < 0 && sight
      ? findNewestInSight(others, sight)
      : findNewest(latest < 0 ? others : others.slice(0, latest + 1));
  const column = stackNodes(created, first, index);
  // Only a single new node is selected alone, and then has a panel.
  const panelHeight = created.length === 1 && sight ? sight.panelHeight : 0;
  const placeAlone = () =>
    sight ? placeInSight(column, others, { ...sight, panelHeight }) : column;
  const placed = indexNodes(
    anchor
      ? placeAfter(column, others, anchor, { visible: sight?.visible, gap: NODE_GAP })
      : placeAlone(),
  );
  return nodes.map((node) => placed.get(node.id) ?? node);
}

const besideAnchor = (anchor: WorkflowNode, nodes: NodeIndex): CanvasPoint => ({
  x: getNodeBox(anchor, nodes).right + NODE_GAP,
  y: anchor.y,
});

interface ConnectedEnds {
  sourceId: string;
  targetId: string;
}

interface Column {
  anchorId: string;
  /** The side of the anchor. Nodes that it feeds are on its right. */
  side: 'left' | 'right';
  ids: string[];
}

/** Moves the movable nodes next to the nodes that they were just connected with. */
export function alignConnectedNodes(
  nodes: readonly WorkflowNode[],
  connections: readonly ConnectedEnds[],
  movable: ReadonlySet<string>,
  visible?: Box,
): readonly WorkflowNode[] {
  const columns = findColumns(connections, movable);
  if (columns.length === 0) return nodes;
  const moving = new Set(columns.flatMap(({ ids }) => ids));
  const index = indexNodes(nodes);
  const headOf = createHeadFinder(columns);
  /** Whether the node hangs on new ones only. All of these are laid out first, and then find room together. */
  const isInBlock = ({ id }: WorkflowNode) => movable.has(headOf(id));
  const settled = new Map(nodes.filter(({ id }) => !moving.has(id)).map((node) => [node.id, node]));

  /** Answers false while the anchor itself has no place yet. */
  function place({ anchorId, side, ids }: Column) {
    const anchor = settled.get(anchorId);
    if (!anchor) return false;
    const members = ids.flatMap((id) => index.get(id) ?? []);
    const corner = side === 'right' ? besideAnchor(anchor, index) : beforeAnchor(anchor, members);
    const others = [...settled.values()].filter((node) => !isInBlock(anchor) || isInBlock(node));
    const stacked = stackNodes(members, corner, index);
    const column =
      side === 'right'
        ? placeMadeFrom(anchor, stacked, others, visible)
        : placeInputs(anchor, stacked, others);
    for (const node of column) settled.set(node.id, node);
    return true;
  }

  let waiting = columns;
  let count: number;
  do {
    count = waiting.length;
    waiting = waiting.filter((column) => !place(column));
  } while (waiting.length < count);
  const aligned = nodes.map((node) => settled.get(node.id) ?? node);
  const block = closeGaps(aligned.filter(isInBlock), headOf);
  const others = aligned.filter((node) => !isInBlock(node));
  const placed = indexNodes(block.length > 0 ? placeNearby(block, others) : block);
  return aligned.map((node) => placed.get(node.id) ?? node);
}

/** Finds the node at the end of a row of nodes that were placed next to each other. */
function createHeadFinder(columns: readonly Column[]) {
  const anchors = new Map(columns.flatMap(({ anchorId, ids }) => ids.map((id) => [id, anchorId])));
  return function headOf(id: string): string {
    const anchorId = anchors.get(id);
    return anchorId === undefined ? id : headOf(anchorId);
  };
}

/** Closes the gaps in a column after some of its nodes were moved next to others. */
function closeGaps(nodes: readonly WorkflowNode[], headOf: (id: string) => string) {
  const index = indexNodes(nodes);
  const rows = [...Map.groupBy(nodes, ({ id }) => headOf(id))].map(([headId, row]) => ({
    row,
    head: index.get(headId)!,
  }));
  const bottomOf = (node: WorkflowNode) => getNodeBox(node, index).bottom + getRoomBelow(node);

  const lifted = new Map<string, WorkflowNode>();
  for (const column of Object.values(Object.groupBy(rows, ({ head }) => head.x))) {
    let top = Number.POSITIVE_INFINITY;
    for (const { row, head } of column!.toSorted((a, b) => a.head.y - b.head.y)) {
      const way = Math.max(head.y - top, 0);
      for (const node of row) lifted.set(node.id, { ...node, y: node.y - way });
      top = Math.max(...row.map(bottomOf)) - way + CARD_GAP;
    }
  }
  return [...lifted.values()];
}

const beforeAnchor = (anchor: WorkflowNode, members: readonly WorkflowNode[]): CanvasPoint => {
  const widths = members.map((node) => getNodeWidth(node));
  return { x: anchor.x - Math.max(...widths) - NODE_GAP, y: anchor.y };
};

/**
 * Assigns each node to the column of its first connection: on the right of the node that feeds it, or
 * else on the left of the one that it feeds.
 */
function findColumns(connections: readonly ConnectedEnds[], movable: ReadonlySet<string>) {
  const columns = new Map<string, Column>();
  const assigned = new Set<string>();
  const assign = (id: string, anchorId: string, side: Column['side']) => {
    if (!movable.has(id) || assigned.has(id)) return;
    assigned.add(id);
    const key = `${side} ${anchorId}`;
    const column = columns.get(key) ?? { anchorId, side, ids: [] };
    column.ids.push(id);
    columns.set(key, column);
  };
  for (const { sourceId, targetId } of connections) {
    if (!movable.has(sourceId)) assign(targetId, sourceId, 'right');
  }
  for (const { sourceId, targetId } of connections) {
    if (movable.has(targetId)) assign(targetId, sourceId, 'right');
    else assign(sourceId, targetId, 'left');
  }
  const [onNew, onOld] = [true, false].map((isNew) =>
    [...columns.values()].filter(({ anchorId }) => movable.has(anchorId) === isNew),
  );
  return [...onNew!, ...onOld!];
}
