/*
 * Turns a recipe into workflow nodes with fresh ids, connections and places. Parent indexes are
 * checked first, because depthsOf goes through the nodes once and needs each parent's depth before
 * its child's. Nodes of equal depth then form a column, and both the row of columns and each
 * column are centred on the given point.
 */
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { createBlankNode, createUsualNode } from '../../document/node-factory.ts';
import { createNodeId } from '../../document/node-id.ts';
import { getNodeHeight, getNodeWidth, getRoomBelow } from '../../document/places/node-size.ts';
import type { CanvasPoint } from '../../document/places/points.ts';
import type { NodeLibraryEntry } from './entries.ts';

const COLUMN_GAP = 96;
const ROW_GAP = 56;

/**
 * Creates the recipe's nodes with their connections, in columns from left to right around this point.
 */
export function instantiateNodeLibraryRecipe(
  entry: NodeLibraryEntry,
  point: CanvasPoint,
  createId = createNodeId,
): WorkflowNode[] {
  const isOrdered = entry.nodes.every(
    ({ parentIndexes }, index) => parentIndexes?.every((parent) => parent < index) ?? true,
  );
  if (!isOrdered) {
    throw new Error(`Node Library recipe ${entry.id} must declare parents before children`);
  }
  const depths = depthsOf(entry);
  // All ids exist before the first node is built, so that indexes can be translated to ids
  // directly.
  const ids = entry.nodes.map(() => createId());
  const nodes = entry.nodes.map(({ type, title, settings, parentIndexes = [] }, index) => {
    const parentIds = parentIndexes.map((parent) => ids[parent] as string);
    // A recipe that names its video model must not pick up the usual one, or a remembered choice
    // along with it.
    const create = settings?.videoModel ? createBlankNode : createUsualNode;
    const node: WorkflowNode = {
      ...create(type, 0, 0),
      id: ids[index] as string,
      title,
      ...settings,
      parentIds,
    };
    // The order of parentIndexes decides the roles here: the first parent is the start frame, the
    // second the end frame.
    const [start, end] = parentIds;
    return node.videoMode === 'frame-to-frame' && start && end
      ? { ...node, frameInputs: frames(start, end) }
      : node;
  });

  const sized = nodes.map((node, index) => {
    // Sizes may depend on the input, and the first parent is the one that counts.
    const parent = nodes.find(({ id }) => id === node.parentIds[0]);
    const size = { width: getNodeWidth(node, parent), height: getNodeHeight(node, parent) };
    // A node gets taller once it has a result, so there is room for that below it.
    const hasNext = depths.indexOf(depths[index] as number, index + 1) >= 0;
    // The last node of a column reserves nothing, so the visible cards stay centred on the point.
    const room = hasNext ? getRoomBelow(node) : 0;
    return { node, depth: depths[index], ...size, room };
  });
  const columns = Array.from({ length: Math.max(...depths) + 1 }, (_, depth) => {
    const members = sized.filter((member) => member.depth === depth);
    return { members, width: Math.max(...members.map(({ width }) => width)) };
  });

  const places = new Map<string, CanvasPoint>();
  // Begins half the total width to the left. Columns 300 and 200 wide take 300 + 96 + 200 = 596,
  // so x starts 298 before the point.
  let x =
    point.x -
    stacked(
      columns.map(({ width }) => width),
      COLUMN_GAP,
    ) /
      2;
  for (const { members, width } of columns) {
    let y =
      point.y -
      stacked(
        members.map(({ height, room }) => height + room),
        ROW_GAP,
      ) /
        2;
    for (const member of members) {
      // Narrower nodes are centred within their column, whose width is that of its widest member.
      places.set(member.node.id, { x: x + (width - member.width) / 2, y });
      y += member.height + member.room + ROW_GAP;
    }
    x += width + COLUMN_GAP;
  }
  return nodes.map((node) => ({ ...node, ...places.get(node.id) }));
}

const frames = (start: string, end: string): WorkflowNode['frameInputs'] => [
  { nodeId: start, order: 'start' },
  { nodeId: end, order: 'end' },
];

/**
 * Counts gaps only between lengths, so a single length is returned unchanged.
 */
const stacked = (lengths: readonly number[], gap: number) =>
  lengths.reduce((sum, length) => sum + length, gap * (lengths.length - 1));

/** For each node, the length of the longest chain of connections that leads to it. */
export function depthsOf({ nodes }: Pick<NodeLibraryEntry, 'nodes'>) {
  const depths: number[] = [];
  for (const { parentIndexes = [] } of nodes) {
    // No parents gives max(-1) + 1 = 0, and parents at depths 0 and 1 give 2. An unknown parent
    // counts as -1, as if it were absent, which lets the preview accept it.
    depths.push(Math.max(-1, ...parentIndexes.map((parent) => depths[parent] ?? -1)) + 1);
  }
  return depths;
}
