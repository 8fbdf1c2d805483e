import { canvas } from '../store.ts';
import { isTouchSelecting } from '../touch-mode.ts';
import { startMovingNodes } from './move-nodes.ts';

/** A press on a card: with Shift or Meta it picks nodes one by one, else it selects and drags. */
export function pressNode(event: PointerEvent, id: string) {
  if (event.button !== 0) return;
  const { selectedNodeIds } = canvas.getState();
  const isSelected = selectedNodeIds.includes(id);
  event.stopPropagation();
  if (event.shiftKey || event.metaKey || isTouchSelecting()) {
    canvas.select(
      isSelected ? selectedNodeIds.filter((other) => other !== id) : [...selectedNodeIds, id],
      'individual',
    );
    return;
  }
  const pressed = isSelected && selectedNodeIds.length > 1 ? selectedNodeIds : [id];
  canvas.select(pressed);
  startMovingNodes(event, pressed);
}
