import type { NodePatch } from '../../shared/workflow-node.ts';
import type { Canvas } from '../document/store.ts';

/** Changes nodes on the canvas and in its undo history. */
export function patchNodes(canvas: Canvas, patches: Iterable<readonly [string, NodePatch]>) {
  const all = [...patches].map(([id, patch]) => ({ ...patch, id }));
  if (all.length > 0) canvas.changeWithoutUndo({ kind: 'patch-each', patches: all });
}
