/*
 * Turns a group on the canvas into a description that doesn't depend on its position, and such a
 * description back into new nodes. A stored description passes through `readBlueprint` before
 * `placeBlueprint` copies it. What that returns has the form of an `add` change. In both
 * directions the group's `nodeIds` are built anew from the nodes' `groupId`, so an outdated list
 * does no harm.
 */
import type { BlueprintDocument } from '../../../shared/library-documents.ts';
import type { WorkflowGroup, WorkflowNode } from '../../../shared/workflow-node.ts';
import { copyWithResults } from '../changes/duplicate.ts';
import { centreNodesOn } from '../places/place-nodes.ts';
import type { CanvasPoint } from '../places/points.ts';
import { shownPicture } from '../results/shown-picture.ts';
import { remapPastedNodes, replaceLinkedIds } from './pasted-nodes.ts';
import { readDocument } from './read-document.ts';

export const UNNAMED_BLUEPRINT = 'Untitled Blueprint';

/** A blueprint whose nodes were checked. The stored file may come from anybody. */
export interface Blueprint {
  id: string;
  nodes: readonly WorkflowNode[];
  groups: readonly WorkflowGroup[];
}

export const readBlueprint = (stored: BlueprintDocument): Blueprint => {
  const { nodes, groups } = readDocument(stored);
  return { id: stored.id, nodes, groups };
};

/** A group with its nodes as a blueprint. Connections to other nodes are left out. */
export function describeBlueprint(group: WorkflowGroup, nodes: readonly WorkflowNode[]) {
  const members = nodes.filter(({ groupId }) => groupId === group.id);
  const ids = new Set(members.map(({ id }) => id));
  // Without members this is Infinity, but then there is no node to subtract it from.
  const left = Math.min(...members.map(({ x }) => x));
  const top = Math.min(...members.map(({ y }) => y));
  // Positions are stored relative to the top left corner of the group. Links to ids outside the
  // group are mapped to undefined, and the cover is the first member's picture that has a URL.
  return {
    name: group.label.trim() || UNNAMED_BLUEPRINT,
    sourceGroupLabel: group.label,
    coverUrl: members.map((node) => shownPicture(node)?.url).find(Boolean),
    nodes: members.map((node) => ({
      ...replaceLinkedIds(copyWithResults(node), (id) => (ids.has(id) ? id : undefined)),
      x: node.x - left,
      y: node.y - top,
    })),
    groups: [{ ...group, nodeIds: [...ids] }],
  };
}

/** New copies of the blueprint's nodes, with their middle at this point. */
export function placeBlueprint({ id: blueprintId, nodes, groups }: Blueprint, point: CanvasPoint) {
  // New ids for each call, so that two placements of one blueprint don't end up in the same group.
  const groupIds = new Map(groups.map(({ id }) => [id, crypto.randomUUID() as string]));
  const copies = remapPastedNodes(nodes).map((copy, index) => {
    // The copy is matched with its source by index, so `remapPastedNodes` must keep the number and
    // order of the nodes.
    const groupId = groupIds.get(nodes[index]?.groupId ?? '');
    return groupId ? { ...copy, groupId } : copy;
  });
  return {
    nodes: centreNodesOn(copies, point),
    groups: groups.map((group) => {
      const id = groupIds.get(group.id) as string;
      // The stored `nodeIds` name the blueprint's nodes, so the list is collected from the copies.
      const nodeIds = copies.filter(({ groupId }) => groupId === id).map((node) => node.id);
      return { ...group, id, nodeIds, blueprintId };
    }),
  };
}
