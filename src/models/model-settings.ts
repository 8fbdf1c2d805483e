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

/** What a new node of the model starts with: its first options, then what was last used with it. */
export const getModelDefaultSettings = (modelId: string): ModelSettings =>
  snapPresentSettings(modelId, {
    ...getFirstSettings(modelId),
    ...getModelSettingsMemory(modelId),
  });

/** The next new node starts where this one is now; nobody chose how large a style is. */
export function rememberNodeModelSettings(node: WorkflowNode) {
  const modelId = getNodeModelId(node);
  if (!modelId || node.type === 'Style') return;
  rememberLastModelForType(node.type, modelId);
  rememberModelSettings(modelId, snapPresentSettings(modelId, pickModelSettings(node)));
}
