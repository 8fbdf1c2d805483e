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
import { MenuItem } from '../../ui/menu-button.tsx';
import popupStyles from '../../ui/popup.module.css';
import { type Editor, useView } from '../editor-context.tsx';
import type { NormalizedRect } from '../model/geometry.ts';
import {
  changeDoodleLayerOrder,
  deleteDoodleSelection,
  duplicateDoodleSelection,
} from './doodle-edits.ts';
import styles from './doodle-grips.module.css';
import { toScreen } from './picture-space.ts';

const LAYER_MOVES = [
  { move: 'send-to-back', label: 'Send to back', Icon: ArrowDownToLine },
  { move: 'send-backward', label: 'Send backward', Icon: ArrowDown },
  { move: 'bring-forward', label: 'Bring forward', Icon: ArrowUp },
  { move: 'bring-to-front', label: 'Bring to front', Icon: ArrowUpToLine },
] as const;

const ICON = 16;
const SIZE = { width: 116, height: 40 };
const RAISED_PX = 8;

interface SelectionToolbarProps {
  editor: Editor;
  bounds: NormalizedRect;
}

/** Above what is selected, upright however the picture is turned. */
export function SelectionToolbar({ editor, bounds }: SelectionToolbarProps) {
  const view = useView((view) => view);
  const menuId = useId();
  const menu = useRef<HTMLDivElement>(null);
  const { x, y, width, height } = bounds;
  const corners = [
    ...[toScreen(view, { x, y }), toScreen(view, { x: x + width, y })],
    ...[toScreen(view, { x, y: y + height }), toScreen(view, { x: x + width, y: y + height })],
  ];
  const { stage } = view;
  const right = Math.max(...corners.map((corner) => corner.x));
  const top = Math.min(...corners.map((corner) => corner.y)) - RAISED_PX;
  return (
    <div
      className={styles.toolbarAnchor}
      style={{
        left: `calc(50% + ${clamp(right, SIZE.width - stage.width / 2, stage.width / 2)}px)`,
        top: `calc(50% + ${clamp(top, SIZE.height - stage.height / 2, stage.height / 2)}px)`,
      }}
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
        <div
          ref={menu}
          id={menuId}
          popover="auto"
          role="menu"
          aria-label="Layer order"
          className={`${popupStyles.popup} ${styles.layerMenu}`}
          data-testid="image-edit-doodle-layer-menu"
        >
          {LAYER_MOVES.map(({ move, label, Icon }) => (
            <MenuItem
              key={move}
              role="menuitem"
              testId={`image-edit-doodle-layer-${move}`}
              icon={<Icon size={ICON} aria-hidden />}
              onClick={() => {
                menu.current?.hidePopover();
                changeDoodleLayerOrder(editor, move);
              }}
            >
              {label}
            </MenuItem>
          ))}
        </div>
      </div>
    </div>
  );
}
