import { memo } from 'react';
import { pressNode } from '../gestures/press-node.ts';
import { indexNodes } from '../model/node-index.ts';
import { getNodeHeight, getNodeWidth } from '../model/node-size.ts';
import { useCanvas, useNode } from '../store.ts';
import styles from './card.module.css';

/** A node seen from far away: its place, its size and its picture. */
export const LightweightNodeCard = memo(function LightweightNodeCard({ id }: { id: string }) {
  const node = useNode(id);
  const parent = useCanvas(({ nodes }) => indexNodes(nodes).get(node?.parentIds[0] ?? ''));
  if (!node) return null;
  return (
    <div
      className={styles.node}
      style={{ transform: `translate(${node.x}px, ${node.y}px)` }}
      data-testid="canvas-node"
      data-node-id={id}
      data-node-type={node.type}
      data-node-cursor="grab"
      onPointerDown={(event) => pressNode(event.nativeEvent, id)}
    >
      <div
        className={styles.card}
        style={{ width: getNodeWidth(node, parent), height: getNodeHeight(node, parent) }}
        data-testid="canvas-node-card"
        data-node-cursor-surface="grab"
      />
    </div>
  );
});
