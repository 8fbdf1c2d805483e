import { changedSettings, pickModelSettings, SETTING_NAMES } from '../generation-settings.ts';
import { isAudioNodeType, isReferenceNodeType, type NodePatch } from '../workflow-node.ts';
import { parseAspectRatioLabel } from './aspect-ratio.ts';
import { getImageChoices, getStyleChoices, replaceImageModel } from './image-choices.ts';
import { getNodeModelId, switchModelKeepingVariant } from './model-settings.ts';
import { findClosestAspectRatioOption } from './nearest-option.ts';
import { asChosen, type GeneratingNode, giveModel, keepChoice } from './node-choice.ts';
import type { NodeFeed } from './node-feed.ts';
import { repairSettings } from './orders.ts';
import { getVideoChoices, lacksReferences, replaceVideoModel } from './video-choices.ts';

/**
 * The changes that give a node the chosen model and settings, or the nearest that it can be generated
 * with now. Undefined if it has them. The result depends only on the choice, the inputs and the usable
 * models, so every detour leads back. `feed` must be that of the node `asChosen`.
 */
export function repairNode(
  node: GeneratingNode,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
): NodePatch | undefined {
  const chosen = asChosen(node);
  const possible = repairAll(chosen, feed, activeModelIds);
  return findChanges(node, { ...possible, choice: keepChoice(chosen, possible) });
}

/** Repairs until nothing changes: a new model has other settings, a new resolution fewer durations. */
function repairAll(
  node: GeneratingNode,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
): GeneratingNode {
  const repair = findRepair(node, feed, activeModelIds);
  return repair ? repairAll({ ...node, ...repair }, feed, activeModelIds) : node;
}

/** The changes between the nodes, always with the choice, so that they don't count as chosen themselves. */
function findChanges(node: GeneratingNode, now: GeneratingNode): NodePatch | undefined {
  const names = (['imageModel', 'videoModel', ...SETTING_NAMES] as const).filter(
    (name) => node[name] !== now[name],
  );
  const { choice } = now;
  const isSame = names.length === 0 && JSON.stringify(node.choice) === JSON.stringify(choice);
  return isSame
    ? undefined
    : { ...Object.fromEntries(names.map((name) => [name, now[name]])), choice };
}

function findRepair(
  node: GeneratingNode,
  feed: NodeFeed,
  activeModelIds: ReadonlySet<string>,
): NodePatch | undefined {
  const modelId = getNodeModelId(node);
  const inputCount = feed.inputs.length;
  const replaceBy = ({ id }: { id: string }) =>
    giveModel(node, switchModelKeepingVariant(modelId, id), inputCount);
  if (node.type === 'Image' || node.type === 'Style') {
    const getChoices = node.type === 'Style' ? getStyleChoices : getImageChoices;
    const choices = getChoices(modelId, inputCount, activeModelIds);
    const replacement = replaceImageModel(choices);
    if (replacement) return replaceBy(replacement);
    return choices.model && findSettings(node, node.type, feed, choices.aspectRatios);
  }
  if (node.type === 'Video') {
    const choices = getVideoChoices({ modelId, ...pickModelSettings(node) }, feed, activeModelIds);
    const replacement = replaceVideoModel(choices, feed);
    if (replacement) return replaceBy(replacement);
    const { model } = choices;
    if (!model) return undefined;
    if (modelId !== model.id && lacksReferences(modelId, feed)) return { videoModel: model.id };
    return findSettings(node, node.type, feed, model.aspectRatios);
  }
  return undefined;
}

/** The settings that must change for the node's model and its inputs. */
function findSettings(
  node: GeneratingNode,
  type: 'Image' | 'Style' | 'Video',
  feed: NodeFeed,
  aspectRatios: readonly string[],
) {
  const settings = pickModelSettings(node);
  const shape = type === 'Style' ? {} : takeOpenShape(node, feed, aspectRatios);
  const shaped = { ...settings, ...shape };
  const repair = repairSettings({ type, modelId: getNodeModelId(node), settings: shaped, feed });
  return changedSettings(settings, { ...shaped, ...repair });
}

/**
 * If nobody has chosen an aspect ratio, it is that of the picture or the clip that the node starts from.
 * Assets show who or what appears, and no shape. Without another input, the next result has that of the last.
 */
function takeOpenShape(
  { choice, aspectRatio }: GeneratingNode,
  { inputs, ratio, ownRatio }: NodeFeed,
  options: readonly string[],
) {
  if (!choice?.unchosen?.includes('aspectRatio') || !parseAspectRatioLabel(aspectRatio)) return {};
  const hasShape = inputs.some(({ type }) => !isAudioNodeType(type) && !isReferenceNodeType(type));
  const wanted = hasShape ? ratio : ownRatio;
  return { aspectRatio: findClosestAspectRatioOption(wanted, options, aspectRatio as string) };
}
