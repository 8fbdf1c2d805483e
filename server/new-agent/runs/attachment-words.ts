/*
 * Finds out what kind of thing an attachment is and puts it into sentences for the model. The
 * medium is decided first, from media type, preview kind and addresses, and it selects the
 * sentences. The introduction names the attachment and its node, and further text says which tool
 * can look at it. Names and addresses go through the prompt's text helpers before they enter a
 * sentence.
 */
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import type { AgentRunAttachment } from '../../../shared/agent/run.ts';
import { LONGEST_ATTACHED_TEXT } from '../../../shared/agent/shown-prompts.ts';
import { oneLine, quote, title, word } from '../prompt/prompt-text.ts';

const LONGEST_NODE_SUMMARY = 900;

/** Describes an attachment that the model can't see, and how it can look at it. */
export function describeAttachment(attachment: AgentRunAttachment, canvas?: AgentCanvasContext) {
  const { name, nodeId } = attachment;
  switch (mediumOf(attachment)) {
    case 'video':
      return `${introduce('video', attachment, canvas)} Use analyze_video with this ${nodeId ? 'nodeId or ' : ''}videoUrl when the user asks about its visual or temporal content.`;
    case 'audio':
      return introduce('audio', attachment, canvas);
    case 'document':
      // Gives the name alone, as the content has its place in the project documents of the system
      // prompt.
      return `Project document available in the project documents context: ${title(name) || 'Document'}.`;
    case 'image':
      return `${introduce('image', attachment, canvas)} ${tellHowToLook(attachment, pictureUrlsOf(attachment))}`;
    case 'node':
      return `${introduce('node', attachment, canvas)}${describeWords(attachment, canvas)}`;
  }
}

/**
 * The order of the checks matters, because an attachment can match several. A clip with a preview
 * picture has a videoUrl and counts as video; if pictures were checked first, it would be shown as
 * a still image.
 */
export function mediumOf(attachment: AgentRunAttachment) {
  const { kind, mediaType = '', previewKind, videoUrl, audioUrl } = attachment;
  const family = familyOf(mediaType);
  if (family === 'video' || previewKind === 'video' || videoUrl) return 'video';
  if (family === 'audio' || previewKind === 'audio' || audioUrl) return 'audio';
  if (kind === 'project-document' || mediaType.toLowerCase() === 'text/markdown') return 'document';
  return pictureUrlsOf(attachment).length > 0 ? 'image' : 'node';
}

export function pictureUrlsOf(attachment: AgentRunAttachment) {
  const { mediaType, imageUrls = [], previewUrls = [], previewUrl = '' } = attachment;
  // Previews of something that isn't a picture don't count: media type 'Text' with just a
  // previewUrl gives an empty list. If it has imageUrls, they count, and the previews with them.
  if (mediaType && familyOf(mediaType) !== 'image' && !imageUrls.length) return [];
  // The full pictures come before the previews, which matters when there is room for some of them
  // only. An address that occurs in both is kept once, at its first place.
  return [...new Set([...imageUrls, ...previewUrls, previewUrl].filter((url) => url.trim()))];
}

export function introduce(
  medium: 'image' | 'video' | 'audio' | 'node',
  attachment: AgentRunAttachment,
  canvas?: AgentCanvasContext,
) {
  const { id, name, nodeId, kind, videoUrl, audioUrl, description } = attachment;
  // Without a value this gives something falsy, which the filter at the end of the list removes.
  const sentence = (label: string, value: string | undefined) =>
    value && `${label}: ${word(value)}.`;
  const summary = summarizeNode(nodeId, canvas);
  // An attachment that isn't on the canvas yet offers its own id as nodeId, so that the model can
  // already name it in connectNodes.
  return [
    `Attached ${nodeId ? 'canvas ' : ''}${medium}: ${title(name)}.`,
    sentence('nodeId', nodeId),
    !nodeId && id && `nodeId: ${word(id)}. ${BECOMES_A_NODE}`,
    nodeId && kind && `node type: ${oneLine(kind)}.`,
    medium === 'video' && sentence('videoUrl', videoUrl),
    medium === 'audio' && sentence('audioUrl', audioUrl),
    sentence('attachment details', description),
    summary && `node/control data: ${summary}`,
  ]
    .filter(Boolean)
    .join(' ');
}

const BECOMES_A_NODE =
  'It becomes a node on the canvas as soon as connectNodes names this nodeId. Connect it to each picture or clip that is made from it or shows it.';

/** The words of a text node as they are on the canvas. */
function describeWords({ nodeId }: AgentRunAttachment, canvas?: AgentCanvasContext) {
  // An unknown node gives an empty object here, so type and prompt are undefined and no text is
  // added.
  const { type, prompt } = canvas?.nodes?.find(({ id }) => id === nodeId) ?? {};
  return type === 'Text' && prompt ? ` text: ${quote(prompt.slice(0, LONGEST_ATTACHED_TEXT))}` : '';
}

/** The tool to look at a picture, with the picture's address or, for an inline one, its node. */
export function tellHowToLook({ nodeId }: AgentRunAttachment, urls: readonly string[]) {
  // Inline pictures are left out, because their address is the whole picture. If nothing else
  // remains, the node has to serve, and without a node there is no hint.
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
  // The cut can fall in the middle of the JSON, so the result is for reading and not for parsing.
  // The id comes first and the affordance last, so the affordance is cut first.
  return JSON.stringify({ id, type, title, status, affordance }).slice(0, LONGEST_NODE_SUMMARY);
}

const familyOf = (mediaType: string) => mediaType.toLowerCase().split('/')[0];
