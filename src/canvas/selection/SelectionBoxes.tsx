/*
 * Decides which frames are on the canvas. Groups with several nodes get their own frame until
 * their nodes are all selected, and a selection of several nodes gets the active frame, which also
 * takes on the group those nodes have in common.
 */
import { useShallow } from 'zustand/react/shallow';
import { indexNodes } from '../../document/node-index.ts';
import { getCommonGroup } from '../../document/places/groups.ts';
import { isNodeSelected, type Scene, useScene } from '../../document/store.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { SelectionBoundingBox } from './SelectionBoundingBox.tsx';

/** A frame around each group, and one around the selected nodes. */
export function SelectionBoxes() {
  // The filter makes a new array on each run; the shallow comparison keeps the old one while the
  // ids are the same.
  const groupIds = useScene(useShallow(framedGroups));
  const selectedIds = useScene(({ selectedNodeIds, selectionDisplayMode }) =>
    selectionDisplayMode === 'box' && selectedNodeIds.length > 1 ? selectedNodeIds : undefined,
  );
  // The selection's frame stays away while a selection rectangle is being drawn.
  const isSelecting = useGestures(({ selectionBox }) => selectionBox !== undefined);
  return (
    <>
      {groupIds.map((id) => (
        <GroupBox key={id} id={id} />
      ))}
      {selectedIds && !isSelecting && <SelectionBox nodeIds={selectedIds} />}
    </>
  );
}

/** The groups that need a frame. A group that is wholly selected has the selection's frame. */
const framedGroups = (state: Scene) =>
  state.groups
    .filter(
      ({ nodeIds }) => nodeIds.length > 1 && !nodeIds.every((id) => isNodeSelected(state, id)),
    )
    .map(({ id }) => id);

function GroupBox({ id }: { id: string }) {
  const group = useScene(({ groups }) => groups.find((other) => other.id === id));
  // A group that is no longer in the scene draws nothing.
  return group && <SelectionBoundingBox nodeIds={group.nodeIds} group={group} />;
}

function SelectionBox({ nodeIds }: { nodeIds: readonly string[] }) {
  const group = useScene(({ groups, nodes }) => getCommonGroup(nodeIds, groups, indexNodes(nodes)));
  return <SelectionBoundingBox nodeIds={nodeIds} group={group} isActive />;
}
