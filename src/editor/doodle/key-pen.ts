import { type KeyboardEvent, useEffect, useState } from 'react';
import { clamp } from '../../../shared/clamp.ts';
import { ARROWS, stepOf } from '../../ui/arrow-keys.ts';
import { type Editor, useEditor, useEscape } from '../editor-context.tsx';
import type { Point } from '../view-layout.ts';
import { doodlesOf, isErasingPixels, selectedText, useDoodles } from './doodle-state.ts';
import { beginDrawing } from './drawing.ts';
import { startDrawing } from './hold.ts';
import { fromMiddle } from './picture-space.ts';

const PRESSING_KEYS = ['Enter', ' '];

/** Whatever a pointer does on the picture, the arrow keys do as well: Enter sets the pen down and lifts it. */
export function useKeyPen() {
  const editor = useEditor();
  const [pen] = useState(() => createKeyPen(editor));
  const isTaken = useDoodles(({ keyPen }) => keyPen !== undefined);
  useEscape(isTaken, pen.putAway);
  useEffect(() => pen.lift, [pen]);
  return pen;
}

function createKeyPen(editor: Editor) {
  const doodles = doodlesOf(editor);
  let drawing: ReturnType<typeof startDrawing> | undefined;

  function show(place: Point) {
    doodles.setState({ keyPen: { place, isDown: drawing !== undefined } });
  }

  /** As a pointer there would report it. */
  function eventAt({ x, y }: Point) {
    const { previewCanvas, frameOffset } = editor.view.getState();
    const picture = previewCanvas?.getBoundingClientRect() ?? new DOMRect();
    return new PointerEvent('pointermove', {
      clientX: picture.x + picture.width / 2 + x - frameOffset.x,
      clientY: picture.y + picture.height / 2 + y - frameOffset.y,
    });
  }

  function press(place: Point) {
    const start = fromMiddle(editor.view.getState(), place);
    drawing = startDrawing(
      editor,
      { isNewPicture: true },
      (gesture) => beginDrawing(editor, gesture, eventAt(place), start),
      () => {
        drawing = undefined;
        show(place);
      },
    );
    show(place);
  }

  function lift() {
    const { keyPen } = doodles.getState();
    const ended = drawing;
    drawing = undefined;
    if (keyPen) show(keyPen.place);
    ended?.end();
  }

  function move({ x, y }: Point, by: Point) {
    const { contentWidth, contentHeight } = editor.view.getState().zoomLayout;
    const place = {
      x: clamp(x + by.x, -contentWidth / 2, contentWidth / 2),
      y: clamp(y + by.y, -contentHeight / 2, contentHeight / 2),
    };
    drawing?.follow([eventAt(place)]);
    show(place);
  }

  return {
    lift,

    /** What it has begun is taken back; otherwise it is out of the way. */
    putAway() {
      const { keyPen } = doodles.getState();
      const cancelled = drawing;
      drawing = undefined;
      cancelled?.cancel();
      if (cancelled && keyPen) show(keyPen.place);
      else doodles.setState({ keyPen: undefined });
    },

    /** Answers whether the key was meant for it. */
    takeKey(event: KeyboardEvent) {
      const { key, ctrlKey, metaKey, altKey, repeat } = event;
      const { keyPen, tool, selectedIds } = doodles.getState();
      if (ctrlKey || metaKey || altKey) return false;
      const isErasing = isErasingPixels(editor);
      const arrow = ARROWS[key];
      if (arrow) {
        // What is selected is moved by them.
        if (!keyPen || (!drawing && !isErasing && selectedIds.length > 0)) return false;
        const step = stepOf(event);
        move(keyPen.place, { x: arrow.x * step, y: arrow.y * step });
        return true;
      }
      if (!PRESSING_KEYS.includes(key)) return false;
      if (!drawing && !isErasing && (tool === 'text' || selectedText(editor))) return false;
      if (repeat) return true;
      if (drawing) lift();
      else if (keyPen) press(keyPen.place);
      else show({ x: 0, y: 0 });
      return true;
    },
  };
}
