import type { CanvasChange } from '../../document/document.ts';
import { moveToNearestRoom } from '../../document/places/free-place.ts';
import { canvas } from '../../document/store.ts';
import { revealNodes } from './focus.ts';

/**
 * Adds nodes as near to their places as they can be without covering others, selects them, and brings them
 * into view.
 */
export function putOnCanvas({
  nodes,
  ...change
}: Extract<CanvasChange, { kind: 'add' | 'add-copies' }>) {
  const placed = moveToNearestRoom(nodes, canvas.getState().nodes);
  canvas.edit({ ...change, nodes: placed });
  canvas.select(placed.map(({ id }) => id));
  revealNodes(placed);
}
