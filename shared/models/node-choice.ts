import { labelOfResolution } from '../catalog/resolution-labels.ts';
import {
  type ModelSettings,
  pickModelSettings,
  SETTING_NAMES,
  type SettingOf,
} from '../generation-settings.ts';
import type { NodeChoice, NodePatch, WorkflowNode } from '../workflow-node.ts';
import { nearestAspectLabel, parseAspectRatioLabel } from './aspect-ratio.ts';
import { settingsForImageModel } from './image-choices.ts';
import { getFirstSettings, getNodeModelId, switchModelKeepingVariant } from './model-settings.ts';
import { isFastVariant, settingsForVideoModel } from './video-choices.ts';

/** A node, as far as its model and its settings are concerned. */
export type GeneratingNode = ModelSettings &
  Pick<WorkflowNode, 'type' | 'model' | 'imageModel' | 'videoModel' | 'choice'>;

const modelField = ({ type }: GeneratingNode) => (type === 'Video' ? 'videoModel' : 'imageModel');

/** The values of `model` for nodes without a model. */
const NO_MODEL = ['', 'Upload', 'Banana Pro'];

export const hasModel = (node: GeneratingNode) => !NO_MODEL.includes(getNodeModelId(node));

/** The node with all that was chosen for it, whether or not it can have that now. */
export function asChosen<Node extends GeneratingNode>(node: Node): Node {
  const { modelId, settings, ...choice } = node.choice ?? {};
  if (!modelId && !settings) return node;
  const chosen = Object.entries(settings ?? {}).map(([name, value]) => [name, value ?? undefined]);
  return {
    ...node,
    ...(modelId && { [modelField(node)]: modelId }),
    ...Object.fromEntries(chosen),
    choice: toChoice(choice),
  };
}

/** What a node must remember while it has other fields than the chosen ones. */
export function keepChoice(chosen: GeneratingNode, given: GeneratingNode) {
  const modelId = getNodeModelId(chosen);
  const isReplaced = modelId !== getNodeModelId(given);
  // The settings of a style aren't chosen by anybody.
  const names = chosen.type === 'Style' ? [] : SETTING_NAMES;
  const changed = names.filter((name) => given[name] !== chosen[name]);
  const added = isReplaced ? [] : changed.filter((name) => chosen[name] === undefined);
  const held = changed.filter((name) => !added.includes(name));
  const { choice = {} } = chosen;
  return toChoice({
    modelId: isReplaced && hasModel(chosen) ? modelId : undefined,
    settings: Object.fromEntries(held.map((name) => [name, chosen[name] ?? null])),
    unchosen: [...(choice.unchosen ?? []), ...added],
    added: [...(choice.added ?? []), ...added],
    byOthers: choice.byOthers,
    variant: choice.variant,
  });
}

/** The choice without empty parts. Undefined if nothing is left. */
function toChoice(choice: NodeChoice): NodeChoice | undefined {
  const parts = Object.entries(choice).filter(([, part]) =>
    typeof part === 'object' ? Object.keys(part).length > 0 : part,
  );
  return parts.length > 0 ? Object.fromEntries(parts) : undefined;
}

/**
 * The patch with what it leaves of an earlier choice. Whoever changes a setting or the model has chosen
 * it, unless the patch says itself what was chosen.
 */
export function withNewChoice({ choice }: GeneratingNode, patch: NodePatch): NodePatch {
  if (!choice || 'choice' in patch) return patch;
  const isKept = (name: string) => !(name in patch);
  const hasNewModel = 'imageModel' in patch || 'videoModel' in patch;
  if (!hasNewModel && SETTING_NAMES.every(isKept)) return patch;
  const held = Object.entries(choice.settings ?? {}).filter(([name]) => isKept(name));
  const left = {
    modelId: hasNewModel ? undefined : choice.modelId,
    settings: Object.fromEntries(held),
    unchosen: choice.unchosen?.filter(isKept),
    added: choice.added?.filter(isKept),
    byOthers: !hasNewModel && choice.byOthers,
    variant: hasNewModel ? undefined : choice.variant,
  };
  return { ...patch, choice: toChoice(left) };
}

/** The fields of a node with the note that others have set it up. */
export const setUpByOthers = <Fields extends NodePatch>(fields: Fields): Fields => ({
  ...fields,
  choice: { ...fields.choice, byOthers: true },
});

/**
 * What the person has chosen for a node, and the settings that came with the model. Undefined if others
 * have set the node up.
 */
export function pickChosen(node: GeneratingNode) {
  const own = asChosen(node);
  const { byOthers, unchosen = [] } = own.choice ?? {};
  if (byOthers || !hasModel(own)) return undefined;
  const pick = (isWanted: (name: SettingOf) => boolean): ModelSettings =>
    Object.fromEntries(
      Object.entries(pickModelSettings(own)).filter(([name]) => isWanted(name as SettingOf)),
    );
  return {
    modelId: getNodeModelId(own),
    chosen: pick((name) => !unchosen.includes(name)),
    unchosen: pick((name) => unchosen.includes(name)),
  };
}

/**
 * The change for a model that somebody has chosen. The settings stay as far as the model has them, and
 * come back with the next one, as its fast variant does. `remembered` are those last used with it, for
 * settings that no earlier model had.
 */
export function chooseModel(
  node: GeneratingNode,
  chosenId: string,
  inputCount: number,
  remembered: ModelSettings = {},
): NodePatch {
  const before = asChosen(node);
  const present = getNodeModelId(before);
  const variant = isFastVariant(present) ? present : before.choice?.variant;
  const modelId = switchModelKeepingVariant(variant ?? present, chosenId);
  // Whoever chooses the model that has taken the place of another keeps what it shows.
  const start = modelId === getNodeModelId(node) ? { ...remembered, ...node } : remembered;
  const { unchosen = [], added = [] } = before.choice ?? {};
  const usual = getUsualResolution(before, modelId);
  const isNew = (name: SettingOf) =>
    before[name] === undefined || added.includes(name) || name in usual;
  const first = { ...usual, ...start };
  const names = SETTING_NAMES.filter((name) => isNew(name) && first[name] !== undefined);
  const chosen = {
    ...before,
    ...Object.fromEntries(added.map((name) => [name, undefined])),
    ...Object.fromEntries(names.map((name) => [name, first[name]])),
    [modelField(node)]: modelId,
    choice: {
      unchosen: [...unchosen.filter((name) => !added.includes(name) && !isNew(name)), ...names],
      added: names,
      variant: isFastVariant(modelId) ? undefined : variant,
    },
  };
  const given = giveModel(chosen, modelId, inputCount);
  return { ...given, choice: keepChoice(chosen, { ...chosen, ...given }) };
}

/** The change to another model, with all settings that it supports. */
export function giveModel(node: GeneratingNode, modelId: string, inputCount: number): NodePatch {
  const settings = { ...pickModelSettings(node), ...getUsualResolution(node, modelId) };
  return node.type === 'Video'
    ? { videoModel: modelId, ...settingsForVideoModel(modelId, settings) }
    : { imageModel: modelId, ...settingsForImageModel(modelId, inputCount, settings) };
}

/**
 * The usual resolution, if nobody has chosen one for the node. It is the model's first where the usual name
 * means something else: GPT Image 2 would draw carelessly.
 */
function getUsualResolution({ type, choice }: GeneratingNode, modelId: string): ModelSettings {
  if (!choice?.unchosen?.includes('resolution')) return {};
  const usual = type === 'Video' ? '720p' : '1K';
  const isMeant = labelOfResolution(modelId, usual) === usual;
  return { resolution: isMeant ? usual : getFirstSettings(modelId).resolution };
}

/**
 * The change for the aspect ratio that a picture or a clip turned out to have. The next one is made in the
 * same, unless somebody has chosen another or left it to the model.
 */
export const adoptShape = (
  { choice, aspectRatio }: GeneratingNode,
  measured: string | undefined,
): NodePatch =>
  choice?.unchosen?.includes('aspectRatio') && parseAspectRatioLabel(aspectRatio)
    ? { aspectRatio: nearestAspectLabel(measured), choice }
    : {};
