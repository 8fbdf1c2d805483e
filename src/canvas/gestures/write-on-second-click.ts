import type { MouseEvent, PointerEvent } from 'react';
import { canvas, isOnlySelected } from '../../document/store.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { giveKeysTo } from '../focus/card-focus.ts';
import { writeOn } from '../focus/prompt-cursor.ts';

type Field = HTMLTextAreaElement;

const isWriting = (field: Field) => document.activeElement === field;

const nodeOf = (field: Field) =>
  field.closest<HTMLElement>('[data-node-id]')?.dataset.nodeId as string;

const isSelectedAlone = (field: Field) => isOnlySelected(canvas.getState(), nodeOf(field));

let pressed: Field | undefined;

/**
 * The handlers of a text field that fills its card. The first click selects the card, and a drag moves
 * it; a click on the selected card puts the cursor where the pointer is.
 */
export const writeOnSecondClick = {
  onPointerDown(event: PointerEvent<Field>) {
    const field = event.currentTarget;
    if (isWriting(field)) event.stopPropagation();
    pressed = isSelectedAlone(field) ? field : undefined;
  },
  onMouseDown(event: MouseEvent<Field>) {
    if (isWriting(event.currentTarget)) return;
    event.preventDefault();
    giveKeysTo(event.currentTarget);
  },
  onClick(event: MouseEvent<Field>) {
    const field = event.currentTarget;
    const wasDragged = useGestures.getState().suppressedChromeNodeIds.includes(nodeOf(field));
    if (isWriting(field) || wasDragged || !isSelectedAlone(field)) return;
    if (pressed !== field) return correctByNextKey(field);
    const caret = document.caretPositionFromPoint(event.clientX, event.clientY);
    field.focus({ preventScroll: true });
    if (caret?.offsetNode === field) field.setSelectionRange(caret.offset, caret.offset);
  },
};

/** Whoever has just clicked on words means them with Backspace, and not their card. */
function correctByNextKey(field: Field) {
  const waiting = new AbortController();
  const { signal } = waiting;
  const onKey = ({ key }: KeyboardEvent) => {
    waiting.abort();
    if (key === 'Backspace' && field.value && isSelectedAlone(field)) writeOn(field);
  };
  window.addEventListener('keydown', onKey, { capture: true, signal });
  window.addEventListener('pointerdown', () => waiting.abort(), { capture: true, signal });
}
