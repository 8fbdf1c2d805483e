import { type KeyboardEvent, useEffect, useState } from 'react';
import { ARROWS, stepOf } from '../../ui/arrow-keys.ts';
import { type Editor, useEditor, useEscape } from '../editor-context.tsx';
import type { Point } from '../view-layout.ts';
import { startDoodleGesture } from './doodle-gesture.ts';
import { doodlesOf, isErasingPixels, selectedText, useDoodles } from './doodle-state.ts';
import { beginDrawing } from './drawing.ts';
import { clampToVisible, fromMiddle, pictureToScreen } from './picture-space.ts';

const PRESSING_KEYS = ['Enter', ' '];
/** The step of a short press, in pixels. A held key makes larger steps. */
const FINE_STEP_PX = 2;
/** The width of the controls that cover an enlarged picture at its edges. */
const COVERED_PX = 140;

/**
 * The keyboard's way to use the drawing tools: the arrow keys move a pen, Enter sets it down and lifts
 * it.
 */
export function useKeyPen() {
  const editor = useEditor();
  const [pen] = useState(() => createKeyPen(editor));
  const isTaken = useDoodles(
    ({ keyPen, isReachedByKeys, selectedIds }) =>
      keyPen !== undefined || (isReachedByKeys && selectedIds.length > 0),
  );
  useEscape(isTaken, pen.putAway);
  useEffect(() => pen.lift, [pen]);
  return pen;
}

function createKeyPen(editor: Editor) {
  const doodles = doodlesOf(editor);
  let drawing: ReturnType<typeof startDoodleGesture> | undefined;
  /**
   * All held arrow keys: two of them move the pen diagonally, though the browser repeats only the last
   * one.
   */
  const heldArrows = new Set<string>();

  function show(place: Point) {
    doodles.setState({ keyPen: { place, isDown: drawing !== undefined } });
  }

  /** The event that a pointer at this place would send. */
  function eventAt(place: Point) {
    const view = editor.view.getState();
    const picture = view.previewCanvas?.getBoundingClientRect() ?? new DOMRect();
    const { x, y } = pictureToScreen(view, place);
    return new PointerEvent('pointermove', {
      clientX: picture.x + picture.width / 2 + x - view.frameOffset.x,
      clientY: picture.y + picture.height / 2 + y - view.frameOffset.y,
    });
  }

  function press(place: Point) {
    drawing = startDoodleGesture(
      editor,
      { isNewPicture: true },
      (gesture) => beginDrawing(editor, gesture, eventAt(place), place),
      () => {
        drawing = undefined;
        show(doodles.getState().keyPen?.place ?? place);
      },
    );
    show(place);
  }

  function lift() {
    const { keyPen } = doodles.getState();
    const ended = drawing;
    drawing = undefined;
    heldArrows.clear();
    if (keyPen) show(keyPen.place);
    ended?.end();
  }

  function move(from: Point, by: Point) {
    const { view } = editor;
    const before = view.getState();
    const { x, y } = pictureToScreen(before, from);
    const wanted = { x: x + by.x, y: y + by.y };
    const free = clampToVisible(before, wanted, COVERED_PX);
    // Near the edge of the window, an enlarged picture moves under the pen.
    view.setPan({ x: before.pan.x + free.x - wanted.x, y: before.pan.y + free.y - wanted.y });
    const after = view.getState();
    const met = {
      x: wanted.x + after.pan.x - before.pan.x,
      y: wanted.y + after.pan.y - before.pan.y,
    };
    const place = fromMiddle(after, clampToVisible(after, met));
    drawing?.follow([eventAt(place)]);
    show(place);
  }

  return {
    lift,

    /**
     * What Escape does, one thing at a time: it cancels the drawing, then clears the selection, then
     * hides the pen.
     */
    putAway() {
      const { keyPen, selectedIds, surface } = doodles.getState();
      const cancelled = drawing;
      drawing = undefined;
      cancelled?.cancel();
      if (cancelled && keyPen) return show(keyPen.place);
      if (selectedIds.length === 0) return doodles.setState({ keyPen: undefined });
      doodles.setState({ selectedIds: [] });
      // The focused handle may have disappeared with the selection.
      surface?.focus({ preventScroll: true });
    },

    releaseKey: ({ key }: KeyboardEvent) => heldArrows.delete(key),

    /** Handles a key. Answers whether it was one for the pen. */
    takeKey(event: KeyboardEvent) {
      const { key, shiftKey, ctrlKey, metaKey, altKey, repeat } = event;
      const { keyPen, tool, selectedIds } = doodles.getState();
      if (ctrlKey || metaKey || altKey) return false;
      const isErasing = isErasingPixels(editor);
      if (ARROWS[key]) {
        // The arrow keys move the selection, if there is one.
        if (!keyPen || (!drawing && !isErasing && selectedIds.length > 0)) return false;
        heldArrows.add(key);
        const step = repeat || shiftKey ? stepOf(event) : FINE_STEP_PX;
        const by = { x: 0, y: 0 };
        for (const held of heldArrows) {
          by.x += step * (ARROWS[held]?.x ?? 0);
          by.y += step * (ARROWS[held]?.y ?? 0);
        }
        move(keyPen.place, by);
        return true;
      }
      if (!PRESSING_KEYS.includes(key)) return false;
      if (!drawing && !isErasing && (tool === 'text' || selectedText(editor))) return false;
      if (repeat) return true;
      if (drawing) lift();
      else if (keyPen) press(keyPen.place);
      else show(fromMiddle(editor.view.getState(), { x: 0, y: 0 }));
      return true;
    },
  };
}
