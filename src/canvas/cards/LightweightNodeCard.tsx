import { memo } from 'react';
import { pressNode } from '../gestures/press-node.ts';
import { useNodeField } from '../store.ts';
import styles from './card.module.css';
import { useNodeWidth } from './node-geometry.ts';
import { StillContent } from './StillContent.tsx';

/** A node seen from far away: its place, its size and its picture. */
export const LightweightNodeCard = memo(function LightweightNodeCard({ id }: { id: string }) {
  const x = useNodeField(id, 'x');
  const y = useNodeField(id, 'y');
  const type = useNodeField(id, 'type');
  if (!type) return null;
  return (
    <div
      className={styles.node}
      style={{ transform: `translate(${x}px, ${y}px)` }}
      data-testid="canvas-node"
      data-node-id={id}
      data-node-type={type}
      data-node-cursor="grab"
      onPointerDown={(event) => pressNode(event.nativeEvent, id)}
    >
      <Still id={id} />
    </div>
  );
});

const Still = memo(function Still({ id }: { id: string }) {
  const width = useNodeWidth(id);
  return (
    <div
      className={styles.card}
      style={{ width }}
      data-testid="canvas-node-card"
      data-node-cursor-surface="grab"
    >
      <StillContent id={id} />
    </div>
  );
});
