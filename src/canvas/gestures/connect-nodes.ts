import { VIDEO_MODELS } from '../../../shared/providers.ts';
import { isImageLikeNode } from '../../../shared/workflow-node.ts';
import { connectNodes } from '../../document/changes/connecting.ts';
import { getConnectedInputs, getInputLimit } from '../../document/inputs/connected-inputs.ts';
import {
  type ConnectionRefusal,
  canConnectNodes,
  refuseConnection,
} from '../../document/inputs/connections.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { type Box, boxHolds, type ScreenPoint, toCanvas } from '../../document/places/points.ts';
import { getNodeDisplayUrl } from '../../document/results/shown-picture.ts';
import { canvas, isNodeSelected } from '../../document/store.ts';
import { getActiveModelIds } from '../../models/active-models.ts';
import { showAlert, showNote } from '../../ui/alerts.tsx';
import { useGestures } from '../activity/gesture-store.ts';
import { closeMenu, openMenu } from '../activity/menu-store.ts';
import { followPointer } from '../surface/follow-pointer.ts';
import { screenPointOf } from '../surface/surface-element.ts';

/**
 * A connection starts when the pointer leaves the connector button. Until then the press is a click that
 * opens the menu for adding nodes, even when another card lies under the button.
 */
const BUTTON_RADIUS = 20;
/** A line drawn faster than this was not aimed at a place on the empty canvas. */
const THROW_MS = 200;

export interface Connector {
  nodeIds: readonly string[];
  side: 'left' | 'right';
  /** The frame of the selection, for a connector that belongs to several nodes. */
  bounds?: Box;
}

/** Draws a line from a connector to the pointer, and connects the nodes when the pointer is released. */
export function handleConnectorPointerDown(event: PointerEvent, connector: Connector) {
  const { nodeIds, side, bounds } = connector;
  const [nodeId] = nodeIds;
  if (event.button !== 0 || !nodeId) return;
  const started = performance.now();
  const connection = { nodeId, side, memberIds: nodeIds, bounds };
  closeMenu();
  const start = screenPointOf(event);
  let end = start;
  const isDragged = () => Math.hypot(end.x - start.x, end.y - start.y) > BUTTON_RADIUS;
  const hoveredNode = () => (isDragged() ? nodeUnder(end, nodeIds) : undefined);
  // Checking a large selection takes long, so it is done once for each hovered card.
  let asked: { hoveredNodeId?: string; refusal?: string } = {};
  const show = () => {
    const hoveredNodeId = hoveredNode();
    if (hoveredNodeId !== asked.hoveredNodeId) {
      const refusal = hoveredNodeId && refusalOf(connector, hoveredNodeId);
      asked = { hoveredNodeId, refusal };
    }
    useGestures.setState({
      connection: { ...connection, end, ...asked },
      // The node's panel would cover cards that the line may go to.
      suppressedChromeNodeIds: isDragged() ? nodeIds : [],
    });
  };
  // At the window's edge, the view moves under a resting pointer, so another card may be hovered.
  const unsubscribe = canvas.subscribe(({ viewport }, before) => {
    if (useGestures.getState().connection && viewport !== before.viewport) show();
  });

  followPointer(event, {
    move(point) {
      end = point;
      show();
    },
    end(point, cancelled) {
      unsubscribe();
      useGestures.setState({ connection: undefined, suppressedChromeNodeIds: [] });
      if (cancelled) return;
      end = point;
      const hovered = hoveredNode();
      const isAimed = isDragged() && performance.now() - started >= THROW_MS;
      // After a quick drag, nobody has had the time to read the reason beside the pointer.
      if (asked.refusal) showAlert(asked.refusal);
      else if (hovered) drawConnection(connector, hovered);
      else openConnectorMenu(connector, isAimed ? point : undefined);
    },
  });
}

/** The node whose card is seen at this point: selected cards lie on top, then the later ones. */
function nodeUnder(point: ScreenPoint, except: readonly string[]) {
  const state = canvas.getState();
  const index = indexNodes(state.nodes);
  const place = toCanvas(point, state.viewport);
  const under = state.nodes.filter(
    (node) => boxHolds(getNodeBox(node, index), place) && !except.includes(node.id),
  );
  return (under.findLast(({ id }) => isNodeSelected(state, id)) ?? under.at(-1))?.id;
}

/** The changes that connect a connector's nodes with another one, as far as that is possible. */
export function connectionChanges({ nodeIds, side }: Connector, other: string) {
  const { nodes } = canvas.getState();
  return side === 'right'
    ? connectNodes(nodeIds, other, nodes)
    : nodeIds.flatMap((id) => connectNodes([other], id, nodes));
}

const pairsOf = ({ nodeIds, side }: Connector, other: string) =>
  nodeIds.map((id) =>
    side === 'right' ? { parentId: id, childId: other } : { parentId: other, childId: id },
  );

/** The connections that a connector's nodes have with another one. */
export const findConnections = (connector: Connector, other: string) =>
  pairsOf(connector, other).filter(({ parentId, childId }) =>
    canvas.getNode(childId)?.parentIds.includes(parentId),
  );

export function drawConnection(connector: Connector, other: string) {
  canvas.edit(connectionChanges(connector, other));
  tellWhatIsUnused(connector.side === 'right' ? [other] : connector.nodeIds);
}

/** A node may have more connections than its model can use: a note says so. */
function tellWhatIsUnused(childIds: readonly string[]) {
  const index = canvas.getNodeIndex();
  const isOverfull = (id: string) => {
    const child = index.get(id);
    const inputs = child ? getConnectedInputs(child, index) : [];
    const last = child?.parentIds.findLast((parentId) => {
      const parent = index.get(parentId);
      return parent && getNodeDisplayUrl(parent);
    });
    const isFull = child !== undefined && inputs.length === getInputLimit(child);
    return isFull && !inputs.some(({ parentId }) => parentId === last);
  };
  if (childIds.some(isOverfull)) {
    showNote('It has all the inputs that it can use. The last ones stay unused.');
  }
}

/** The reason why the hovered node can't be connected; undefined when it can. */
function refusalOf(connector: Connector, hovered: string) {
  const { nodeIds, side } = connector;
  const canConnect = (id: string) => connectionChanges({ nodeIds: [id], side }, hovered).length > 0;
  // Of several nodes, one that can be connected is enough.
  if (nodeIds.some(canConnect)) return undefined;
  if (findConnections(connector, hovered).length > 0) return 'These are connected already.';
  const index = canvas.getNodeIndex();
  const [pair] = pairsOf(connector, hovered);
  if (!pair) return undefined;
  const { parentId, childId } = pair;
  const refusal = refuseConnection(parentId, childId, index) ?? 'type';
  if (refusal === 'sounds') return explainSounds();
  // The person has begun at the connector that was nearer.
  const isOtherWay = side === 'left' && canConnectNodes(childId, parentId, index);
  if (isOtherWay && (refusal === 'type' || refusal === 'inputs')) {
    return 'Start at the + on the other side.';
  }
  return refusal === 'type'
    ? `This ${index.get(childId)?.type} node can't use that ${index.get(parentId)?.type} node.`
    : REFUSALS[refusal];
}

/** Most models take no sounds, so this says which one does. */
function explainSounds() {
  const active = getActiveModelIds();
  const able = VIDEO_MODELS.find((model) => model.supportsReferenceAudios && active.has(model.id));
  const remedy = able ? `${able.name} does.` : 'Those that do need your own key, in API Providers.';
  return `Its model takes no sounds. ${remedy}`;
}

const REFUSALS: Record<Exclude<ConnectionRefusal, 'type' | 'sounds'>, string> = {
  loop: 'That would make a loop.',
  inputs: 'This node takes no inputs.',
  clips: 'A Video node takes three clips at most.',
  references: "Its model can't use that as well.",
  moment: 'Only an empty Image node takes a picture from a clip.',
};

/** Opens the menu for adding a node, at the connector or at the point where a line was dropped. */
export function openConnectorMenu(
  { nodeIds, side }: Connector,
  point?: ScreenPoint,
  isByKeys = false,
) {
  const menu = { kind: 'node-connector', side, point, isByKeys } as const;
  if (nodeIds.length === 1) return openMenu({ ...menu, nodeIds });
  if (!isByKeys && (side === 'left' || !point)) {
    const orNew = side === 'right' ? ', or to a free place for a new one' : '';
    return showNote(`Drag this to a node to connect all selected ones${orNew}.`);
  }
  const index = canvas.getNodeIndex();
  const isPicture = (id: string) => isImageLikeNode(index.get(id) as never);
  const first = nodeIds.find(isPicture) ?? (nodeIds[0] as string);
  openMenu({ ...menu, nodeIds: [first, ...nodeIds.filter((id) => id !== first)] });
}
