import { clamp } from '../../../shared/clamp.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { LEAST_WIDTH, MOST_WIDTH } from '../../document/places/resize-nodes.ts';
import { canvas } from '../../document/store.ts';
import { ARROWS, stepOf } from '../../ui/arrow-keys.ts';
import { followPointer } from '../surface/follow-pointer.ts';
import { screenPointOf } from '../surface/surface-element.ts';

export const resizedWidth = (startWidth: number, draggedBy: number, zoom: number) =>
  clamp(startWidth + draggedBy / zoom, LEAST_WIDTH, MOST_WIDTH);

/** The width that a card is drawn with. That of a trim depends on its source. */
function drawnWidth(node: WorkflowNode) {
  const { left, right } = getNodeBox(node, canvas.getNodeIndex());
  return right - left;
}

/**
 * Resizes a card with the pointer. Until the release, only the element's style changes, not the stored
 * node.
 */
export function startResizing(event: PointerEvent, id: string) {
  const card = (event.target as Element).closest<HTMLElement>('[data-testid="canvas-node-card"]');
  const node = canvas.getNode(id);
  if (event.button !== 0 || !card || !node) return;
  const start = screenPointOf(event);
  const startWidth = drawnWidth(node);
  let customWidth: number | undefined;

  card.dataset.resizing = 'true';
  followPointer(event, {
    move({ x }) {
      customWidth = resizedWidth(startWidth, x - start.x, canvas.getState().viewport.zoom);
      card.style.width = `${customWidth}px`;
    },
    end() {
      delete card.dataset.resizing;
      if (customWidth !== undefined) canvas.edit({ kind: 'patch', id, patch: { customWidth } });
    },
  });
}

/** Resizes a card by the arrow keys. Several presses in a row are one undo step. */
export function resizeByKey(event: KeyboardEvent, id: string) {
  const arrow = ARROWS[event.key];
  const node = canvas.getNode(id);
  if (!arrow || !node) return;
  event.preventDefault();
  const { zoom } = canvas.getState().viewport;
  const customWidth = resizedWidth(drawnWidth(node), (arrow.x + arrow.y) * stepOf(event), zoom);
  canvas.edit({ kind: 'patch', id, patch: { customWidth } }, `resize-keys:${id}`);
}
