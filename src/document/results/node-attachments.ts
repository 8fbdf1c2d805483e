import { cutText } from '../../../shared/cut-text.ts';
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

/** Only what the node shows, or everything that was made for it. */
export type OutputMode = 'face' | 'all';

/** Media that go with a node, under addresses that the window can load. */
export interface NodeMediaPreview {
  previewUrl?: string;
  previewUrls?: string[];
  previewKind?: 'image' | 'video' | 'audio';
  videoUrl?: string;
  audioUrl?: string;
}

/** A node, or one of its pictures, as it is handed to a conversation. */
export interface NodeAttachmentItem extends NodeMediaPreview {
  id: string;
  nodeId: string;
  name: string;
  kind: NodeType;
  mediaType: string;
  /** In a few words, for a model that hasn't seen the node. */
  description: string;
  variantIndex?: number;
  variantCount?: number;
  imageUrls?: string[];
}

const MOST_PREVIEWS = 4;
const DESCRIPTION_LENGTH = 220;
const NAME_LENGTH = 48;

/** Which of its results the node shows. */
export const getSelectedVariantIndex = (node: WorkflowNode) =>
  shownPicture(node)?.index ?? getShownSlot(node)?.index ?? 0;

/** The pictures of a node, each once. */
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

/** What stands for a node among others: a clip by its last frame, if that is known. */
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

/** One picture of a node that has `count` of them. */
export function buildImageVariantAttachment(
  node: WorkflowNode,
  { url, index }: NodeOutput,
  count: number,
): NodeAttachmentItem {
  // What was brought or edited doesn't show what its prompt says.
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

const nameOf = ({ title = '' }: WorkflowNode, prompt: string, mediaType: string) =>
  title.trim() || cutText(prompt, NAME_LENGTH) || `${mediaType} node`;

const describe = (...parts: readonly (string | false)[]) =>
  cutText(parts.filter(Boolean).join(' | '), DESCRIPTION_LENGTH);

const list = (settings: Record<string, string | number | undefined>) =>
  Object.entries(settings)
    .flatMap(([name, value]) => (value ? `${name}: ${value}` : []))
    .join(', ');

/** A node as a conversation takes it: picture by picture, or as a whole. */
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

/** On which sides a row of attachments goes on out of sight; a pixel more or less is rounding. */
export function getAttachmentOverflowState({ scrollLeft, scrollWidth, clientWidth }: Strip) {
  const furthest = Math.max(0, scrollWidth - clientWidth);
  const isOverflowing = furthest > 1;
  return {
    isOverflowing,
    left: isOverflowing && scrollLeft > 1,
    right: isOverflowing && scrollLeft < furthest - 1,
  };
}
