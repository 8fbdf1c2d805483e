import { memo } from 'react';
import styles from './card.module.css';
import { useNodeWidth } from './node-geometry.ts';
import { StillContent } from './StillContent.tsx';

/** The simple card of a node when zoomed far out: only its size and picture. */
export const LightweightNodeCard = memo(function LightweightNodeCard({ id }: { id: string }) {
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
