import { type MouseEvent, memo } from 'react';
import { useShallow } from 'zustand/react/shallow';
import { useAppearance } from '../../ui/appearance.ts';
import { useGestures } from '../gestures/gesture-store.ts';
import { disconnectNodes } from '../model/connecting.ts';
import { indexNodes } from '../model/node-index.ts';
import { getNodeBox } from '../model/node-size.ts';
import { toCanvas } from '../model/points.ts';
import { type CanvasState, type Connection, canvas, isNodeSelected, useScene } from '../store.ts';
import { buildEdgePath, connectionPath, sideMiddle } from './edge-path.ts';
import styles from './edges.module.css';

/** The connections of the canvas, each drawn from the ids that its child lists. */
export function ConnectionEdges() {
  const hideForInactiveNodes = useAppearance('hideConnectionsForInactiveNodes');
  const keys = useScene(
    useShallow((state) => visibleConnections(state, hideForInactiveNodes).map(keyOf)),
  );
  return (
    <svg className={styles.edges} aria-hidden>
      {keys.map((key) => {
        const [parentId = '', childId = ''] = key.split(' ');
        return <Edge key={key} parentId={parentId} childId={childId} />;
      })}
      <DraggedConnection />
    </svg>
  );
}

const keyOf = ({ parentId, childId }: Connection) => `${parentId} ${childId}`;

export function visibleConnections(
  { nodes, selectedNodeIds }: Pick<CanvasState, 'nodes' | 'selectedNodeIds'>,
  hideForInactiveNodes: boolean,
): Connection[] {
  if (hideForInactiveNodes && selectedNodeIds.length === 0) return [];
  const index = indexNodes(nodes);
  const isSelected = (id: string) => isNodeSelected({ selectedNodeIds }, id);
  return nodes.flatMap(({ id: childId, parentIds }) =>
    parentIds
      .filter((parentId) => index.has(parentId))
      .filter((parentId) => !hideForInactiveNodes || isSelected(childId) || isSelected(parentId))
      .map((parentId) => ({ parentId, childId })),
  );
}

const Edge = memo(function Edge({ parentId, childId }: Connection) {
  const path = useScene(({ nodes }) => {
    const index = indexNodes(nodes);
    const [parent, child] = [index.get(parentId), index.get(childId)];
    return parent && child && connectionPath(parent, child, index);
  });
  const isSelected = useScene(
    ({ selectedConnection }) =>
      selectedConnection?.parentId === parentId && selectedConnection.childId === childId,
  );
  const remove = (event: MouseEvent) => {
    event.stopPropagation();
    canvas.edit(disconnectNodes({ parentId, childId }, canvas.getState().nodes));
    canvas.selectConnection(undefined);
  };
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
      onDoubleClick={remove}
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
      const box = connection?.bounds ?? (node && getNodeBox(node, index));
      return connection && box ? sideMiddle(box, connection.side) : undefined;
    }),
  );
  if (!connection || !start) return null;
  const end = toCanvas(connection.end, canvas.getState().viewport);
  return (
    <path
      d={buildEdgePath(start, end, connection.side)}
      className={styles.dragged}
      data-testid="connection-dragged"
    />
  );
}
