import { type ModelSettings, pickModelSettings } from '../../shared/generation-settings.ts';
import {
  getFirstSettings,
  getNodeModelId,
  snapPresentSettings,
} from '../../shared/models/model-settings.ts';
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

/** Remembers a node's model and settings for new nodes. Styles have no settings that a person chose. */
export function rememberNodeModelSettings(node: WorkflowNode) {
  const modelId = getNodeModelId(node);
  if (!modelId || node.type === 'Style') return;
  rememberLastModelForType(node.type, modelId);
  rememberModelSettings(modelId, snapPresentSettings(modelId, pickModelSettings(node)));
}
