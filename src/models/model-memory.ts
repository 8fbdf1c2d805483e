import type { ModelSettings } from '../../shared/generation-settings.ts';
import { findImageModel, findVideoModel, isEndedModel } from '../../shared/providers.ts';
import type { NodeType } from '../../shared/workflow-node.ts';
import { forgetPromptImprovementFailures } from './prompt-improvements.ts';

const lastModels = new Map<NodeType, string>();
const settings = new Map<string, ModelSettings>();

const canonicalId = (modelId: string) =>
  findImageModel(modelId)?.id ?? findVideoModel(modelId)?.id ?? modelId;

/** The model that was last used for this type of node. New nodes start with it. */
export const getLastModelForType = (type: NodeType) => lastModels.get(type);

export function rememberLastModelForType(type: NodeType, modelId: string) {
  const id = canonicalId(modelId);
  if (id && !isEndedModel({ id })) lastModels.set(type, id);
}

export const getModelSettingsMemory = (modelId: string) => settings.get(canonicalId(modelId));

export function rememberModelSettings(modelId: string, used: ModelSettings) {
  if (!modelId) return;
  const id = canonicalId(modelId);
  settings.set(id, { ...settings.get(id), ...used });
}

export function resetSessionModelMemory() {
  lastModels.clear();
  settings.clear();
  forgetPromptImprovementFailures();
}
