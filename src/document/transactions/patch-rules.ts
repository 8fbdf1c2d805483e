/*
 * Judges whether a node may get the fields of a patch, and answers the first objection as text, or
 * undefined. Tables of rules tie fields to node types; further checks compare trim ranges, frames,
 * models and modes. Several of them lay the patch over the node first, so that one changed field
 * is judged together with what the node already holds. Nothing is changed or thrown here; that is
 * left to the callers. References to assets and other nodes are a separate check, since they need
 * more than the node and the model lists.
 */
import type {
  AgentReferenceAsset,
  CanvasCapabilities,
  ImageCapability,
  VideoCapability,
} from '../../../shared/agent/canvas-context.ts';
import {
  type AgentNodeField,
  type AgentNodePatch,
  agentSettingsOf,
} from '../../../shared/agent/node-schema.ts';
import type { SettingOf } from '../../../shared/generation-settings.ts';
import { isMotionControlModel } from '../../../shared/models/video-mode.ts';
import {
  isReferenceNodeType,
  isVideoNode,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { hasVideoFrameSourceConflict } from '../inputs/connections.ts';
import type { NodeIndex } from '../node-index.ts';

/**
 * Ties fields to the node types that may have them. The name includes its verb, because the
 * message goes on with "not allowed for node type".
 */
interface FieldRule {
  fields: readonly AgentNodeField[];
  belongsTo(type: NodeType): boolean;
  name: string;
}

const makesPictures = (type: NodeType) => type === 'Image';
const makesClips = (type: NodeType) => type === 'Video';
const makesMedia = (type: NodeType) => makesPictures(type) || makesClips(type);

const RATIO_FIELDS = 'Aspect ratio and resolution fields are';
/** Settings that images and videos share, as the error messages name them. */
const COMMON_SETTINGS: Record<SettingOf<'image'> & SettingOf<'video'>, string> = {
  webSearch: 'Web search is',
  aspectRatio: RATIO_FIELDS,
  resolution: RATIO_FIELDS,
};
/**
 * The shared settings have to be taken out. If aspectRatio stayed in the image list, the rule for
 * image fields would refuse it on every Video node.
 */
const ownSettingsOf = (made: 'image' | 'video') =>
  agentSettingsOf(made).filter((name) => !(name in COMMON_SETTINGS));

/**
 * The order counts: if a patch breaks several rules, the first one in this list is reported.
 */
const GENERATION_FIELDS: readonly FieldRule[] = [
  {
    fields: ['imageModel', 'activeStyleId', ...ownSettingsOf('image')],
    belongsTo: makesPictures,
    name: 'Image generation fields are',
  },
  {
    fields: ['videoModel', 'videoMode', ...ownSettingsOf('video')],
    belongsTo: makesClips,
    name: 'Video generation fields are',
  },
  ...Object.entries(COMMON_SETTINGS).map(([field, name]) => ({
    fields: [field as keyof typeof COMMON_SETTINGS],
    belongsTo: makesMedia,
    name,
  })),
  {
    fields: ['trimStart', 'trimEnd'],
    belongsTo: (type) => type === 'Video Trim',
    name: 'Trim fields are',
  },
];
/**
 * Kept apart from the generation fields, because validateNodePatch asks for these last, after the
 * model and the mode.
 */
const REFERENCE_FIELDS: readonly FieldRule[] = [
  {
    fields: ['styleId', 'referenceAssetId', 'referenceId', 'referenceKind'],
    belongsTo: isReferenceNodeType,
    name: 'Reference identity fields are',
  },
];

/** The reason why a node can't have these fields; undefined if it can. The agent reads the text. */
export const validateNodePatch = (
  node: WorkflowNode,
  patch: AgentNodePatch,
  capabilities: CanvasCapabilities,
): string | undefined =>
  (Object.keys(patch).length === 0 ? 'Patch is empty' : undefined) ??
  refuseFields(node, patch, GENERATION_FIELDS) ??
  refuseTrim(node, patch) ??
  refuseFrame(node, patch) ??
  refuseModel(node, patch, capabilities) ??
  refuseVideoMode(node, patch, capabilities) ??
  refuseFields(node, patch, REFERENCE_FIELDS);

/**
 * Only fields that are set can break a rule. A trimStart on an Image node gives 'Trim fields are
 * not allowed for node type "Image"'.
 */
function refuseFields(
  { type }: WorkflowNode,
  patch: AgentNodePatch,
  rules: readonly FieldRule[],
): string | undefined {
  const broken = rules.find(({ fields, belongsTo }) => !belongsTo(type) && hasAny(patch, fields));
  return broken && `${broken.name} not allowed for node type "${type}"`;
}

/**
 * Compares with undefined instead of testing for truth, so that 0, false and an empty string count
 * as set.
 */
const hasAny = (patch: AgentNodePatch, fields: readonly AgentNodeField[]) =>
  fields.some((field) => patch[field] !== undefined);

function refuseTrim(node: WorkflowNode, patch: AgentNodePatch) {
  // On a node trimmed from 2 to 8, a patch with only a trimStart of 9 is refused, since 9 would be
  // compared with the 8 that stays. A range with one open end passes.
  const { trimStart, trimEnd } = { ...node, ...patch };
  const isBackwards = trimStart !== undefined && trimEnd !== undefined && trimStart >= trimEnd;
  return isBackwards ? 'Field "trimStart" must be less than "trimEnd"' : undefined;
}

function refuseFrame({ type }: WorkflowNode, patch: AgentNodePatch) {
  const isMeant = hasAny(patch, ['selectedVideoFrameTime', 'selectedVideoFrameSourceNodeId']);
  if (isMeant && type !== 'Image') {
    return 'Selected video frame fields are only allowed on Image nodes';
  }
  // A missing time counts as 0 and passes, as does 0 itself.
  return (patch.selectedVideoFrameTime ?? 0) < 0
    ? 'Field "selectedVideoFrameTime" must be a finite non-negative number'
    : undefined;
}

function refuseModel(
  node: WorkflowNode,
  patch: AgentNodePatch,
  { imageModels, videoModels }: CanvasCapabilities,
) {
  // The values the node would have afterwards. A patch that only switches the model is refused if
  // the node's present 16:9 isn't among the new model's shapes.
  const { aspectRatio, resolution, videoDuration: duration } = { ...node, ...patch };
  const isPicture = patch.imageModel || (patch.aspectRatio && node.type === 'Image');
  if (isPicture) {
    // The patch comes first, then the node's own image model, and the general model field if that
    // one is empty.
    const modelId = patch.imageModel ?? (node.imageModel || node.model);
    return validateModelChoice({
      modelId,
      models: imageModels,
      kind: 'image',
      aspectRatio,
      resolution,
    });
  }
  // The length is compared with undefined, because 0 would otherwise slip past as if no length had
  // been given.
  const isClip = patch.videoModel || (patch.videoDuration !== undefined && node.type === 'Video');
  if (!isClip) return undefined;
  const modelId = patch.videoModel ?? (node.videoModel || node.model);
  return validateModelChoice({
    modelId,
    models: videoModels,
    kind: 'video',
    aspectRatio,
    resolution,
    duration,
  });
}

interface ModelChoice {
  modelId: string;
  models: readonly (ImageCapability | VideoCapability)[];
  kind: 'image' | 'video';
  aspectRatio?: string;
  resolution?: string;
  duration?: number;
}

/**
 * Values that aren't given are passed over, and so is the whole check without a model id. A given
 * value needs a list that contains it: a model that states no aspect ratios refuses every ratio.
 */
export function validateModelChoice(choice: ModelChoice): string | undefined {
  const { modelId, models, kind, aspectRatio, resolution, duration } = choice;
  if (!modelId) return undefined;
  const model = findCapability(models, modelId);
  if (!model) return `Unknown ${kind} model "${modelId}"`;
  const by = `is not supported by ${kind} model "${model.id}"`;
  if (aspectRatio && !model.aspectRatios?.includes(aspectRatio)) {
    return `Aspect ratio "${aspectRatio}" ${by}`;
  }
  if (resolution && !model.resolutions?.includes(resolution)) {
    return `Resolution "${resolution}" ${by}`;
  }
  // Only video models have durations. For any other kind the list is undefined, and a given
  // duration would be refused.
  const durations = model.kind === 'video' ? model.durations : undefined;
  return duration !== undefined && !durations?.includes(duration)
    ? `Duration "${duration}" ${by}`
    : undefined;
}

/**
 * Aliases count as well as ids, and the first match wins. Callers name the found model by its id,
 * so a message may show another name than the one that was asked for.
 */
export const findCapability = <Model extends ImageCapability | VideoCapability>(
  models: readonly Model[],
  modelId: string,
) => models.find(({ id, aliases }) => id === modelId || aliases?.includes(modelId));

function refuseVideoMode(
  node: WorkflowNode,
  patch: AgentNodePatch,
  { videoModels }: CanvasCapabilities,
) {
  // A new model is also compared with the mode the node already has. If a node is in
  // frame-to-frame mode, switching to a model without supportsMultiImage is refused, though the
  // patch doesn't mention the mode.
  if (node.type !== 'Video' || !hasAny(patch, ['videoMode', 'videoModel'])) return undefined;
  const modelId = patch.videoModel ?? (node.videoModel || node.model);
  const model = findCapability(videoModels, modelId);
  const refuse = (what: string) => `Video model "${model?.id ?? modelId}" does not support ${what}`;
  switch (patch.videoMode ?? node.videoMode) {
    case 'frame-to-frame':
      // This mode needs a stated yes, so an unknown model is refused. Video editing below is
      // refused only on a stated no.
      return model?.supportsMultiImage ? undefined : refuse('frame-to-frame inputs');
    case 'reference':
      // Motion control takes a picture of the character as a reference, so these models pass
      // whatever they state about reference images.
      return model?.supportsReferenceImages || isMotionControlModel(model?.id)
        ? undefined
        : refuse('reference images');
    case 'video-edit':
      return model?.supportsVideoEdit === false ? refuse('video edit inputs') : undefined;
    default:
      return undefined;
  }
}

/** The reason why a node can't use the references in the patch; undefined if it can. */
export function validateReferencePatch(
  node: WorkflowNode,
  patch: AgentNodePatch,
  nodes: NodeIndex,
  referenceAssets: readonly Pick<AgentReferenceAsset, 'id'>[],
): string | undefined {
  const { referenceAssetId: assetId, selectedVideoFrameSourceNodeId: sourceId } = patch;
  if (assetId && !referenceAssets.some(({ id }) => id === assetId)) {
    return `Reference asset "${assetId}" was not found`;
  }
  // A time alone is enough if the node already has a clip: it then moves to another moment of the
  // same one. Without a clip there is nothing the time could refer to.
  if (sourceId === undefined) {
    const lacksSource =
      patch.selectedVideoFrameTime !== undefined && !node.selectedVideoFrameSourceNodeId;
    return lacksSource
      ? 'selectedVideoFrameSourceNodeId is required when setting selectedVideoFrameTime'
      : undefined;
  }
  // The clip has to be among the given nodes already. Its existence and type are checked before
  // the conflict, which compares it with the node's other video sources.
  const source = nodes.get(sourceId);
  if (!source) return `Selected video frame source "${sourceId}" was not found`;
  if (!isVideoNode(source)) {
    return 'Selected video frame source must be a Video or Video Trim node';
  }
  return hasVideoFrameSourceConflict(source, node, nodes)
    ? 'Image node with selected video frame can only have one video source'
    : undefined;
}
