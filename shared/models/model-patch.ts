/*
 * Builds the node change for a newly chosen model, with the settings already adapted to it. The
 * number of inputs matters only for pictures.
 */
import { type ModelSettings, pickModelSettings } from '../generation-settings.ts';
import type { NodePatch } from '../workflow-node.ts';
import { settingsForImageModel } from './image-choices.ts';
import { getNodeModelId, switchModelKeepingVariant } from './model-settings.ts';
import { settingsForVideoModel } from './video-choices.ts';

/** The change that sets another model. It keeps all settings that the new model supports. */
export function buildModelPatch(
  node: ModelSettings & Parameters<typeof getNodeModelId>[0],
  chosenId: string,
  inputCount: number,
): NodePatch {
  // The node's present model decides the variant: after an alias ending in "-max", the new model's
  // "-max" alias is taken if it has one.
  const modelId = switchModelKeepingVariant(getNodeModelId(node), chosenId);
  const settings = pickModelSettings(node);
  return node.type === 'Video'
    ? { videoModel: modelId, ...settingsForVideoModel(modelId, settings) }
    : { imageModel: modelId, ...settingsForImageModel(modelId, inputCount, settings) };
}
