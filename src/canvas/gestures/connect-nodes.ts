import { isImageLikeNode } from '../../../shared/workflow-node.ts';
import { closeMenu, openMenu } from '../menus/menu-store.ts';
import { connectNodes } from '../model/connecting.ts';
import { indexNodes } from '../model/node-index.ts';
import { getNodeBox } from '../model/node-size.ts';
import { type Box, boxHolds, type ScreenPoint, toCanvas } from '../model/points.ts';
import { canvas } from '../store.ts';
import { screenPointOf } from '../surface/surface-element.ts';
import { followPointer } from './follow-pointer.ts';
import { useGestures } from './gesture-store.ts';

/** A shorter press is a click: it asks for the menu of what can be added. */
const CLICK_MS = 200;

export interface Connector {
  nodeIds: readonly string[];
  side: 'left' | 'right';
  /** Of the selection's box, when the connector belongs to one. */
  bounds?: Box;
}

/** Draws a connection from a connector to wherever the pointer lets go. */
export function startConnecting(event: PointerEvent, { nodeIds, side, bounds }: Connector) {
  const [nodeId] = nodeIds;
  if (event.button !== 0 || !nodeId) return;
  const started = performance.now();
  const connection = { nodeId, side, memberIds: nodeIds, bounds };
  closeMenu();
  let end = screenPointOf(event);
  const show = () =>
    useGestures.setState({
      connection: { ...connection, end, hoveredNodeId: nodeUnder(end, nodeIds) },
    });
  // The view may move under a pointer that rests at an edge.
  const unsubscribe = canvas.subscribe(({ viewport }, before) => {
    if (viewport !== before.viewport) show();
  });
  show();

  followPointer(event, {
    move(point) {
      end = point;
      show();
    },
    end(point, cancelled) {
      unsubscribe();
      useGestures.setState({ connection: undefined });
      if (cancelled) return;
      const hovered = nodeUnder(point, nodeIds);
      if (hovered) connect(nodeIds, side, hovered);
      else offerNewNode(nodeIds, side, performance.now() - started < CLICK_MS ? undefined : point);
    },
  });
}

function nodeUnder(point: ScreenPoint, except: readonly string[]) {
  const { nodes, viewport } = canvas.getState();
  const index = indexNodes(nodes);
  const place = toCanvas(point, viewport);
  return nodes.find((node) => !except.includes(node.id) && boxHolds(getNodeBox(node, index), place))
    ?.id;
}

function connect(nodeIds: readonly string[], side: 'left' | 'right', hovered: string) {
  const { nodes } = canvas.getState();
  canvas.edit(
    side === 'right'
      ? connectNodes(nodeIds, hovered, nodes)
      : nodeIds.flatMap((id) => connectNodes([hovered], id, nodes)),
  );
}

function offerNewNode(nodeIds: readonly string[], side: 'left' | 'right', point?: ScreenPoint) {
  if (nodeIds.length === 1) return openMenu({ kind: 'node-connector', nodeIds, side, point });
  if (side === 'left' || !point) return;
  const index = indexNodes(canvas.getState().nodes);
  const isPicture = (id: string) => isImageLikeNode(index.get(id) as never);
  const first = nodeIds.find(isPicture) ?? (nodeIds[0] as string);
  openMenu({
    kind: 'node-connector',
    nodeIds: [first, ...nodeIds.filter((id) => id !== first)],
    side,
    point,
  });
}
