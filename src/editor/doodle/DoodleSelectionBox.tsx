/*
 * Draws the frame of the selection and turns presses and arrow keys on it into changes. The
 * surface inside moves the selection, the top-left handle turns it and the bottom-right one
 * resizes it. Both handles share one component: it obtains the changes for a snapshot, and the
 * change and nudge functions passed to it pick which one to apply. Sizes are in pixels of the
 * picture at 100 %, so lengths meant for the screen are divided by the view's scale.
 */
import { MoveDiagonal2, RotateCw } from 'lucide-react';
import { type CSSProperties, type KeyboardEvent, type PointerEvent, useState } from 'react';
import unseen from '../../ui/unseen.module.css';
import { createArrowGesture } from '../arrow-gesture.ts';
import { useEditor, useView } from '../editor-context.tsx';
import type { Point } from '../view-layout.ts';
import type { EditorView } from '../view-state.ts';
import { startPointerGesture } from './doodle-gesture.ts';
import styles from './doodle-grips.module.css';
import { selectedText } from './doodle-state.ts';
import { createSelectionChanges } from './handle-drags.ts';
import { moveSelection } from './move-selection.ts';
import { picturePointAt, pictureToScreen } from './picture-space.ts';
import { placesIn, type SelectionFrame } from './selection.ts';

type Changes = NonNullable<ReturnType<typeof createSelectionChanges>>;

/**
 * One arrow step turns by 1 degree or grows by 2 %. With Shift it is 15 times that: 15 degrees or
 * 30 %.
 */
const DEGREES = 1;
const GROWTH = 0.02;
const SHIFT_FACTOR = 15;

/** The box around the selected drawings, which moves, turns and resizes them. */
export function DoodleSelectionBox({ frame }: { frame: SelectionFrame }) {
  const editor = useEditor();
  const view = useView((view) => view);
  const { displaySize, viewScale } = view;

  function move(event: PointerEvent) {
    // The start is a point on the picture, not on the screen. If there is none, no move begins.
    const start = picturePointAt(editor, event);
    if (event.button !== 0 || !start) return;
    // Read at the press, so the gesture knows which text was selected when it began.
    const text = selectedText(editor);
    startPointerGesture(editor, event, { outlastsPinch: true }, (gesture) =>
      moveSelection(editor, gesture, start, text),
    );
  }

  const { middle: center, onPicture } = placesIn(frame, displaySize);
  const corner = pictureToScreen(view, onPicture({ x: 1, y: 1 }));
  const middle = pictureToScreen(view, center);
  const { width, height, handlesOut } = boxOf(frame, view);
  // Picks the resize cursor by the diagonal as it appears on screen, with y growing downwards.
  // From a middle of (100, 100) to a corner of (150, 130) the product is 50 × 30, so it falls.
  // After a quarter turn the corner is at (70, 150), the product is negative and the other cursor
  // is used.
  const isFalling = (corner.x - middle.x) * (corner.y - middle.y) > 0;
  return (
    <div
      className={styles.selection}
      style={
        {
          left: frame.x * displaySize.width,
          top: frame.y * displaySize.height,
          width,
          height,
          rotate: `${frame.rotation}deg`,
          scale: frame.isMirrored ? '-1 1' : undefined,
          '--pixel': 1 / viewScale,
          '--out': handlesOut,
        } as CSSProperties
      }
      data-testid="image-edit-doodle-selection-box"
    >
      <div
        className={styles.moveSurface}
        aria-hidden
        data-testid="image-edit-doodle-selection-move-surface"
        onPointerDown={move}
        onDoubleClick={(event) => event.stopPropagation()}
      />
      <Handle
        label="Rotate selected doodle"
        corner="top-left"
        testId="image-edit-doodle-selection-rotate-top-left"
        cursor="grab"
        change={(changes, from, to) => changes.turnTo(from, to)}
        nudge={(changes, { x, y }, factor) => changes.turn((x || y) * factor * DEGREES)}
      >
        <RotateCw size={14} aria-hidden />
      </Handle>
      <Handle
        label="Resize selected doodle"
        corner="bottom-right"
        testId="image-edit-doodle-selection-resize-bottom-right"
        cursor={isFalling ? 'nwse-resize' : 'nesw-resize'}
        change={(changes, _, to, isFree) => changes.resizeTo(to, isFree)}
        nudge={(changes, { x, y }, factor) => {
          // Right and down enlarge, left and up shrink. An arrow of -1 gives 0.98, or 0.7 with
          // Shift, so the factor stays above zero.
          const growth = 1 + (x || y) * factor * GROWTH;
          return changes.scale(growth, growth);
        }}
      >
        <MoveDiagonal2 size={14} aria-hidden />
      </Handle>
    </div>
  );
}

const MIN_SIZE_PX = 8;
/** The least distance between the handles, so that there is room to grab the box itself. */
const MIN_REACH_PX = 44;

/**
 * The size of the box in pixels of the picture at 100 %, and the distance of the handles from its
 * corners.
 */
export function boxOf(frame: SelectionFrame, { displaySize, viewScale }: EditorView) {
  // A perfectly straight line has no height or width of its own, and the minimum still leaves a
  // box that can be grabbed.
  const width = Math.max(MIN_SIZE_PX, frame.width * displaySize.width);
  const height = Math.max(MIN_SIZE_PX, frame.height * displaySize.height);
  // Half of what the longer side lacks goes to each end. At a scale of 1, a box of 20 by 10 gives
  // (44 - 20) / 2 = 12; at a scale of 2 the reach is 22, which leaves 1. From a longer side of 44
  // screen pixels on, it is 0.
  const handlesOut = Math.max(0, (MIN_REACH_PX / viewScale - Math.max(width, height)) / 2);
  return { width, height, handlesOut };
}

interface HandleProps {
  label: string;
  corner: 'top-left' | 'bottom-right';
  testId: string;
  cursor: string;
  /**
   * Both points are on the picture: where the drag began and where the pointer is now. isFree
   * tells whether Shift is held.
   */
  change(changes: Changes, from: Point, to: Point, isFree: boolean): ReturnType<Changes['turn']>;
  nudge(changes: Changes, arrow: Point, factor: number): ReturnType<Changes['turn']>;
  children: React.ReactNode;
}

/** A handle that is moved by the pointer or the arrow keys. */
function Handle({ label, corner, testId, cursor, change, nudge, children }: HandleProps) {
  const editor = useEditor();
  // Made once and kept, so a held key continues the same gesture across renders. It also keeps the
  // nudge of the first render, which therefore must rely on nothing but its arguments.
  const [keys] = useState(() =>
    createArrowGesture(editor.session, (snapshot, arrow, { shiftKey }: KeyboardEvent) => {
      const changes = createSelectionChanges(editor, snapshot);
      return changes && nudge(changes, arrow, shiftKey ? SHIFT_FACTOR : 1);
    }),
  );
  function drag(event: PointerEvent) {
    const from = picturePointAt(editor, event);
    const { snapshot } = editor.session.store.getState();
    // Built once, from the snapshot at the press. Later moves are measured from there, so they
    // replace one another instead of adding up.
    const changes = createSelectionChanges(editor, snapshot);
    if (event.button !== 0 || !from || !changes) return;
    startPointerGesture(editor, event, {}, ({ show }) => ({
      follow(events) {
        // The result depends just on the start and the latest position, so earlier events of the
        // batch can be skipped.
        const event = events.at(-1) as globalThis.PointerEvent;
        const to = picturePointAt(editor, event);
        if (to) show(change(changes, from, to, event.shiftKey));
      },
    }));
  }
  const words = corner === 'top-left' ? 'Top-left corner' : 'Bottom-right corner';
  return (
    <button
      type="button"
      className={styles.handle}
      style={{ cursor }}
      data-corner={corner}
      aria-label={label}
      aria-keyshortcuts="ArrowLeft ArrowRight ArrowUp ArrowDown"
      data-testid={testId}
      onPointerDown={drag}
      {...keys}
    >
      {children}
      <span className={unseen.unseen} data-testid={`image-edit-doodle-selection-corner-${corner}`}>
        {words}
      </span>
    </button>
  );
}
