import type { ModelSettings, SettingOf } from '../../shared/generation-settings.ts';
import { findImageModel, findVideoModel, isEndedModel } from '../../shared/providers.ts';
import type { NodeType } from '../../shared/workflow-node.ts';
import { forgetPromptImprovementFailures } from './prompt-improvements.ts';

const lastModels = new Map<NodeType, string>();
const settings = new Map<string, ModelSettings>();
const chosenNames = new Map<string, ReadonlySet<SettingOf>>();

const canonicalId = (modelId: string) =>
  findImageModel(modelId)?.id ?? findVideoModel(modelId)?.id ?? modelId;

/** The model that was last used for this type of node. New nodes start with it. */
export const getLastModelForType = (type: NodeType) => lastModels.get(type);

export function rememberLastModelForType(type: NodeType, modelId: string) {
  const id = canonicalId(modelId);
  if (id && !isEndedModel({ id })) lastModels.set(type, id);
}

export const getModelSettingsMemory = (modelId: string) => settings.get(canonicalId(modelId));

/** The names of the remembered settings that the person has chosen. The others came with the model. */
export const getChosenNames = (modelId: string): ReadonlySet<SettingOf> =>
  chosenNames.get(canonicalId(modelId)) ?? new Set();

/** Remembers the settings that the person has chosen for a model. */
export function rememberModelSettings(modelId: string, chosen: ModelSettings) {
  if (!modelId) return;
  const id = canonicalId(modelId);
  settings.set(id, { ...settings.get(id), ...chosen });
  const names = Object.keys(chosen) as SettingOf[];
  chosenNames.set(id, new Set([...getChosenNames(id), ...names]));
}

/** Remembers settings that a model was used with, although nobody has chosen them. They replace no choice. */
export function rememberUnchosenSettings(modelId: string, used: ModelSettings) {
  const id = canonicalId(modelId);
  const names = getChosenNames(id);
  const open = Object.entries(used).filter(([name]) => !names.has(name as SettingOf));
  settings.set(id, { ...settings.get(id), ...Object.fromEntries(open) });
}

export function resetSessionModelMemory() {
  lastModels.clear();
  settings.clear();
  chosenNames.clear();
  forgetPromptImprovementFailures();
}
