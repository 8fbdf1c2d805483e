/*
 * Draws a frame around a set of nodes and turns presses on it into selecting, moving, panning or
 * resizing them. The box comes from the scene through getFramedBox, and the same box is handed to
 * the connectors when a connection starts from the frame. A press on the frame itself or on the
 * group's name runs `press`, while the resize handle has its own handlers. The toolbar and the
 * options button exist only while the frame is active.
 */
import { MoveDiagonal2 } from 'lucide-react';
import type { MouseEvent, PointerEvent } from 'react';
import { useShallow } from 'zustand/react/shallow';
import type { WorkflowGroup } from '../../../shared/workflow-node.ts';
import { canvas, useScene } from '../../document/store.ts';
import { renameGroup } from '../actions/group.ts';
import { openMenu } from '../activity/menu-store.ts';
import { isTouchSelecting, useTouchMode } from '../activity/touch-mode.ts';
import { ConnectorButton } from '../cards/ConnectorButton.tsx';
import { OptionsButton } from '../cards/OptionsButton.tsx';
import { startMovingNodes } from '../gestures/move-nodes.ts';
import { startPanning } from '../gestures/pan-canvas.ts';
import { resizeNodesByKey, startResizingNodes } from '../gestures/resize-nodes.ts';
import { screenPointOf } from '../surface/surface-element.ts';
import { EditableName } from '../view/EditableName.tsx';
import { getFramedBox } from './framed-box.ts';
import { SelectionToolbar } from './SelectionToolbar.tsx';
import styles from './selection.module.css';

interface SelectionBoundingBoxProps {
  nodeIds: readonly string[];
  /**
   * With a group the frame carries an editable name, and a click on it leaves the nodes selected
   * instead of ending the selection.
   */
  group?: WorkflowGroup;
  /** Whether it frames the current selection, and so carries the connectors and the toolbar. */
  isActive?: boolean;
}

/** The frame around several nodes, which moves, connects and resizes them together. */
export function SelectionBoundingBox({
  nodeIds,
  group,
  isActive = false,
}: SelectionBoundingBoxProps) {
  const scope = group ? 'group' : 'selection';
  // The shallow comparison looks at the edges of the box, so a change in the scene that leaves
  // them where they are draws nothing anew.
  const bounds = useScene(useShallow(({ nodes }) => getFramedBox(nodeIds, nodes)));

  // Serves both the frame and the name above it. A press on the name also bubbles to the frame,
  // whose check that it is itself the target keeps this from running twice.
  const press = ({ nativeEvent }: PointerEvent) => {
    // The middle button pans the canvas, also from here.
    if (nativeEvent.button === 1) return;
    nativeEvent.stopPropagation();
    // Selecting comes before the gesture, so pressing the frame of an unselected group selects its
    // nodes and moves them in one go.
    canvas.select(nodeIds);
    // In touch mode a press pans, unless touch selecting is on and it is the left button, which
    // then moves the nodes. Outside touch mode the left button moves them, and the right one does
    // no more than select.
    if (
      useTouchMode.getState().isTouchModeEnabled &&
      (!isTouchSelecting() || nativeEvent.button !== 0)
    ) {
      startPanning(nativeEvent);
    } else if (nativeEvent.button === 0) {
      // After "Select all" there may be no place outside the frame where a click ends the selection.
      startMovingNodes(nativeEvent, nodeIds, () => !group && canvas.select([]));
    }
  };
  // Replaces the browser's menu, and keeps the event from the context menu handlers further up.
  // The nodes are selected first, so the selection matches the ids that the menu gets.
  const openOptions = (event: MouseEvent) => {
    event.preventDefault();
    event.stopPropagation();
    canvas.select(nodeIds);
    openMenu({ kind: 'selection-options', nodeIds, point: screenPointOf(event) });
  };

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its nodes take the same from the keyboard
    <div
      className={styles.box}
      style={{
        left: bounds.left,
        top: bounds.top,
        width: bounds.right - bounds.left,
        height: bounds.bottom - bounds.top,
      }}
      data-testid="selection-bounding-box"
      data-selection-scope={scope}
      data-active={isActive || undefined}
      onPointerDown={(event) => event.target === event.currentTarget && press(event)}
      onContextMenu={openOptions}
    >
      {group && (
        <div className={styles.header} onPointerDown={press}>
          <EditableName
            name={group.label}
            label="Group name"
            testId="group-label"
            className={styles.label}
            inputClassName={styles.labelInput}
            onRename={(label) => renameGroup(group.id, label)}
          />
        </div>
      )}
      {isActive && <SelectionToolbar nodeIds={nodeIds} group={group} />}
      <button
        type="button"
        className={styles.resizeHandle}
        aria-label={group ? 'Resize group' : 'Resize selection'}
        data-testid="selection-resize-handle"
        onPointerDown={(event) => startResizingNodes(event.nativeEvent, nodeIds)}
        onKeyDown={(event) => resizeNodesByKey(event.nativeEvent, nodeIds)}
      >
        <MoveDiagonal2 size={16} aria-hidden />
      </button>
      {isActive && <OptionsButton />}
      {(['left', 'right'] as const).map((side) => (
        <ConnectorButton
          key={side}
          side={side}
          label={side === 'left' ? 'Connect selection input' : 'Connect selection output'}
          testId={`selection-connector-${side}`}
          isHandle
          persistent={isActive}
          connectorOf={() => ({ nodeIds, side, bounds })}
        />
      ))}
    </div>
  );
}
