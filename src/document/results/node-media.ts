import { isAudioNodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { mediaUrlKey } from './media-key.ts';
import { getNodeDisplayUrl, shownPicture } from './shown-picture.ts';

/** The address of the shown result; with `all`, those of all pictures or clips. */
export function getNodeOutputs(node: WorkflowNode, { all = false } = {}): string[] {
  const shown = getNodeDisplayUrl(node);
  if (!shown) return [];
  return all ? distinct([shown, ...urlsOf(node)]) : [shown];
}

export const countNodeOutputs = (node: WorkflowNode) => getNodeOutputs(node, { all: true }).length;

/**
 * The media that the viewer shows, in the card's order, starting with the shown one. Sounds have none.
 */
export function getViewableMedia(node: WorkflowNode) {
  const shown = isAudioNodeType(node.type) ? undefined : getNodeDisplayUrl(node);
  if (!shown) return { urls: [], index: 0 };
  const urls = distinct(urlsOf(node));
  const index = urls.indexOf(shown);
  return index < 0 ? { urls: [shown], index: 0 } : { urls, index };
}

export interface NodeOutput {
  url: string;
  /** The index in the list that the result comes from. */
  index: number;
}

/** Finds a picture of the node by any of its addresses. */
export function findPicture(node: WorkflowNode, imageUrl: string): NodeOutput | undefined {
  const shown = shownPicture(node);
  const key = mediaUrlKey(imageUrl);
  return [...(shown ? [shown] : []), ...listOutputs(node)].find(
    ({ url }) => mediaUrlKey(url) === key,
  );
}

/** All results of the node. They are stored in several lists, so some appear more than once. */
export const listOutputs = (node: WorkflowNode): NodeOutput[] =>
  [
    ...(node.imageVariations ?? []).map(({ status, url }, index) => ({
      url: status === 'success' ? url : undefined,
      index,
    })),
    ...(node.resultUrls ?? []).map((url, index) => ({ url, index })),
    { url: node.resultUrl, index: 0 },
  ].filter((output): output is NodeOutput => Boolean(output.url));

const urlsOf = (node: WorkflowNode) => listOutputs(node).map(({ url }) => url);

const distinct = (texts: readonly string[]) => [
  ...new Set(texts.map((text) => text.trim()).filter(Boolean)),
];
