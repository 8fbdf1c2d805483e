import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../model/node-index.ts';
import { getNodesBounds } from '../model/node-size.ts';
import { toScreen } from '../model/points.ts';
import { fitInView, panViewport } from '../model/viewport.ts';
import { type Connection, canvas } from '../store.ts';
import { contentBounds, visibleArea } from '../surface/surface-element.ts';
import { flyTo } from './fly-to.ts';

const NODE_HIGHLIGHT_MS = 1800;
const CONNECTION_HIGHLIGHT_MS = 2000;
/** Room for the connectors beside a node and its name. */
const REVEAL_MARGIN = 96;

/** Brings everything on the canvas into the part of the window that no panel covers. */
export function fitWorkflow() {
  const bounds = contentBounds();
  flyTo(bounds ? fitInView(bounds, visibleArea()) : { x: 0, y: 0, zoom: 1 });
}

function showNodes(ids: readonly string[]) {
  const { nodes } = canvas.getState();
  const shown = nodes.filter(({ id }) => ids.includes(id));
  flyTo(fitInView(getNodesBounds(shown, indexNodes(nodes)), visibleArea()));
}

/** Moves the view only when a part of the nodes would stay out of sight, and never closer. */
export function revealNodes(nodes: readonly WorkflowNode[]) {
  const { viewport } = canvas.getState();
  const bounds = getNodesBounds(nodes, indexNodes(nodes));
  const [start, end] = [
    toScreen({ x: bounds.left, y: bounds.top }, viewport),
    toScreen({ x: bounds.right, y: bounds.bottom }, viewport),
  ];
  const visible = visibleArea();
  const isWhole =
    start.x >= visible.left &&
    start.y >= visible.top &&
    end.x <= visible.right &&
    end.y <= visible.bottom;
  if (isWhole) return;
  const hasRoom =
    end.x - start.x + 2 * REVEAL_MARGIN <= visible.right - visible.left &&
    end.y - start.y + 2 * REVEAL_MARGIN <= visible.bottom - visible.top;
  if (!hasRoom) return flyTo(fitInView(bounds, visible, viewport.zoom));
  const dx = wayInside(start.x, end.x, visible.left, visible.right);
  flyTo(panViewport(viewport, dx, wayInside(start.y, end.y, visible.top, visible.bottom)));
}

/** No further than needed, so that what one was looking at stays in sight. */
const wayInside = (start: number, end: number, from: number, to: number) =>
  Math.max(from + REVEAL_MARGIN - start, 0) + Math.min(to - REVEAL_MARGIN - end, 0);

let highlight: ReturnType<typeof setTimeout> | undefined;

/** Takes the view to a node, which lights up for a moment. */
export function focusCanvasNode(id: string) {
  if (!canvas.getNode(id)) return;
  showNodes([id]);
  canvas.selectConnection(undefined);
  canvas.highlight(id);
  clearTimeout(highlight);
  highlight = setTimeout(() => canvas.highlight(undefined), NODE_HIGHLIGHT_MS);
}

/** Takes the view to a connection, or to the one end of it that is left. */
export function focusCanvasConnection({ parentId, childId }: Connection) {
  if (!canvas.getNode(parentId)) return focusCanvasNode(childId);
  if (!canvas.getNode(childId)) return focusCanvasNode(parentId);
  const connection = { parentId, childId };
  showNodes([parentId, childId]);
  canvas.selectConnection(connection);
  setTimeout(() => {
    if (canvas.getState().selectedConnection === connection) canvas.selectConnection(undefined);
  }, CONNECTION_HIGHLIGHT_MS);
}
