import { SETTING_NAMES } from '../../shared/generation-settings.ts';
import { findCatalogModel, getNodeModelId } from '../../shared/models/model-settings.ts';
import { setUpByOthers } from '../../shared/models/node-choice.ts';
import { feedFrom } from '../../shared/models/node-feed.ts';
import { repairNode } from '../../shared/models/repair-node.ts';
import { canMakeVideo } from '../../shared/models/video-choices.ts';
import {
  MORLAVEX_IMAGE_LITE_MODEL,
  MORLAVEX_PROVIDER_ID,
  MORLAVEX_VIDEO_OMNI_MODEL,
} from '../../shared/morlavex-managed-models.ts';
import { OFFERED_IMAGE_MODELS, OFFERED_VIDEO_MODELS } from '../../shared/providers.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { useProviderStatuses } from '../providers/provider-status.ts';
import { getActiveModelIds } from './active-models.ts';
import { useEnabledModelIds } from './enabled-models.ts';
import { getChosenNames, getLastModelForType } from './model-memory.ts';
import { getModelDefaultSettings } from './model-settings.ts';

type Medium = 'Image' | 'Video';

const DEFAULTS: Record<Medium, string> = {
  Image: MORLAVEX_IMAGE_LITE_MODEL.id,
  Video: MORLAVEX_VIDEO_OMNI_MODEL.id,
};
const WORDS = feedFrom([]);
const MODELS = {
  Image: OFFERED_IMAGE_MODELS,
  Video: OFFERED_VIDEO_MODELS.filter((model) => canMakeVideo(model, WORDS)),
};

/**
 * The model of a new node: the one that was last used, or the default. Where these can't be used, the
 * person's own keys come first, so that the Morlavex account doesn't pay unasked.
 */
export function findStartModel(type: Medium) {
  const statuses = useProviderStatuses.getState();
  const own = MODELS[type].filter(({ provider }) => provider in statuses);
  const managed = MODELS[type].filter(({ provider }) => provider === MORLAVEX_PROVIDER_ID);
  const last = getLastModelForType(type);
  const ids = [
    ...(last ? [last] : []),
    DEFAULTS[type],
    ...[...own, ...managed].map(({ id }) => id),
  ];
  const [active, enabled] = [getActiveModelIds(), useEnabledModelIds.getState()];
  return ids.find((id) => active.has(id)) ?? ids.find((id) => enabled.has(id)) ?? DEFAULTS[type];
}

/** The fields of a new picture or clip: its model, with the settings that were last used with it. */
export function startWithModel(type: Medium, modelId = findStartModel(type)): NodePatch {
  const settings = getModelDefaultSettings(modelId);
  const chosen = getChosenNames(modelId);
  return {
    model: modelId,
    [type === 'Image' ? 'imageModel' : 'videoModel']: modelId,
    ...settings,
    choice: {
      unchosen: SETTING_NAMES.filter((name) => settings[name] !== undefined && !chosen.has(name)),
    },
  };
}

/**
 * The model that the person usually takes, also while its key is missing: the node then comes back to it, and
 * says until then who pays for the one that takes its place.
 */
export function findUsualModel(type: Medium) {
  const last = getLastModelForType(type);
  return last && useEnabledModelIds.getState().has(last) ? last : findStartModel(type);
}

/** The fields of a picture or a clip for which nobody has chosen a model yet. */
export function startWithUsualModel(type: Medium): NodePatch {
  const model = findUsualModel(type);
  const usual = startWithModel(type, model);
  const active = getActiveModelIds();
  return active.has(model)
    ? usual
    : { ...usual, ...repairNode({ ...usual, type, model }, WORDS, active) };
}

/**
 * A new node that has got another model right away, since the usual one doesn't take its inputs. That one is
 * forgotten, as nobody has chosen it here, unless it would have been paid for by somebody else.
 */
export function forgetUsualModel(node: WorkflowNode): WorkflowNode {
  const { modelId, ...choice } = node.choice ?? {};
  const [usual, now] = [modelId, getNodeModelId(node)].map(findCatalogModel);
  const isForgotten = usual && usual.provider === now?.provider;
  return isForgotten ? setUpByOthers({ ...node, choice }) : node;
}
