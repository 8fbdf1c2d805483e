import { clamp } from '../../../shared/clamp.ts';
import { getNodeWidth } from '../../document/places/node-size.ts';
import { LEAST_WIDTH, MOST_WIDTH } from '../../document/places/resize-nodes.ts';
import { canvas } from '../../document/store.ts';
import { ARROWS, stepOf } from '../../ui/arrow-keys.ts';
import { screenPointOf } from '../surface/surface-element.ts';
import { followPointer } from './follow-pointer.ts';

export const resizedWidth = (startWidth: number, draggedBy: number, zoom: number) =>
  clamp(startWidth + draggedBy / zoom, LEAST_WIDTH, MOST_WIDTH);

/** Only the card's own style follows the pointer; the canvas hears of the width once it is chosen. */
export function startResizing(event: PointerEvent, id: string) {
  event.preventDefault();
  const card = (event.target as Element).closest<HTMLElement>('[data-testid="canvas-node-card"]');
  const node = canvas.getNode(id);
  if (event.button !== 0 || !card || !node) return;
  const start = screenPointOf(event);
  const startWidth = getNodeWidth(node);
  let customWidth: number | undefined;

  card.dataset.resizing = 'true';
  followPointer(event, {
    move({ x }) {
      // A mere press chooses no width.
      if (x === start.x && customWidth === undefined) return;
      customWidth = resizedWidth(startWidth, x - start.x, canvas.getState().viewport.zoom);
      card.style.width = `${customWidth}px`;
    },
    end() {
      delete card.dataset.resizing;
      if (customWidth !== undefined) canvas.edit({ kind: 'patch', id, patch: { customWidth } });
    },
  });
}

/** The same by the arrow keys; one press after the other is one step. */
export function resizeByKey(event: KeyboardEvent, id: string) {
  const arrow = ARROWS[event.key];
  const node = canvas.getNode(id);
  if (!arrow || !node) return;
  event.preventDefault();
  const { zoom } = canvas.getState().viewport;
  const customWidth = resizedWidth(getNodeWidth(node), (arrow.x + arrow.y) * stepOf(event), zoom);
  canvas.edit({ kind: 'patch', id, patch: { customWidth } }, `resize-keys:${id}`);
}
