import type { ModelSettings } from '../../shared/generation-settings.ts';
import {
  findCatalogModel,
  getFirstSettings,
  snapPresentSettings,
} from '../../shared/models/model-settings.ts';
import { chooseModel, pickChosen } from '../../shared/models/node-choice.ts';
import { isMotionControlModel } from '../../shared/models/video-mode.ts';
import { MORLAVEX_PROVIDER_ID } from '../../shared/morlavex-managed-models.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import {
  getLastModelForType,
  getModelSettingsMemory,
  rememberLastModelForType,
  rememberModelSettings,
  rememberUnchosenSettings,
  resetSessionModelMemory,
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
export function rememberChoices(node: WorkflowNode) {
  if (node.type !== 'Image' && node.type !== 'Video') return;
  const own = pickChosen(node);
  if (!own) return;
  const { modelId, chosen, unchosen } = own;
  if (!isMotionControlModel(modelId)) rememberLastModelForType(node.type, modelId);
  rememberModelSettings(modelId, snapPresentSettings(modelId, chosen));
  rememberUnchosenSettings(modelId, snapPresentSettings(modelId, unchosen));
}

/**
 * In another project all models start with their first settings. Yet whoever pays with a key of their own goes
 * on with its model, the latest in that project or else the last used, so that the Morlavex account doesn't
 * pay unasked.
 */
export function startProjectWith(nodes: readonly WorkflowNode[]) {
  const models = (['Image', 'Video'] as const).map((type) => {
    const chosen = nodes.flatMap((node) => (node.type === type && pickChosen(node)) || []);
    const latest = chosen.findLast(({ modelId }) => !isMotionControlModel(modelId));
    return { type, modelId: latest?.modelId ?? getLastModelForType(type) };
  });
  resetSessionModelMemory();
  for (const { type, modelId } of models) {
    const model = findCatalogModel(modelId);
    if (model && model.provider !== MORLAVEX_PROVIDER_ID) rememberLastModelForType(type, model.id);
  }
}
