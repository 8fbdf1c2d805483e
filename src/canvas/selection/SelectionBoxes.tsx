import { useShallow } from 'zustand/react/shallow';
import { useGestures } from '../gestures/gesture-store.ts';
import { getCommonGroup } from '../model/groups.ts';
import { indexNodes } from '../model/node-index.ts';
import { type CanvasState, isNodeSelected, useCanvas } from '../store.ts';
import { SelectionBoundingBox } from './SelectionBoundingBox.tsx';

/** A frame around each group, and one around what is selected together. */
export function SelectionBoxes() {
  const groupIds = useCanvas(useShallow(framedGroups));
  const selectedIds = useCanvas(({ selectedNodeIds, selectionDisplayMode }) =>
    selectionDisplayMode === 'box' && selectedNodeIds.length > 1 ? selectedNodeIds : undefined,
  );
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

/** Once all of a group is selected, the selection's frame stands for it. */
const framedGroups = (state: CanvasState) =>
  state.groups
    .filter(
      ({ nodeIds }) => nodeIds.length > 1 && !nodeIds.every((id) => isNodeSelected(state, id)),
    )
    .map(({ id }) => id);

function GroupBox({ id }: { id: string }) {
  const group = useCanvas(({ groups }) => groups.find((other) => other.id === id));
  return group && <SelectionBoundingBox nodeIds={group.nodeIds} group={group} />;
}

function SelectionBox({ nodeIds }: { nodeIds: readonly string[] }) {
  const group = useCanvas(({ groups, nodes }) =>
    getCommonGroup(nodeIds, groups, indexNodes(nodes)),
  );
  return <SelectionBoundingBox nodeIds={nodeIds} group={group} isActive />;
}
