import { CanvasNode } from '../cards/CanvasNode.tsx';
import { LightweightNodeCard } from '../cards/LightweightNodeCard.tsx';
import styles from './surface.module.css';
import { useDrawnNodes } from './visible-nodes.ts';

export function NodeLayer() {
  const nodes = useDrawnNodes();
  return (
    <div className={styles.nodes}>
      {nodes.map(({ id, isLight }) =>
        isLight ? <LightweightNodeCard key={id} id={id} /> : <CanvasNode key={id} id={id} />,
      )}
    </div>
  );
}
