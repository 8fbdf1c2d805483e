/*
 * Draws the selection boxes first, then one light or full card for each node the hook lists, keyed
 * by id.
 */
import { CanvasNode } from '../cards/CanvasNode.tsx';
import { LightweightNodeCard } from '../cards/LightweightNodeCard.tsx';
import { SelectionBoxes } from '../selection/SelectionBoxes.tsx';
import styles from './surface.module.css';
import { useDrawnNodes } from './visible-nodes.ts';

/**
 * The comparison is strict: 40 nodes leave `data-crowded` out, 41 set it.
 */
const MANY = 40;

export function NodeLayer() {
  const nodes = useDrawnNodes();
  return (
    <div className={styles.nodes} data-crowded={nodes.length > MANY || undefined}>
      <SelectionBoxes />
      {nodes.map(({ id, isLight }) =>
        isLight ? <LightweightNodeCard key={id} id={id} /> : <CanvasNode key={id} id={id} />,
      )}
    </div>
  );
}
