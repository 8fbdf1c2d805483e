import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { type CanvasState, canvas } from '../../document/store.ts';
import { isCanvasCovered, isTextEntryTarget } from '../../ui/key-target.ts';
import { isDragging, useGestures } from '../activity/gesture-store.ts';
import { isInSight, revealNodes, revealWithPanel } from './focus.ts';
import { panelAside } from './prompt-panel.ts';

/** A press on "Generate" may become a double one, which must not meet something else. */
const DOUBLE_PRESS_MS = 400;

/**
 * Brings a selected card back into view that has become taller, with its panel: for an order, or for the result.
 * It stays where it is while somebody is busy elsewhere.
 */
export function followResults() {
  let next: ReturnType<typeof setTimeout> | undefined;
  /** The card that waits to be shown, and how far it has pushed its panel down. */
  let waiting: { id: string; pushed: number } | undefined;
  const unsubscribe = canvas.subscribe((state, before) => {
    if (state.nodes === before.nodes || state.selectedNodeIds.length !== 1) return;
    const node = selectedOf(state);
    const last = selectedOf({ ...state, nodes: before.nodes });
    if (!node || !last || node === last) return;
    const growth = heightOf(node, state) - heightOf(last, before);
    const pushed = panelAside.cardId === node.id ? 0 : growth;
    if (hasNewShape(node, last)) {
      clearTimeout(next);
      show(node, waiting?.id === node.id ? waiting.pushed + pushed : pushed);
      waiting = undefined;
    } else if (growth > 0 && node.status === 'loading' && last.status !== 'loading') {
      clearTimeout(next);
      waiting = { id: node.id, pushed };
      next = setTimeout(() => {
        waiting = undefined;
        const now = selectedOf(canvas.getState());
        if (now?.id === node.id) show(now, pushed);
      }, DOUBLE_PRESS_MS);
    }
  });
  return () => {
    clearTimeout(next);
    unsubscribe();
  };
}

/** Shows a card that has pushed its panel down by so much. */
function show(node: WorkflowNode, pushed: number) {
  if (!isInSight([node]) || isBusy()) return;
  if (pushed > 0) revealWithPanel(node, pushed);
  else revealNodes([node]);
}

const selectedOf = ({ nodes, selectedNodeIds: [id = ''] }: CanvasState) =>
  indexNodes(nodes).get(id);

function heightOf(node: WorkflowNode, { nodes }: CanvasState) {
  const { top, bottom } = getNodeBox(node, indexNodes(nodes));
  return bottom - top;
}

/** Whether a result has come, or its shape has been measured. Leafing to another one doesn't count. */
const hasNewShape = (node: WorkflowNode, last: WorkflowNode) =>
  node.status === 'success' &&
  (last.status !== 'success' ||
    (node.resultAspectRatio !== last.resultAspectRatio &&
      node.carouselIndex === last.carouselIndex));

function isBusy() {
  const gestures = useGestures.getState();
  return (
    gestures.isCanvasPanning || isDragging(gestures) || isCanvasCovered() || isWritingElsewhere()
  );
}

/** Whether somebody has begun to write outside the canvas. An empty field only waits, as the assistant's does. */
function isWritingElsewhere() {
  const { activeElement } = document;
  if (!isTextEntryTarget(activeElement) || activeElement?.closest('[data-canvas-world]'))
    return false;
  const words = 'value' in activeElement! ? activeElement.value : activeElement?.textContent;
  return Boolean(words);
}
