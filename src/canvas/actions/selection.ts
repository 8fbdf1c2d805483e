import { canvas } from '../../document/store.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { cardIdOf, focusCard, focusedCardId } from '../focus/card-focus.ts';
import { readingOrder } from '../focus/reading-order.ts';
import { cancelPointers } from '../surface/follow-pointer.ts';
import type { CanvasAction } from './action.ts';

export const selectAll: CanvasAction = {
  id: 'select-all',
  label: 'Select All',
  shortcuts: ['Mod+A'],
  run: () => canvas.select(readingOrder(canvas.getState().nodes)),
};

export const clearSelection: CanvasAction = {
  id: 'clear-selection',
  label: 'Clear Selection',
  shortcuts: ['Escape'],
  run() {
    const { connection, selectionBox } = useGestures.getState();
    if (connection) return cancelPointers();
    // A selection box that is being drawn would select nodes again when it is released.
    if (selectionBox) cancelPointers();
    const { activeElement } = document;
    const cardId = cardIdOf(activeElement);
    // From the controls of a card, the key first leads back to the card.
    if (cardId && cardId !== focusedCardId() && activeElement?.matches(':focus-visible')) {
      return focusCard(cardId);
    }
    canvas.select([]);
  },
};
