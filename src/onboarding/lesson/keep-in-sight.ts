/*
 * Waits until the viewport and the window have been still for a second, then reveals the taught
 * node if its centre is out of view. The returned function must be called to stop the timer and
 * both listeners.
 */
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { visibleBox } from '../../canvas/surface/surface-element.ts';
import { revealNodes } from '../../canvas/view/focus.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { canvas } from '../../document/store.ts';

const REST_MS = 1000;

/** Moves the node of the current step back into view, once the person has stopped moving the canvas. */
export function keepInSight(findTaught: () => WorkflowNode | undefined) {
  let rest: ReturnType<typeof setTimeout> | undefined;
  const lookLater = () => {
    clearTimeout(rest);
    rest = setTimeout(() => {
      // Looked up when the timer fires, so that a node added during the wait counts.
      const node = findTaught();
      if (node && !isInSight(node)) revealNodes([node]);
    }, REST_MS);
  };
  const unsubscribe = canvas.subscribe(({ viewport }, before) => {
    if (viewport !== before.viewport) lookLater();
  });
  window.addEventListener('resize', lookLater);
  // Checks once without any movement, in case the node starts out of view.
  lookLater();
  return () => {
    clearTimeout(rest);
    unsubscribe();
    window.removeEventListener('resize', lookLater);
  };
}

function isInSight(node: WorkflowNode) {
  const card = getNodeBox(node, canvas.getNodeIndex());
  const [x, y] = [(card.left + card.right) / 2, (card.top + card.bottom) / 2];
  const { left, top, right, bottom } = visibleBox();
  // A card from 100 to 300 has its centre at 200, so it counts as in sight when the box starts at
  // 150.
  return left < x && x < right && top < y && y < bottom;
}
