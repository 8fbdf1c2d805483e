/*
 * Lays out the members of a group and keeps groups and nodes in agreement. An arrangement sorts
 * the members in reading order, measures them, and gives back positions by id without moving a
 * node itself. Membership is stored twice, as groupId on the node and as nodeIds on the group, and
 * the code here goes by the groupId.
 */
import type { GroupAlignment, WorkflowGroup, WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { CARD_GAP } from './find-room.ts';
import { getNodeBox, getRoomBelow } from './node-size.ts';
import type { Box } from './points.ts';
import { inReadingOrder } from './reading-order.ts';

export const NEW_GROUP_LABEL = 'New Group';
const PADDING = 25;
const PADDING_BELOW = 28.125;

/** The frame that is drawn around several cards. */
export const frameAround = ({ left, top, right, bottom }: Box): Box => ({
  left: left - PADDING,
  top: top - PADDING,
  right: right + PADDING,
  bottom: bottom + PADDING_BELOW,
});

/**
 * A grid gets as many columns as rows, or one more. For 7 cards it begins with 2 rows, which would
 * need 4 columns, so it takes 3 rows and 3 columns.
 */
export function columnsFor(alignment: GroupAlignment, count: number) {
  if (alignment === 'row') return count;
  if (alignment === 'column') return 1;
  let rows = Math.max(1, Math.floor(Math.sqrt(count)));
  while (Math.ceil(count / rows) - rows > 1) rows += 1;
  return Math.ceil(count / rows);
}

/** The new positions of the members. The group's upper left corner stays in place. */
export function arrangeNodes(
  members: readonly WorkflowNode[],
  alignment: GroupAlignment,
  nodes: NodeIndex,
): Map<string, { x: number; y: number }> {
  const ordered = inReadingOrder(members, nodes).map((node) => {
    // They lie side by side at their whole size, off what some of them were made narrower for.
    const whole = { ...node, fittedWidth: undefined };
    const box = getNodeBox(whole, nodes);
    // The room for a coming result is included, so that a card that is still empty does not grow
    // into the next row.
    const height = box.bottom - box.top + getRoomBelow(whole);
    return { id: node.id, width: box.right - box.left, height };
  });
  const columns = columnsFor(alignment, ordered.length);
  // A column is as wide as its widest card, so the cards of all rows line up.
  const widths = Array.from({ length: columns }, (_, column) =>
    Math.max(0, ...ordered.filter((_item, i) => i % columns === column).map(({ width }) => width)),
  );
  // The corner is made of the smallest x and the smallest y, which may belong to different
  // members.
  const left = Math.min(...members.map(({ x }) => x));
  let y = Math.min(...members.map((node) => node.y));

  const places = new Map<string, { x: number; y: number }>();
  for (let start = 0; start < ordered.length; start += columns) {
    const row = ordered.slice(start, start + columns);
    let x = left;
    for (const [column, item] of row.entries()) {
      // Only the stored position is rounded. The sums go on unrounded, so that errors don't add up
      // along a row.
      places.set(item.id, { x: Math.round(x), y: Math.round(y) });
      x += (widths[column] ?? 0) + CARD_GAP;
    }
    y += Math.max(...row.map(({ height }) => height)) + CARD_GAP;
  }
  return places;
}

/** The group that contains all of these nodes. */
export function getCommonGroup(
  nodeIds: readonly string[],
  groups: readonly WorkflowGroup[],
  nodes: NodeIndex,
) {
  // The first node decides which group is meant. If it has none, or another node differs, there is
  // no common group.
  const groupId = nodes.get(nodeIds[0] ?? '')?.groupId;
  const shared = groupId && nodeIds.every((id) => nodes.get(id)?.groupId === groupId);
  return shared ? groups.find(({ id }) => id === groupId) : undefined;
}

/** Removes groups with fewer than two nodes. */
export function dropSmallGroups(groups: readonly WorkflowGroup[], nodes: readonly WorkflowNode[]) {
  const kept = groups.flatMap((group) => {
    const nodeIds = nodes.filter(({ groupId }) => groupId === group.id).map(({ id }) => id);
    if (nodeIds.length < 2) return [];
    // A group whose number of members is unchanged stays the same object, which the comparison
    // below relies on.
    return nodeIds.length === group.nodeIds.length ? group : { ...group, nodeIds };
  });
  const keptIds = new Set(kept.map(({ id }) => id));
  // Lists without a change are returned as they came, so that a comparison by identity finds them
  // equal. A node whose group is not kept loses its groupId.
  return {
    groups: kept.length === groups.length && kept.every((g, i) => g === groups[i]) ? groups : kept,
    nodes: nodes.some(({ groupId }) => groupId && !keptIds.has(groupId))
      ? nodes.map((node) =>
          node.groupId && !keptIds.has(node.groupId) ? { ...node, groupId: undefined } : node,
        )
      : nodes,
  };
}
