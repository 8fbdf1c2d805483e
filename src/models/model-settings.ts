import { type ModelSettings, pickModelSettings } from '../../shared/generation-settings.ts';
import {
  getFirstSettings,
  getNodeModelId,
  snapPresentSettings,
} from '../../shared/models/model-settings.ts';
import { asChosen, chooseModel } from '../../shared/models/node-choice.ts';
import { isMotionControlModel } from '../../shared/models/video-mode.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import {
  getModelSettingsMemory,
  rememberLastModelForType,
  rememberModelSettings,
} from './model-memory.ts';

/** The settings of a new node: those last used with the model, otherwise the model's first options. */
export const getModelDefaultSettings = (modelId: string): ModelSettings =>
  snapPresentSettings(modelId, {
    ...getFirstSettings(modelId),
    ...getModelSettingsMemory(modelId),
  });

/** The change for a model that somebody has chosen for a node. */
export const chooseModelFor = (node: WorkflowNode, modelId: string, inputCount: number) =>
  chooseModel(node, modelId, inputCount, getModelSettingsMemory(modelId));

/**
 * Remembers the model and the settings that were chosen for a node, for new nodes. Styles have no
 * settings that a person chose, and motion control needs inputs that few clips have.
 */
export function rememberNodeModelSettings(node: WorkflowNode) {
  const chosen = asChosen(node);
  const modelId = getNodeModelId(chosen);
  if (!modelId || node.type === 'Style') return;
  if (!isMotionControlModel(modelId)) rememberLastModelForType(node.type, modelId);
  rememberModelSettings(modelId, snapPresentSettings(modelId, pickModelSettings(chosen)));
}
