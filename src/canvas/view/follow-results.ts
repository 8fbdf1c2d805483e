import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { type CanvasState, canvas } from '../../document/store.ts';
import { followFromHere, isInSight, revealNodes, revealWithPanel } from './focus.ts';
import { panelAside } from './prompt-panel.ts';

/** A press on "Generate" may become a double one, which must not meet something else. */
const DOUBLE_PRESS_MS = 400;

/**
 * Keeps the selected card in view, with its panel, while it becomes taller for its order and for the result. Once
 * somebody has moved the view, it stays.
 */
export function followResults() {
  let next: ReturnType<typeof setTimeout> | undefined;
  let follow = followFromHere();
  /** How far the card has pushed its panel down since it was shown. */
  let pushed = 0;
  const begin = () => {
    clearTimeout(next);
    follow = followFromHere();
    pushed = 0;
  };
  const show = () => {
    const node = selectedOf(canvas.getState());
    if (node && isInSight([node])) {
      follow(() => (pushed > 0 ? revealWithPanel(node, pushed) : revealNodes([node])));
    }
    pushed = 0;
  };
  const unsubscribe = canvas.subscribe((state, before) => {
    if (state.selectedNodeIds !== before.selectedNodeIds) begin();
    if (state.nodes === before.nodes || state.selectedNodeIds.length !== 1) return;
    const node = selectedOf(state);
    const last = selectedOf({ ...state, nodes: before.nodes });
    if (!node || !last || node === last) return;
    if (node.status !== last.status && !isNodeAtWork(last)) begin();
    const growth = heightOf(node, state) - heightOf(last, before);
    const isOrdered = node.status === 'loading' && last.status !== 'loading';
    if (!hasNewShape(node, last) && !(isOrdered && growth > 0)) return;
    if (panelAside.cardId !== node.id) pushed += growth;
    clearTimeout(next);
    if (isOrdered) next = setTimeout(show, DOUBLE_PRESS_MS);
    else show();
  });
  return () => {
    clearTimeout(next);
    unsubscribe();
  };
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
