import {
  isAudioNodeType,
  isImageLikeNode,
  isVideoNode,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { clampIndex } from './clamp.ts';
import { indexNodes } from './node-index.ts';

/** The picture or clip that the card shows. */
export function getNodeDisplayUrl(node: WorkflowNode) {
  const index = node.carouselIndex ?? 0;
  const variations = node.imageVariations?.filter(({ status, url }) => status === 'success' && url);
  const shown = node.imageVariations?.[index];
  return (
    node.selectedVideoFrameUrl ||
    (shown?.status === 'success' && shown.url) ||
    variations?.[0]?.url ||
    node.resultUrls?.[index] ||
    node.resultUrl ||
    undefined
  );
}

/** The still picture that stands for a node: a clip's is one of its frames. */
export const getNodeStillUrl = (node: WorkflowNode) =>
  isVideoNode(node) ? node.lastFrame || node.selectedVideoFrameUrl : getNodeDisplayUrl(node);

/** What the node gives to its children; with `all`, every picture of an image. */
export function getNodeOutputs(node: WorkflowNode, { all = false } = {}): string[] {
  if (isVideoNode(node) || isAudioNodeType(node.type)) return filled([node.resultUrl]);
  const shown = getNodeDisplayUrl(node);
  if (!shown) return [];
  return all ? distinct([shown, ...allResults(node)]) : [shown];
}

export const countNodeOutputs = (node: WorkflowNode) => getNodeOutputs(node, { all: true }).length;

/** The picture that stands for an image-like node when others refer to it. */
export function getReferenceImageUrl(node: WorkflowNode) {
  if (!isImageLikeNode(node)) return undefined;
  const results = node.resultUrls;
  return results?.length
    ? results[clampIndex(node.carouselIndex, results.length)]
    : getNodeDisplayUrl(node);
}

export function getReferenceImageUrls(node: WorkflowNode, limit = 4) {
  if (!isImageLikeNode(node)) return [];
  return distinct([getReferenceImageUrl(node), ...(node.resultUrls ?? []), node.resultUrl]).slice(
    0,
    limit,
  );
}

/** Everything that is written for a node: its own prompt, what feeds it, and its chips. */
export function getNodePrompts(node: WorkflowNode, nodes: readonly WorkflowNode[]) {
  const index = indexNodes(nodes);
  const written = node.parentIds
    .map((id) => index.get(id))
    .filter((parent) => parent?.type === 'Text' || parent?.type === 'Style');
  return distinct([
    node.prompt,
    ...written.map((parent) => parent?.prompt),
    ...(node.carouselSettings ?? []).map((settings) => settings.prompt),
    ...(node.promptChips ?? []).map((chip) => chip.prompt),
  ]);
}

const allResults = (node: WorkflowNode) => [
  ...(node.imageVariations ?? [])
    .filter(({ status }) => status === 'success')
    .map(({ url }) => url),
  ...(node.resultUrls ?? []),
  node.resultUrl,
];

const filled = (texts: readonly (string | undefined)[]) =>
  texts.map((text) => text?.trim() ?? '').filter(Boolean);

const distinct = (texts: readonly (string | undefined)[]) => [...new Set(filled(texts))];
