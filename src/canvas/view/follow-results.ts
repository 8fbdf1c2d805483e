import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { type CanvasState, canvas } from '../../document/store.ts';
import { isCanvasCovered, isTextEntryTarget } from '../../ui/key-target.ts';
import { isDragging, useGestures } from '../activity/gesture-store.ts';
import { isInSight, revealNodes } from './focus.ts';

/**
 * Brings a selected card back into view whose new result is taller than the card was, unless somebody is busy
 * elsewhere.
 */
export const followResults = () =>
  canvas.subscribe((state, before) => {
    if (state.nodes === before.nodes || state.selectedNodeIds.length !== 1) return;
    const node = selectedOf(state);
    const last = selectedOf({ ...state, nodes: before.nodes });
    if (!node || !last || !hasNewShape(node, last)) return;
    if (isInSight([node]) && !isBusy()) revealNodes([node]);
  });

const selectedOf = ({ nodes, selectedNodeIds: [id = ''] }: CanvasState) =>
  indexNodes(nodes).get(id);

/** Whether a result has come, or its shape has been measured. Leafing to another one doesn't count. */
const hasNewShape = (node: WorkflowNode, last: WorkflowNode) =>
  node.status === 'success' &&
  (last.status !== 'success' ||
    (node.resultAspectRatio !== last.resultAspectRatio &&
      node.carouselIndex === last.carouselIndex));

function isBusy() {
  const gestures = useGestures.getState();
  const { activeElement } = document;
  const writesElsewhere =
    isTextEntryTarget(activeElement) && !activeElement?.closest('[data-canvas-world]');
  return gestures.isCanvasPanning || isDragging(gestures) || isCanvasCovered() || writesElsewhere;
}
