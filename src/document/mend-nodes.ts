import { isUploadedMediaNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import { findRepair } from './changes/find-repair.ts';
import { isNodeOrdered } from './changes/ordered-nodes.ts';
import type { Canvas } from './store.ts';

/** Makes the node what its panel shows. Only for a node whose panel is open: nobody else is told. */
export function mendNode(canvas: Canvas, id: string, activeModelIds: ReadonlySet<string>) {
  const node = canvas.getNode(id);
  if (!node || isNodeOrdered(node)) return;
  const patch = findRepair(node, canvas.getNodeIndex(), activeModelIds);
  if (patch) canvas.correctUnsaved([{ id, patch }]);
}

const unfinished = new WeakSet<WorkflowNode>();

/**
 * Leaves these nodes uncorrected until somebody else changes or generates them: an agent often chooses a
 * model first and connects its inputs in the next call.
 */
export function leaveUnfinished(nodes: readonly WorkflowNode[]) {
  for (const node of nodes) unfinished.add(node);
}

/**
 * The same, without being asked: what agents are still working on and imported media stay as they are.
 */
export function mendNodeAtRest(canvas: Canvas, id: string, active: ReadonlySet<string>) {
  const node = canvas.getNode(id);
  if (node && !unfinished.has(node) && !isUploadedMediaNode(node)) mendNode(canvas, id, active);
}
