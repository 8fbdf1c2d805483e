import { cutText } from '../../../shared/cut-text.ts';
import { ownTitleOf } from '../../../shared/node-title.ts';
import {
  isAudioNodeType,
  isImageLikeNode,
  isVideoNode,
  type NodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { resolveMediaUrl } from '../../backend/media-url.ts';
import { mediaUrlKey } from './media-key.ts';
import { listOutputs, type NodeOutput } from './node-media.ts';
import { getShownSlot, shownPicture } from './shown-picture.ts';

/** Only the shown result, or all results. */
export type OutputMode = 'face' | 'all';

/** The media of a node, with addresses that the window can load. */
interface NodeMediaPreview {
  previewUrl?: string;
  previewUrls?: string[];
  previewKind?: 'image' | 'video' | 'audio';
  videoUrl?: string;
  audioUrl?: string;
}

/** A node, or one of its pictures, as an attachment of a message. */
interface NodeAttachmentItem extends NodeMediaPreview {
  id: string;
  nodeId: string;
  name: string;
  kind: NodeType;
  mediaType: string;
  /** A short description for a language model that doesn't see the node. */
  description: string;
  variantIndex?: number;
  variantCount?: number;
  imageUrls?: string[];
}

const MOST_PREVIEWS = 4;
const DESCRIPTION_LENGTH = 220;
const NAME_LENGTH = 48;

/** The index of the shown result. */
export const getSelectedVariantIndex = (node: WorkflowNode) =>
  shownPicture(node)?.index ?? getShownSlot(node)?.index ?? 0;

/** The pictures of a node without duplicates. */
export function getNodeImageOutputs(node: WorkflowNode, mode: OutputMode): NodeOutput[] {
  const byKey = new Map<string, NodeOutput>();
  for (const { url: address, index } of mode === 'all' ? listAll(node) : listShown(node)) {
    const url = resolveMediaUrl(address.trim());
    const key = mediaUrlKey(url);
    if (url && !byKey.has(key)) byKey.set(key, { url, index });
  }
  return [...byKey.values()];
}

const listShown = (node: WorkflowNode) => [shownPicture(node) ?? []].flat();

const listAll = (node: WorkflowNode) => [
  ...listOutputs(node),
  { url: node.selectedVideoFrameUrl ?? '', index: 0 },
];

/** The preview of a node's media. For a clip it is the last frame, if there is one. */
export function getNodeMediaPreview(node: WorkflowNode, mode: OutputMode): NodeMediaPreview {
  const { resultUrl, inputUrl, lastFrame, selectedVideoFrameUrl } = node;
  if (isVideoNode(node)) {
    const clips = addressesOf(resultUrl, inputUrl);
    const frames = addressesOf(lastFrame, selectedVideoFrameUrl);
    const preview = frames.length > 0 ? previewOf('image', frames) : previewOf('video', clips);
    return { ...preview, videoUrl: clips[0] };
  }
  if (isAudioNodeType(node.type)) {
    const sounds = addressesOf(resultUrl);
    return { ...previewOf('audio', sounds), audioUrl: sounds[0] };
  }
  if (!isImageLikeNode(node)) return {};
  return previewOf(
    'image',
    getNodeImageOutputs(node, mode).map(({ url }) => url),
  );
}

const addressesOf = (...urls: readonly (string | undefined)[]) => [
  ...new Set(urls.map((url) => resolveMediaUrl(url?.trim())).filter(Boolean)),
];

const previewOf = (previewKind: NodeMediaPreview['previewKind'], urls: readonly string[]) => ({
  previewKind,
  previewUrl: urls[0],
  previewUrls: urls.slice(0, MOST_PREVIEWS),
});

/** The attachment for one picture of a node, which has `count` pictures. */
export function buildImageVariantAttachment(
  node: WorkflowNode,
  { url, index }: NodeOutput,
  count: number,
): NodeAttachmentItem {
  // The prompt of an uploaded or edited picture doesn't describe it.
  const isMade = !node.isUploadedAsset && !node.isEditedAsset;
  const prompt = isMade ? node.prompt.trim() : '';
  const name = nameOf(node, prompt, 'Image');
  const { id, type, imageModel, aspectRatio, resolution, status } = node;
  return {
    id: `${id}:image:${index}`,
    nodeId: id,
    variantIndex: index,
    variantCount: count,
    name: count > 1 ? `${name} #${index + 1}` : name,
    kind: type,
    mediaType: 'Image',
    imageUrls: [url],
    ...previewOf('image', [url]),
    description: describe(
      prompt,
      count > 1 && `attached image variant: ${index + 1}/${count}`,
      list({ imageModel, aspectRatio, resolution, status }),
    ),
  };
}

function buildNodeAttachment(node: WorkflowNode, mode: OutputMode): NodeAttachmentItem {
  const { id, type, videoModel, aspectRatio, resolution, audioViewMode, status } = node;
  const { videoDuration: duration, uploadedAssetMimeType: mimeType } = node;
  const prompt = node.prompt.trim();
  const mediaType = isVideoNode(node) ? 'Video' : isAudioNodeType(type) ? 'Audio' : type;
  const settings = { videoModel, aspectRatio, resolution, duration, mimeType, audioViewMode };
  return {
    id: `${id}:node`,
    nodeId: id,
    name: nameOf(node, prompt, mediaType),
    kind: type,
    mediaType,
    ...getNodeMediaPreview(node, mode),
    description: describe(prompt, list({ ...settings, status })),
  };
}

const nameOf = (node: WorkflowNode, prompt: string, mediaType: string) =>
  ownTitleOf(node)?.trim() || cutText(prompt, NAME_LENGTH) || `${mediaType} node`;

const describe = (...parts: readonly (string | false)[]) =>
  cutText(parts.filter(Boolean).join(' | '), DESCRIPTION_LENGTH);

const list = (settings: Record<string, string | number | undefined>) =>
  Object.entries(settings)
    .flatMap(([name, value]) => (value ? `${name}: ${value}` : []))
    .join(', ');

/** The attachments for a node: one for each picture, or one for any other node. */
export function getNodeAttachmentItems(
  node: WorkflowNode,
  mode: OutputMode = 'face',
): NodeAttachmentItem[] {
  if (!isImageLikeNode(node)) return [buildNodeAttachment(node, mode)];
  const outputs = getNodeImageOutputs(node, mode);
  const count = getNodeImageOutputs(node, 'all').length || outputs.length;
  return outputs.map((output) => buildImageVariantAttachment(node, output, count));
}

type Strip = Pick<Element, 'scrollLeft' | 'scrollWidth' | 'clientWidth'>;

/**
 * The sides on which a scrolling row of attachments goes on. Differences of up to a pixel are rounding
 * errors.
 */
export function getAttachmentOverflowState({ scrollLeft, scrollWidth, clientWidth }: Strip) {
  const furthest = Math.max(0, scrollWidth - clientWidth);
  const isOverflowing = furthest > 1;
  return {
    isOverflowing,
    left: isOverflowing && scrollLeft > 1,
    right: isOverflowing && scrollLeft < furthest - 1,
  };
}
