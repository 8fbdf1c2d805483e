/*
 * Floats a toolbar over the selected drawings to duplicate, delete or restack them. `placeToolbar`
 * works out its lower right corner from the frame and the view on each render, and the component
 * turns that into offsets from the middle. The buttons hand their work to the edit functions,
 * which read the selection from the shared state. Presses and double clicks on the toolbar stop
 * there, so they don't reach handlers further up.
 */
import {
  ArrowDown,
  ArrowDownToLine,
  ArrowUp,
  ArrowUpToLine,
  Copy,
  Layers,
  Trash2,
} from 'lucide-react';
import { useId, useRef } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { IconButton } from '../../ui/icon-button.tsx';
import { MenuItem, PopupMenu } from '../../ui/menu-button.tsx';
import { type Editor, useView } from '../editor-context.tsx';
import { type Point, placeRail, RAIL_WIDTH } from '../view-layout.ts';
import type { EditorView } from '../view-state.ts';
import { boxOf } from './DoodleSelectionBox.tsx';
import {
  changeDoodleLayerOrder,
  deleteDoodleSelection,
  duplicateDoodleSelection,
} from './doodle-edits.ts';
import styles from './doodle-grips.module.css';
import { pictureToScreen } from './picture-space.ts';
import { placesIn, type SelectionFrame } from './selection.ts';

/**
 * Ordered from the very back to the very front, which is also the order in the menu.
 */
const LAYER_MOVES = [
  { move: 'send-to-back', label: 'Send to back', Icon: ArrowDownToLine },
  { move: 'send-backward', label: 'Send backward', Icon: ArrowDown },
  { move: 'bring-forward', label: 'Bring forward', Icon: ArrowUp },
  { move: 'bring-to-front', label: 'Bring to front', Icon: ArrowUpToLine },
] as const;

const ICON = 16;
/**
 * The placement reckons with this size instead of measuring the toolbar, so it has to be changed
 * along with the buttons or their styles.
 */
const SIZE = { width: 116, height: 42 };
/**
 * The gap between the toolbar and the highest corner of the selection.
 */
const RAISED_PX = 8;
/** Half of a handle's size, with a gap. */
const HANDLE_REACH_PX = 17;
/** The height of the controls above and below the picture. */
const TOP_BAR_PX = 92;
const PANEL_PX = 135;

interface SelectionToolbarProps {
  editor: Editor;
  frame: SelectionFrame;
}

/**
 * The toolbar's lower right corner, measured from the middle of the window. It avoids the handles and
 * the tool rails.
 */
function placeToolbar(view: EditorView, frame: SelectionFrame) {
  const { displaySize, stage, zoomLayout } = view;
  // Frame coordinates run from 0 to 1 across the selection, so a turned frame has its corners in
  // the right places too.
  const { onPicture } = placesIn(frame, displaySize);
  const [start, end, ...others] = [
    onPicture({ x: 0, y: 0 }),
    onPicture({ x: 1, y: 1 }),
    onPicture({ x: 0, y: 1 }),
    onPicture({ x: 1, y: 0 }),
  ].map((corner) => pictureToScreen(view, corner)) as [Point, Point, Point, Point];
  const corners = [start, end, ...others];
  // The distance from the middle to the inner side of the left rail, used for both sides. If that
  // side is 60px from the left of a 1000px stage, `edge` is 440 and `right` stays between -324 and
  // 440, which keeps the toolbar's left end at -440 or further in.
  const edge = stage.width / 2 - placeRail('left', stage, zoomLayout).left - RAIL_WIDTH;
  const right = clamp(Math.max(...corners.map(({ x }) => x)), SIZE.width - edge, edge);
  // `y` grows downwards, so the smallest of these is the highest and wins below.
  const tops = corners.map(({ y }) => y - RAISED_PX);
  // How far a handle extends from its corner on the screen. The part that depends on the frame
  // grows with the zoom, the rest doesn't.
  const reach = HANDLE_REACH_PX + boxOf(frame, view).handlesOut * view.viewScale;
  for (const { x, y } of [start, end]) {
    // Only a handle that overlaps the toolbar sideways pushes it up. With `right` at 200 the
    // toolbar starts at 84, so a corner at 90 with a reach of 17 counts, and the toolbar has to
    // clear it by 17px instead of 8.
    if (x + reach > right - SIZE.width && x - reach < right) tops.push(y - reach);
  }
  // Limits for the lower edge, from the top of the stage. The first is 92 + 42 = 134, which leaves
  // the whole toolbar below the top controls. On an 800px stage the second is 665, and measured
  // from the middle the two become -266 and 265.
  const [highest, lowest] = [TOP_BAR_PX + SIZE.height, stage.height - PANEL_PX];
  const bottom = clamp(Math.min(...tops), highest - stage.height / 2, lowest - stage.height / 2);
  return { right, bottom };
}

/** The buttons above the selected drawings. They stay upright when the picture is turned. */
export function SelectionToolbar({ editor, frame }: SelectionToolbarProps) {
  // Takes the whole view, because the placement depends on its size, zoom and position alike.
  const view = useView((view) => view);
  // Links the layer button to its menu: the browser opens the popover whose id the button names.
  const menuId = useId();
  const menu = useRef<HTMLDivElement>(null);
  const { right, bottom } = placeToolbar(view, frame);
  return (
    <div
      className={styles.toolbarAnchor}
      style={{ left: `calc(50% + ${right}px)`, top: `calc(50% + ${bottom}px)` }}
      data-testid="image-edit-doodle-selection-toolbar-anchor"
    >
      <div
        className={styles.toolbar}
        role="toolbar"
        aria-label="Selected doodle actions"
        data-testid="image-edit-doodle-selection-toolbar"
        onPointerDown={(event) => event.stopPropagation()}
        onDoubleClick={(event) => event.stopPropagation()}
      >
        <IconButton
          label="Duplicate selected doodle"
          testId="image-edit-doodle-selection-duplicate"
          onClick={() => duplicateDoodleSelection(editor)}
        >
          <Copy size={ICON} aria-hidden />
        </IconButton>
        <IconButton
          label="Delete selected doodle"
          testId="image-edit-doodle-selection-delete"
          className={styles.delete}
          onClick={() => deleteDoodleSelection(editor)}
        >
          <Trash2 size={ICON} aria-hidden />
        </IconButton>
        <IconButton
          label="Move selected doodle layer"
          testId="image-edit-doodle-selection-move"
          className={styles.layers}
          aria-haspopup="menu"
          popoverTarget={menuId}
        >
          <Layers size={ICON} aria-hidden />
        </IconButton>
        <PopupMenu
          ref={menu}
          id={menuId}
          aria-label="Layer order"
          className={styles.layerMenu}
          data-testid="image-edit-doodle-layer-menu"
        >
          {LAYER_MOVES.map(({ move, label, Icon }) => (
            <MenuItem
              key={move}
              role="menuitem"
              testId={`image-edit-doodle-layer-${move}`}
              icon={<Icon size={ICON} aria-hidden />}
              onClick={() => {
                // A click inside a popover doesn't dismiss it as one outside does, so the menu is
                // closed here.
                menu.current?.hidePopover();
                // The selection stays as it is, so the same drawings can be moved again.
                changeDoodleLayerOrder(editor, move);
              }}
            >
              {label}
            </MenuItem>
          ))}
        </PopupMenu>
      </div>
    </div>
  );
}
