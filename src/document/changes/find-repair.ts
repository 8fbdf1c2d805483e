import { asChosen, hasModel } from '../../../shared/models/node-choice.ts';
import { repairNode } from '../../../shared/models/repair-node.ts';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { chooseModelFor } from '../../models/model-settings.ts';
import { findUsualModel } from '../../models/start-model.ts';
import { getConnectedInputs } from '../inputs/connected-inputs.ts';
import { getNodeFeed } from '../inputs/node-feed.ts';
import type { NodeIndex } from '../node-index.ts';
import { showsVideoFrame } from '../results/video-moment.ts';
import { completeNodeSettings } from './node-order.ts';
import { isNodeOrdered } from './ordered-nodes.ts';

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
  if (isNodeOrdered(node)) return completeNodeSettings(node, nodes);
  const start = hasModel(node) ? undefined : giveStartModel(node, nodes);
  const ready = { ...node, ...start };
  const repair = repairNode(ready, getNodeFeed(asChosen(ready), nodes), activeModelIds);
  return start || repair ? { ...start, ...repair } : undefined;
}

/** Imported pictures and clips have no model until somebody generates from their panels. */
function giveStartModel(node: WorkflowNode, nodes: NodeIndex) {
  const isClip = node.type === 'Video';
  if (!isClip && node.type !== 'Image' && node.type !== 'Style') return undefined;
  const modelId = findUsualModel(isClip ? 'Video' : 'Image');
  return chooseModelFor(node, modelId, getConnectedInputs(node, nodes).length);
}

/** The node as its panel shows it: with the model and the settings that Generate orders there. */
export const withRepairedSettings = (...given: Parameters<typeof findRepair>): WorkflowNode => ({
  ...given[0],
  ...findRepair(...given),
});
