import { takesInputs } from '../../shared/models/image-choices.ts';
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
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import { chooseModelFor } from './model-settings.ts';

export type SelectionModel =
  { kind: 'image'; model: ImageModelEntry } | { kind: 'video'; model: VideoModelEntry };

/** The model of a picture or a clip. Imported ones have none. */
export function getNodeModelEntry(node: WorkflowNode): SelectionModel | undefined {
  if (isImportedNode(node)) return undefined;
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

/** The model that all pictures and clips have in common. */
export function getCommonSelectionModel(nodes: readonly WorkflowNode[]) {
  const [first, ...others] = nodes.flatMap((node) => getNodeModelEntry(node) ?? []);
  return others.every(({ model }) => model === first?.model) ? first : undefined;
}

/** The models that at least one of the nodes can use now. */
export const getSelectionModelMenu = (
  nodes: readonly WorkflowNode[],
  enabledModels?: ReadonlySet<string>,
) => listSelectionModels(offeredKinds(nodes), enabledModels);

export function offeredKinds(nodes: readonly WorkflowNode[]) {
  const isOffered = (kind: SelectionModel['kind']) =>
    nodes.some((node) => canChangeModel(node, kind));
  return { image: isOffered('image'), video: isOffered('video') };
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

/** Whether the model can be set for this node. Nodes that are being generated keep theirs. */
export const canChangeModel = (node: WorkflowNode, kind: SelectionModel['kind']) =>
  !isNodeAtWork(node) && getNodeModelEntry(node)?.kind === kind;

/** Whether the model can generate from these inputs. */
export const takesFeed = ({ kind, model }: SelectionModel, feed: NodeFeed) =>
  kind === 'image' ? takesInputs(model, feed.inputs.length) : canMakeVideo(model, feed);

/** The change that sets the model of a node. Undefined if the model can't be set for it. */
export function buildSelectionModelPatch(
  node: WorkflowNode,
  { kind, model }: SelectionModel,
  inputCount = 0,
): NodePatch | undefined {
  return canChangeModel(node, kind) ? chooseModelFor(node, model.id, inputCount) : undefined;
}
