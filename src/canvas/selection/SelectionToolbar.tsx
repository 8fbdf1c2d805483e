/*
 * Holds the model picker and the layout buttons in a bar that floats at the frame of the selected
 * nodes. The bar gives useFloatingPlace a description of its owner, scale and place, and
 * placeToolbar works out the position from the frame, the bar's size and the visible area.
 */
import { useMemo, useRef } from 'react';
import type { WorkflowGroup } from '../../../shared/workflow-node.ts';
import { canvas } from '../../document/store.ts';
import { type FloatingControl, useFloatingPlace } from '../view/use-floating-place.ts';
import { AlignControls } from './AlignControls.tsx';
import { getFramedBox } from './framed-box.ts';
import { placeToolbar } from './place-toolbar.ts';
import { SelectionModelPicker } from './SelectionModelPicker.tsx';
import styles from './selection.module.css';

interface SelectionToolbarProps {
  nodeIds: readonly string[];
  group: WorkflowGroup | undefined;
}

/** The buttons for all selected nodes. They keep their size on the screen at any zoom. */
export function SelectionToolbar({ nodeIds, group }: SelectionToolbarProps) {
  const bar = useRef<HTMLDivElement>(null);
  const hasName = group !== undefined;
  // Depends on whether there is a name, not on the group itself, so renaming the group doesn't
  // build a new description.
  const floating = useMemo(
    (): FloatingControl => ({
      // Reads the nodes when asked instead of subscribing to them, so a drag doesn't render the
      // toolbar again.
      owner: () => getFramedBox(nodeIds, canvas.getState().nodes),
      // Cancels the zoom of the canvas: at a zoom of 0.5 the bar is drawn at twice its size.
      scale: (zoom) => 1 / zoom,
      place: (frame, size, { visible }, zoom) =>
        placeToolbar({ ...frame, hasName }, size, visible, zoom),
    }),
    [nodeIds, hasName],
  );
  useFloatingPlace(bar, floating);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: keeps presses beside its buttons
    <div
      ref={bar}
      className={styles.toolbar}
      data-testid="selection-toolbar"
      onPointerDown={(event) => event.stopPropagation()}
      onContextMenu={(event) => {
        event.preventDefault();
        event.stopPropagation();
      }}
    >
      <SelectionModelPicker nodeIds={nodeIds} />
      <AlignControls nodeIds={nodeIds} group={group} />
    </div>
  );
}
