import { asChosen, hasModel } from '../../../shared/models/node-choice.ts';
import { repairNode } from '../../../shared/models/repair-node.ts';
import {
  isNodeAtWork,
  isUploadedMediaNode,
  type NodePatch,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { chooseModelFor } from '../../models/model-settings.ts';
import { findStartModel } from '../../models/start-model.ts';
import { getConnectedInputs } from '../inputs/connected-inputs.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { showsVideoFrame } from '../results/video-moment.ts';
import type { Canvas } from '../store.ts';
import { getNodeFeed } from './node-feed.ts';
import { completeNodeSettings } from './node-order.ts';

/**
 * The changes that the node needs to be generated. Running generations keep their settings, freeze frames
 * use no model, and the queue gives a node no other model than it was planned with.
 */
export function findRepair(
  node: WorkflowNode,
  nodes: NodeIndex,
  activeModelIds: ReadonlySet<string>,
): NodePatch | undefined {
  if (node.status === 'loading' || showsVideoFrame(node)) return undefined;
  if (node.status === 'queued') return completeNodeSettings(node, nodes);
  const start = hasModel(node) ? undefined : giveStartModel(node, nodes);
  const ready = { ...node, ...start };
  const repair = repairNode(ready, getNodeFeed(asChosen(ready), nodes), activeModelIds);
  return start || repair ? { ...start, ...repair } : undefined;
}

/** Imported pictures and clips have no model until somebody generates from their panels. */
function giveStartModel(node: WorkflowNode, nodes: NodeIndex) {
  const isClip = node.type === 'Video';
  if (!isClip && node.type !== 'Image' && node.type !== 'Style') return undefined;
  const modelId = findStartModel(isClip ? 'Video' : 'Image');
  return chooseModelFor(node, modelId, getConnectedInputs(node, nodes).length);
}

/** The node as its panel shows it: with the model and the settings that Generate orders there. */
export const withRepairedSettings = (...given: Parameters<typeof findRepair>): WorkflowNode => ({
  ...given[0],
  ...findRepair(...given),
});

/** Makes the node what its panel shows. Only for a node whose panel is open: nobody else is told. */
export function mendNode(canvas: Canvas, id: string, activeModelIds: ReadonlySet<string>) {
  const node = canvas.getNode(id);
  if (!node || isNodeAtWork(node)) return;
  const patch = findRepair(node, indexNodes(canvas.getState().nodes), activeModelIds);
  if (patch) canvas.mend({ kind: 'patch', id, patch });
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
