import { takesInputs } from '../../shared/models/image-choices.ts';
import { buildModelPatch } from '../../shared/models/model-patch.ts';
import type { NodeFeed } from '../../shared/models/node-feed.ts';
import { canMakeVideo } from '../../shared/models/video-choices.ts';
import {
  findImageModel,
  findVideoModel,
  IMAGE_MODELS,
  type ImageModelEntry,
  OFFERED_IMAGE_MODELS,
  OFFERED_VIDEO_MODELS,
  VIDEO_MODELS,
  type VideoModelEntry,
} from '../../shared/providers.ts';
import {
  isImportedNode,
  isNodeAtWork,
  type NodePatch,
  type NodeType,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';

export type SelectionModel =
  { kind: 'image'; model: ImageModelEntry } | { kind: 'video'; model: VideoModelEntry };

export function getNodeModelEntry(node: WorkflowNode): SelectionModel | undefined {
  if (node.type === 'Image') {
    const model = findImageModel(node.imageModel) ?? IMAGE_MODELS[0];
    return model && { kind: 'image', model };
  }
  if (node.type === 'Video') {
    const model = findVideoModel(node.videoModel) ?? VIDEO_MODELS[0];
    return model && { kind: 'video', model };
  }
  return undefined;
}

/** The model that all pictures and clips have in common. Nobody generates the imported ones with others. */
export function getCommonSelectionModel(nodes: readonly WorkflowNode[]) {
  const made = nodes.filter((node) => !isImportedNode(node));
  const [first, ...others] = made.flatMap((node) => getNodeModelEntry(node) ?? []);
  return others.every(({ model }) => model === first?.model) ? first : undefined;
}

/** The models that at least one of the nodes could take right now. */
export const getSelectionModelMenu = (
  nodes: readonly WorkflowNode[],
  enabledModels?: ReadonlySet<string>,
) => listSelectionModels(offeredKinds(nodes), enabledModels);

export function offeredKinds(nodes: readonly WorkflowNode[]) {
  const isOffered = (type: NodeType) =>
    nodes.some((node) => node.type === type && !isNodeAtWork(node));
  return { image: isOffered('Image'), video: isOffered('Video') };
}

export function listSelectionModels(
  offered: ReturnType<typeof offeredKinds>,
  enabledModels?: ReadonlySet<string>,
): SelectionModel[] {
  const isEnabled = ({ id, aliases = [] }: { id: string; aliases?: readonly string[] }) =>
    !enabledModels || [id, ...aliases].some((name) => enabledModels.has(name));
  return [
    ...(offered.image ? OFFERED_IMAGE_MODELS.filter(isEnabled) : []).map(
      (model) => ({ kind: 'image', model }) as const,
    ),
    ...(offered.video ? OFFERED_VIDEO_MODELS.filter(isEnabled) : []).map(
      (model) => ({ kind: 'video', model }) as const,
    ),
  ];
}

/** One that is at work keeps its model. */
export const isMeantFor = (node: WorkflowNode, kind: SelectionModel['kind']) =>
  !isNodeAtWork(node) && node.type === (kind === 'image' ? 'Image' : 'Video');

/** Whether a node that is made from this could run with the model. */
export const takesFeed = ({ kind, model }: SelectionModel, feed: NodeFeed) =>
  kind === 'image' ? takesInputs(model, feed.inputs.length) : canMakeVideo(model, feed);

/** What the model changes in a node; nothing in one of another kind, or in one that is at work. */
export function buildSelectionModelPatch(
  node: WorkflowNode,
  { kind, model }: SelectionModel,
  inputCount = 0,
): NodePatch | undefined {
  return isMeantFor(node, kind) ? buildModelPatch(node, model.id, inputCount) : undefined;
}
