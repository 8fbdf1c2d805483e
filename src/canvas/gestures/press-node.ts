import { canvas } from '../../document/store.ts';
import { isTouchSelecting, useTouchMode } from '../touch-mode.ts';
import { startMovingNodes } from './move-nodes.ts';

type Keys = Pick<PointerEvent, 'shiftKey' | 'metaKey'>;

const isPicking = (keys?: Keys) => keys?.shiftKey || keys?.metaKey || isTouchSelecting();

/** A press on a card: with Shift or Meta it picks nodes one by one, else it selects and drags. */
export function pressNode(event: PointerEvent, id: string) {
  if (event.button !== 0) return;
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
  // Whoever drags means them all, and whoever clicks this one.
  startMovingNodes(event, pressed, () => pressed.length > 1 && canvas.select([id]));
}

/** While nodes are picked, nothing may lie over them: their frame comes once the key is let go. */
export function framePickedNodes() {
  const listening = new AbortController();
  const update = (keys?: Keys) => {
    const { selectionDisplayMode } = canvas.getState();
    if (selectionDisplayMode === 'individual' && !isPicking(keys)) canvas.frameSelection();
  };
  // A key that is let go in another window is noticed with the next move.
  for (const event of ['keyup', 'pointermove'] as const) {
    window.addEventListener(event, update, { passive: true, signal: listening.signal });
  }
  const unsubscribe = useTouchMode.subscribe(() => update());
  return () => {
    listening.abort();
    unsubscribe();
  };
}
