/*
 * Groups, ungroups, renames and arranges nodes by editing the canvas document. Grouping and
 * ungrouping exclude each other: both look for a group that the selected nodes have in common, and
 * one needs it absent, the other present. Where nodes are revealed, they are read from the store
 * again after the edit, so that the view follows their new state.
 */
import type { GroupAlignment, WorkflowGroup } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getCommonGroup, NEW_GROUP_LABEL } from '../../document/places/groups.ts';
import { canvas } from '../../document/store.ts';
import { speak } from '../../ui/spoken-news.tsx';
import { revealNodes } from '../view/focus.ts';
import type { CanvasAction } from './action.ts';

const groupOf = (nodeIds: readonly string[]) => {
  const { groups, nodes } = canvas.getState();
  return getCommonGroup(nodeIds, groups, indexNodes(nodes));
};

/**
 * A group counts only if all its members are selected. With the groups a, b and c, d, the
 * selection a, b, c finds only the first.
 */
const groupsAmong = (nodeIds: readonly string[]) =>
  canvas.getState().groups.filter((group) => group.nodeIds.every((id) => nodeIds.includes(id)));

export const groupNodes: CanvasAction = {
  id: 'group',
  label: 'Group Nodes',
  isAvailable: ({ nodeIds }) => nodeIds.length > 1 && !groupOf(nodeIds),
  run({ nodeIds }) {
    if (nodeIds.length < 2) return;
    // If a and b are a whole group and c is added, the new group keeps the old label but gets an
    // id of its own. If two whole groups are joined, neither label wins and the default one is
    // used.
    const [joined, ...others] = groupsAmong(nodeIds);
    const group: WorkflowGroup = {
      id: crypto.randomUUID(),
      nodeIds: [...nodeIds],
      // Whoever adds nodes to a group still calls it the same.
      label: joined && others.length === 0 ? joined.label : NEW_GROUP_LABEL,
      alignment: 'grid',
    };
    canvas.edit({ kind: 'group', group });
    canvas.select(nodeIds);
    revealNodes(canvas.getNodes(nodeIds));
    speak('Grouped');
  },
};

export const ungroupNodes: CanvasAction = {
  id: 'ungroup',
  label: 'Ungroup',
  isAvailable: ({ nodeIds }) => groupOf(nodeIds) !== undefined,
  run({ nodeIds }) {
    const group = groupOf(nodeIds);
    if (!group) return;
    canvas.edit({ kind: 'ungroup', id: group.id });
    speak('Ungrouped');
  },
};

export function renameGroup(id: string, text: string) {
  // A blank name is ignored, so the group keeps its label.
  const label = text.trim();
  if (label) canvas.edit({ kind: 'patch-group', id, patch: { label } });
}

/** Lays nodes out in a row, a column or a grid; their group remembers the layout. */
export function alignNodes(
  nodeIds: readonly string[],
  alignment: GroupAlignment,
  groupId?: string,
) {
  // Both changes go into one edit, so the layout that the group remembers and the places of its
  // nodes change together.
  canvas.edit([
    ...(groupId ? [{ kind: 'patch-group', id: groupId, patch: { alignment } } as const] : []),
    { kind: 'arrange', ids: nodeIds, alignment },
  ]);
  revealNodes(canvas.getNodes(nodeIds));
  // The buttons of a group tell its layout themselves.
  if (!groupId) speak(`Arranged as a ${alignment}`);
}
