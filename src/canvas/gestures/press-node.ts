import type { MouseEvent } from 'react';
import { canvas, isNodeSelected } from '../../document/store.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { isTouchSelecting, useTouchMode } from '../activity/touch-mode.ts';
import { cardIdOf } from '../focus/card-focus.ts';
import { startMovingNodes } from './move-nodes.ts';

type Keys = Pick<PointerEvent, 'shiftKey' | 'metaKey'>;

const isPicking = (keys?: Keys) => keys?.shiftKey || keys?.metaKey || isTouchSelecting();

/** The buttons on a card that do their own work. Others, such as its name, are also for holding the card. */
const OWN_WORK = 'button:not([data-grip])';

/**
 * Handles a press on a card. With Shift or Meta it adds the node to the selection or removes it;
 * otherwise it selects the node and starts a drag.
 */
export function handleNodePointerDown(event: PointerEvent, id: string) {
  if (event.button !== 0 || (event.target as Element).closest(OWN_WORK)) return;
  const { selectedNodeIds } = canvas.getState();
  const isSelected = selectedNodeIds.includes(id);
  event.stopPropagation();
  if (isPicking(event)) {
    canvas.select(
      isSelected ? selectedNodeIds.filter((other) => other !== id) : [...selectedNodeIds, id],
      'individual',
    );
    return;
  }
  const pressed = isSelected ? selectedNodeIds : [id];
  canvas.select(pressed);
  // A drag moves all selected nodes; a click selects only this one.
  startMovingNodes(event, pressed, () => pressed.length > 1 && canvas.select([id]));
}

/**
 * Selects the card whose button was clicked, since the keys act on the selected cards. Not before the click has done
 * its work: a selected card looks different, and the button would go away from under the pointer. For the same
 * reason its panel stays closed. It could cover the button of the next card.
 */
export function selectCardOfButton({ target, nativeEvent }: MouseEvent) {
  const id = (target as Element).closest(OWN_WORK) && cardIdOf(target);
  if (!id || isPicking(nativeEvent)) return;
  setTimeout(() => {
    // The click may have led elsewhere, such as to a new card or into a dialog, but also to a question on the card.
    const isElsewhere = cardIdOf(document.activeElement) !== id;
    if (isElsewhere || isNodeSelected(canvas.getState(), id)) return;
    useGestures.setState({ suppressedChromeNodeIds: [id] });
    canvas.select([id]);
  });
}

/**
 * Shows the frame around the selected nodes once Shift is released. Before that it would cover nodes
 * that may be clicked next.
 */
export function framePickedNodes() {
  const listening = new AbortController();
  const update = (keys?: Keys) => {
    const { selectionDisplayMode } = canvas.getState();
    if (selectionDisplayMode === 'individual' && !isPicking(keys)) canvas.frameSelection();
  };
  // When the key is released in another window, the next pointer move shows that.
  for (const event of ['keyup', 'pointermove'] as const) {
    window.addEventListener(event, update, { passive: true, signal: listening.signal });
  }
  const unsubscribe = useTouchMode.subscribe(() => update());
  return () => {
    listening.abort();
    unsubscribe();
  };
}
