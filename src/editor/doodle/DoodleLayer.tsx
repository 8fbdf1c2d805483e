/*
 * Holds two canvases, one for erased parts and one for drawings, and hands both to the overlay.
 * React renders just their attributes. The upper one takes presses for the doodle tool and for the
 * pixel eraser, which counts as in use only within the background tool. Changing the editor's tool
 * ends any doodle editing, so no half-finished state is carried into another tool.
 */
import { useEffect, useRef } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useEdit, useEditor } from '../editor-context.tsx';
import { eraserCursor } from './cursors.ts';
import { endDoodleEditing } from './doodle-edits.ts';
import styles from './doodle-layer.module.css';
import { startDoodleOverlay } from './doodle-overlay.ts';
import { doodlesOf, useDoodles } from './doodle-state.ts';
import { DOODLE_TOOLS } from './doodle-tools.ts';
import { handleDoodlePointerDown } from './drawing.ts';
import { keepFocus } from './keep-focus.ts';
import { useSelectionKeys } from './selection-keys.ts';

/**
 * The layer that shows drawings and erased parts over the picture. While a drawing tool is chosen, it
 * also takes the pointer.
 */
export function DoodleLayer() {
  const editor = useEditor();
  const holes = useRef<HTMLCanvasElement>(null);
  const drawing = useRef<HTMLCanvasElement>(null);
  useEffect(() => {
    if (!holes.current || !drawing.current) return;
    // Shares the drawing canvas through the doodle state, so that code outside this component can
    // reach it.
    doodlesOf(editor).setState({ surface: drawing.current });
    // What the overlay returns is the effect's cleanup, run on unmounting or when the editor
    // changes.
    return startDoodleOverlay(holes.current, drawing.current, editor);
  }, [editor]);
  useEffect(
    () =>
      editor.session.store.subscribe(({ activeTool }, before) => {
        // The store reports all its changes, including edits made while drawing. Without this
        // check, each of them would end the editing in progress.
        if (activeTool === before.activeTool) return;
        endDoodleEditing(editor);
        doodlesOf(editor).setState(({ pixelEraser }) => ({
          pixelEraser: { ...pixelEraser, isOn: false },
        }));
      }),
    [editor],
  );

  const keys = useSelectionKeys();
  const activeTool = useEdit((edit) => edit.activeTool);
  // Both conditions are needed: the flag alone could still be on in the render between a change of
  // tool and the subscription above switching it off.
  const isErasing = useDoodles(
    ({ pixelEraser }) => pixelEraser.isOn && activeTool === 'remove-background',
  );
  const isInHand = isErasing || activeTool === 'doodle';
  // The canvas is a tab stop just when keys have something to act on: the text tool, or a
  // selection. Otherwise it gets a tabIndex of -1 and Tab passes it by.
  const takesKeys = useDoodles(
    ({ tool, selectedIds }) =>
      activeTool === 'doodle' && (tool === 'text' || selectedIds.length > 0),
  );
  const cursor = useDoodles(({ tool, settings, color, pixelEraser }) =>
    isErasing
      ? eraserCursor(pixelEraser.size)
      : DOODLE_TOOLS.find(({ id }) => id === tool)?.cursor(settings, color),
  );
  const objectCounts = useEdit(
    useShallow(({ snapshot: { doodleObjects, pixelEraseStrokes } }) => ({
      'data-object-count': doodleObjects.length,
      'data-stroke-count': doodleObjects.filter(({ kind }) => kind === 'stroke').length,
      'data-pixel-erase-count': pixelEraseStrokes.length,
    })),
  );
  const handCounts = useDoodles(
    useShallow(({ pendingEraseIds, selectedIds }) => ({
      'data-pending-count': pendingEraseIds.length,
      'data-selected-count': selectedIds.length,
    })),
  );
  return (
    <>
      <canvas
        ref={holes}
        aria-hidden
        hidden={objectCounts['data-pixel-erase-count'] === 0}
        data-testid="image-edit-pixel-erasures"
      />
      <canvas
        ref={drawing}
        className={styles.drawing}
        style={{ cursor }}
        data-in-hand={isInHand || undefined}
        aria-label={isErasing ? 'Erase image pixels' : 'Draw on image'}
        aria-hidden={!isInHand}
        tabIndex={takesKeys ? 0 : -1}
        data-testid="image-edit-drawing-canvas"
        {...objectCounts}
        {...handCounts}
        onPointerDown={(event) => {
          if (isInHand) handleDoodlePointerDown(editor, event);
        }}
        // The press may have opened a text field, which should keep the focus.
        {...keepFocus}
        // Two quick dots must not reset the zoom as a double click does.
        onDoubleClick={(event) => event.stopPropagation()}
        {...keys}
        onFocus={({ currentTarget }) =>
          doodlesOf(editor).setState({ isReachedByKeys: currentTarget.matches(':focus-visible') })
        }
        onBlur={() => {
          doodlesOf(editor).setState({ isReachedByKeys: false });
          // This onBlur comes after the spread of keys and so replaces the one in there, which
          // therefore has to be called by hand.
          keys.onBlur();
        }}
      />
    </>
  );
}
