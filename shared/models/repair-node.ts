import { type ModelSettings, pickModelSettings } from '../generation-settings.ts';
import type { NodePatch, WorkflowNode } from '../workflow-node.ts';
import { getImageChoices, getStyleChoices, replaceImageModel } from './image-choices.ts';
import { buildModelPatch } from './model-patch.ts';
import { getNodeModelId } from './model-settings.ts';
import type { NodeFeed } from './node-feed.ts';
import { repairSettings } from './orders.ts';
import { getVideoChoices, lacksReferences, replaceVideoModel } from './video-choices.ts';

type GeneratingNode = ModelSettings &
  Pick<WorkflowNode, 'type' | 'model' | 'imageModel' | 'videoModel'>;

/**
 * The changes to a node's model and settings without which it can't be generated now. Undefined if it
 * needs none. Called before a node is shown or started.
 */
export function repairNode(
  node: GeneratingNode,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
): NodePatch | undefined {
  const patch = findRepair(node, feed, activeModelIds);
  // Repeated until nothing changes: a new model has other settings, a new resolution fewer durations.
  return patch && { ...patch, ...repairNode({ ...node, ...patch }, feed, activeModelIds) };
}

function findRepair(
  node: GeneratingNode,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
): NodePatch | undefined {
  const modelId = getNodeModelId(node);
  const settings = pickModelSettings(node);
  const inputCount = feed.inputs.length;
  if (node.type === 'Image' || node.type === 'Style') {
    const getChoices = node.type === 'Style' ? getStyleChoices : getImageChoices;
    const choices = getChoices(modelId, inputCount, activeModelIds);
    const replacement = replaceImageModel(choices);
    if (replacement) return buildModelPatch(node, replacement.id, inputCount);
    return choices.model && repairSettings({ type: node.type, modelId, settings, feed });
  }
  if (node.type === 'Video') {
    const choices = getVideoChoices({ modelId, ...settings }, feed, activeModelIds);
    const replacement = replaceVideoModel(choices, feed);
    if (replacement) return buildModelPatch(node, replacement.id, inputCount);
    const { model } = choices;
    if (!model) return undefined;
    if (modelId !== model.id && lacksReferences(modelId, feed)) return { videoModel: model.id };
    return repairSettings({ type: node.type, modelId, settings, feed });
  }
  return undefined;
}
