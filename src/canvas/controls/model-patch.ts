import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import {
  getNodeModelId,
  pickModelSettings,
  switchModelKeepingVariant,
} from '../../generation/model-settings.ts';
import { settingsForImageModel } from './image-choices.ts';
import { settingsForVideoModel } from './video-choices.ts';

/** What another model changes in a picture or a clip: it keeps as much of the settings as it knows. */
export function buildModelPatch(
  node: WorkflowNode,
  chosenId: string,
  inputCount: number,
): NodePatch {
  const modelId = switchModelKeepingVariant(getNodeModelId(node), chosenId);
  const settings = pickModelSettings(node);
  return node.type === 'Video'
    ? { videoModel: modelId, ...settingsForVideoModel(modelId, settings) }
    : { imageModel: modelId, ...settingsForImageModel(modelId, inputCount, settings) };
}
