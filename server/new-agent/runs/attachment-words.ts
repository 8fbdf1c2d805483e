import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { oneLine, title, word } from '../prompt/prompt-text.ts';

const LONGEST_NODE_SUMMARY = 900;

/** Describes an attachment that the model can't see, and how it can look at it. */
export function describeAttachment(attachment: AgentRunAttachment, canvas?: AgentCanvasContext) {
  const { name } = attachment;
  switch (mediumOf(attachment)) {
    case 'video':
      return `${introduce('video', attachment, canvas)} Use analyze_video with this nodeId or videoUrl when the user asks about its visual or temporal content.`;
    case 'audio':
      return introduce('audio', attachment, canvas);
    case 'document':
      return `Project document available in the project documents context: ${title(name) || 'Document'}.`;
    case 'image': {
      const urls = pictureUrlsOf(attachment);
      if (!urls.length) return '';
      return `${introduce('image', attachment, canvas)} ${tellHowToLook(attachment, urls)}`;
    }
  }
}

export function mediumOf(attachment: AgentRunAttachment) {
  const { kind, mediaType = '', previewKind, videoUrl, audioUrl } = attachment;
  const family = familyOf(mediaType);
  if (family === 'video' || previewKind === 'video' || videoUrl) return 'video';
  if (family === 'audio' || previewKind === 'audio' || audioUrl) return 'audio';
  const isDocument = kind === 'project-document' || mediaType.toLowerCase() === 'text/markdown';
  return isDocument ? 'document' : 'image';
}

export function pictureUrlsOf(attachment: AgentRunAttachment) {
  const { mediaType, imageUrls = [], previewUrls = [], previewUrl = '' } = attachment;
  if (mediaType && familyOf(mediaType) !== 'image' && !imageUrls.length) return [];
  return [...new Set([...imageUrls, ...previewUrls, previewUrl].filter((url) => url.trim()))];
}

export function introduce(
  medium: 'image' | 'video' | 'audio',
  { name, nodeId, kind, videoUrl, audioUrl, description }: AgentRunAttachment,
  canvas?: AgentCanvasContext,
) {
  const sentence = (label: string, value: string | undefined) =>
    value && `${label}: ${word(value)}.`;
  const summary = summarizeNode(nodeId, canvas);
  return [
    `Attached canvas ${medium}: ${title(name)}.`,
    sentence('nodeId', nodeId),
    kind && `node type: ${oneLine(kind)}.`,
    medium === 'video' && sentence('videoUrl', videoUrl),
    medium === 'audio' && sentence('audioUrl', audioUrl),
    sentence('attachment details', description),
    summary && `node/control data: ${summary}`,
  ]
    .filter(Boolean)
    .join(' ');
}

/** The tool to look at a picture, with the picture's address or, for an inline one, its node. */
export function tellHowToLook({ nodeId }: AgentRunAttachment, urls: readonly string[]) {
  const addresses = urls.filter((url) => !url.startsWith('data:')).map(word);
  if (addresses.length) {
    return `imageUrl: ${addresses.join(', ')}. Use read_image with this imageUrl to look at it.`;
  }
  return nodeId ? 'Use read_image with this nodeId to look at it.' : '';
}

function summarizeNode(nodeId: string | undefined, canvas: AgentCanvasContext | undefined) {
  const node = canvas?.nodes?.find(({ id }) => id === nodeId);
  if (!node) return '';
  const { id, type, title, status } = node;
  const affordance = canvas?.nodeAffordances?.[id];
  return JSON.stringify({ id, type, title, status, affordance }).slice(0, LONGEST_NODE_SUMMARY);
}

const familyOf = (mediaType: string) => mediaType.toLowerCase().split('/')[0];
