import type { MouseEvent, PointerEvent } from 'react';
import { canvas, isOnlySelected } from '../../document/store.ts';
import { useGestures } from '../activity/gesture-store.ts';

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
    (document.activeElement as HTMLElement | null)?.blur();
  },
  onClick(event: MouseEvent<Field>) {
    const field = event.currentTarget;
    const wasDragged = useGestures.getState().suppressedChromeNodeIds.includes(nodeOf(field));
    if (isWriting(field) || pressed !== field || wasDragged || !isSelectedAlone(field)) return;
    const caret = document.caretPositionFromPoint(event.clientX, event.clientY);
    field.focus({ preventScroll: true });
    if (caret?.offsetNode === field) field.setSelectionRange(caret.offset, caret.offset);
  },
};
