import type { ModelSettings } from '../../shared/generation-settings.ts';
import { getFirstSettings, snapPresentSettings } from '../../shared/models/model-settings.ts';
import { chooseModel, pickChosen } from '../../shared/models/node-choice.ts';
import { isMotionControlModel } from '../../shared/models/video-mode.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import {
  getModelSettingsMemory,
  rememberLastModelForType,
  rememberModelSettings,
  rememberUnchosenSettings,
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
 * Remembers what the person has chosen for a node, so that new nodes start with it. Motion control isn't
 * remembered, since it needs inputs that few clips have.
 */
export function rememberNodeModelSettings(node: WorkflowNode) {
  if (node.type !== 'Image' && node.type !== 'Video') return;
  const own = pickChosen(node);
  if (!own) return;
  const { modelId, chosen, unchosen } = own;
  if (!isMotionControlModel(modelId)) rememberLastModelForType(node.type, modelId);
  rememberModelSettings(modelId, snapPresentSettings(modelId, chosen));
  rememberUnchosenSettings(modelId, snapPresentSettings(modelId, unchosen));
}
