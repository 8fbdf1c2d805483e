/*
 * Draws a card for each node it is given, beside the selection boxes. Keys are node ids, so cards
 * keep their state when the list's order changes.
 */
import { CanvasNode } from './cards/CanvasNode.tsx';
import { SelectionBoxes } from './selection/SelectionBoxes.tsx';
import styles from './surface.module.css';
import type { DrawnNode } from './view/visible-nodes.ts';

export function NodeLayer({ nodes }: { nodes: readonly DrawnNode[] }) {
  return (
    <div className={styles.nodes}>
      <SelectionBoxes />
      {nodes.map(({ id, form }) => (
        <CanvasNode key={id} id={id} form={form} />
      ))}
    </div>
  );
}
