/*
 * Draws the lines between nodes in one SVG layer and lets the person select or remove them. The
 * store's nodes are turned into a list of text keys, useAppearing lets new keys in over several
 * frames, and each Edge looks up its own two nodes to find its path. A line that is still being
 * dragged comes from the gesture store instead, together with the reason if its target refuses it.
 */
import { memo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { keepLast } from '../../document/keep-last.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodeBox } from '../../document/places/node-size.ts';
import { toCanvas } from '../../document/places/points.ts';
import {
  type CanvasState,
  type Connection,
  canvas,
  isNodeSelected,
  useNodes,
  useScene,
} from '../../document/store.ts';
import { useAppearance } from '../../ui/appearance.ts';
import { PointerHint } from '../../ui/pointer-hint.tsx';
import { removeConnection } from '../actions/delete-selection.ts';
import { useGestures } from '../activity/gesture-store.ts';
import { buildEdgePath, connectionPath, sideMiddle } from '../surface/edge-path.ts';
import styles from './edges.module.css';
import { useAppearing } from './use-appearing.ts';

/** How many lines may appear in one frame: a large selection adds hundreds. */
const EDGES_A_FRAME = 40;

/** The lines between connected nodes. */
export function ConnectionEdges() {
  const hideForInactiveNodes = useAppearance('hideConnectionsForInactiveNodes');
  // The keys are texts, so useShallow finds an unchanged list equal even when it was built anew.
  // Moving a node changes `nodes` but not the keys, whereas a list of new objects would differ
  // each time.
  const keys = useScene(
    useShallow(({ nodes, selectedNodeIds }) =>
      listVisible(nodes, selectedNodeIds, hideForInactiveNodes),
    ),
  );
  const drawn = useAppearing(keys, EDGES_A_FRAME);
  return (
    <>
      <svg className={styles.edges} aria-hidden>
        {drawn.map((key) => {
          // The key is split at the space that joined the two ids, so an id must not contain a
          // space itself.
          const [parentId = '', childId = ''] = key.split(' ');
          return <Edge key={key} parentId={parentId} childId={childId} />;
        })}
        <DraggedConnection />
      </svg>
      <Refusal />
    </>
  );
}

const listVisible = keepLast(
  (
    nodes: CanvasState['nodes'],
    selectedNodeIds: readonly string[],
    hideForInactiveNodes: boolean,
  ) =>
    visibleConnections({ nodes, selectedNodeIds }, hideForInactiveNodes).map(
      ({ parentId, childId }) => `${parentId} ${childId}`,
    ),
);

export function visibleConnections(
  { nodes, selectedNodeIds }: Pick<CanvasState, 'nodes' | 'selectedNodeIds'>,
  hideForInactiveNodes: boolean,
): Connection[] {
  if (hideForInactiveNodes && selectedNodeIds.length === 0) return [];
  const index = indexNodes(nodes);
  const selection = { selectedNodeIds };
  const isSelected = (id: string) => isNodeSelected(selection, id);
  const visible: Connection[] = [];
  // Connections are stored with the child, as the ids of its parents. The lines therefore come in
  // the order of the child nodes.
  for (const { id: childId, parentIds } of nodes) {
    for (const parentId of parentIds) {
      // One selected end is enough: with `b` selected in a chain from `a` to `b` to `c`, both
      // lines stay visible.
      const isWanted = !hideForInactiveNodes || isSelected(childId) || isSelected(parentId);
      // A parent id without a node in the index gets no line, since there is no place for it to
      // start.
      if (isWanted && index.has(parentId)) visible.push({ parentId, childId });
    }
  }
  return visible;
}

/**
 * Both props are texts, so `memo` can skip the lines already drawn when the list renders again to
 * let in the next ones.
 */
const Edge = memo(function Edge({ parentId, childId }: Connection) {
  const path = useNodes((nodes) => {
    const index = indexNodes(nodes);
    const [parent, child] = [index.get(parentId), index.get(childId)];
    // When either node is absent the path is not a text, and the two path elements below stay
    // without a shape.
    return parent && child && connectionPath(parent, child, index);
  });
  const isSelected = useScene(
    ({ selectedConnection }) =>
      selectedConnection?.parentId === parentId && selectedConnection.childId === childId,
  );
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the Delete key does the same once selected
    <g
      className={styles.edge}
      data-testid="connection-edge"
      data-parent-id={parentId}
      data-child-id={childId}
      data-selected={isSelected || undefined}
      onPointerDown={(event) => event.stopPropagation()}
      onClick={(event) => {
        event.stopPropagation();
        canvas.selectConnection({ parentId, childId });
      }}
      onDoubleClick={(event) => {
        // The browser sends two clicks before a double click, so the line has already been
        // selected when it is removed.
        event.stopPropagation();
        removeConnection({ parentId, childId });
      }}
    >
      <path d={path} className={styles.hitArea} data-testid="connection-edge-hit-area" />
      <path d={path} className={styles.line} data-testid="connection-edge-visible" />
    </g>
  );
});

function DraggedConnection() {
  const connection = useGestures((gestures) => gestures.connection);
  const start = useScene(
    useShallow(({ nodes }) => {
      const index = indexNodes(nodes);
      const node = connection && index.get(connection.nodeId);
      // Bounds given by the gesture take precedence over the box of the node. With neither, there
      // is no start and nothing is drawn.
      const box = connection?.bounds ?? (node && getNodeBox(node, index));
      return connection && box ? sideMiddle(box, connection.side) : undefined;
    }),
  );
  if (!connection || !start) return null;
  // The gesture holds the pointer's place on the screen, while the lines are drawn in canvas
  // coordinates.
  const end = toCanvas(connection.end, canvas.getState().viewport);
  return (
    <path
      d={buildEdgePath(start, end, connection.side)}
      className={styles.dragged}
      data-testid="connection-dragged"
    />
  );
}

/** The reason why the node under a line that is being drawn can't be connected. */
function Refusal() {
  const connection = useGestures((gestures) => gestures.connection);
  if (!connection?.refusal) return null;
  // The hint lies outside the SVG and takes the place on the screen as it is, without converting
  // it.
  const { x: left, y: top } = connection.end;
  return <PointerHint point={{ left, top }}>{connection.refusal}</PointerHint>;
}
