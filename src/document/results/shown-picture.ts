import { clampIndex } from '../../../shared/clamp.ts';
import { parseAspectRatioLabel } from '../../../shared/models/aspect-ratio.ts';
import {
  type ImageVariation,
  isAudioNodeType,
  isVideoNode,
  type NodePatch,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { resultUrlsOf } from './image-results.ts';

type SourceKind =
  | 'selected-video-frame'
  | 'image-variation'
  | 'result-url-array'
  | 'result-url'
  | 'video-last-frame';

/** The picture that a node shows, and its place among the node's results. */
interface ShownPicture {
  url: string;
  index: number;
  count: number;
  sourceKind: SourceKind;
}

/** A place in the carousel: a picture, or one that is still being generated or has failed. */
type ResultSlot = ImageVariation & Omit<ShownPicture, 'url'>;

const found = (url: string): ImageVariation => ({ status: 'success', url });
const isThere = (slot: ImageVariation | undefined) => slot?.status === 'success' && slot.url;

function slotsOf(node: WorkflowNode): { slots: readonly ImageVariation[]; sourceKind: SourceKind } {
  const { selectedVideoFrameUrl: frame, imageVariations = [] } = node;
  if (frame && !isVideoNode(node)) {
    return { slots: [found(frame)], sourceKind: 'selected-video-frame' };
  }
  const results = resultUrlsOf(node);
  if (results.length === 0 || imageVariations.some(isThere)) {
    return { slots: imageVariations, sourceKind: 'image-variation' };
  }
  const sourceKind = node.resultUrls?.length ? 'result-url-array' : 'result-url';
  return { slots: results.map(found), sourceKind };
}

/**
 * The current place in the carousel. For a clip it is that of `resultUrl`, which connected nodes use.
 */
function placeIn(slots: readonly ImageVariation[], node: WorkflowNode) {
  const clip = isVideoNode(node) ? slots.findIndex(({ url }) => url === node.resultUrl) : -1;
  return clip < 0 ? clampIndex(node.carouselIndex, slots.length) : clip;
}

/** The carousel place that the card shows; undefined without any results. */
export function getShownSlot(node: WorkflowNode): ResultSlot | undefined {
  const { slots, sourceKind } = slotsOf(node);
  const index = placeIn(slots, node);
  return slots[index] && { ...slots[index], index, count: slots.length, sourceKind };
}

/**
 * The picture that a node shows and that connected nodes, the clipboard and downloads use. If the
 * current one has failed, it is the first that exists.
 */
export function shownPicture(node: WorkflowNode): ShownPicture | undefined {
  if (node.type === 'Text' || isAudioNodeType(node.type)) return undefined;
  const { slots, sourceKind } = slotsOf(node);
  const place = placeIn(slots, node);
  const count = slots.length;
  if (isVideoNode(node)) {
    const { lastFrame: url } = node;
    return url ? { url, index: place, count, sourceKind: 'video-last-frame' } : undefined;
  }
  const index = isThere(slots[place]) ? place : slots.findIndex(isThere);
  const url = slots[index]?.url;
  return url ? { url, index, count, sourceKind } : undefined;
}

/** The address of the node's clip, sound or picture, as connected nodes and downloads use it. */
export const getNodeDisplayUrl = (node: WorkflowNode) =>
  ((isVideoNode(node) || isAudioNodeType(node.type)) && node.resultUrl) || shownPicture(node)?.url;

/** The index of the shown picture in `resultUrls`, where failed variations are missing. */
export const shownResultIndex = (node: WorkflowNode) =>
  node.imageVariations?.length
    ? Math.max(0, resultUrlsOf(node).indexOf(shownPicture(node)?.url ?? ''))
    : (node.carouselIndex ?? 0);

/** The words that the shown result was made from. Those of the others may have been given up. */
export const wordsOfShown = (node: WorkflowNode) =>
  node.carouselSettings?.[shownResultIndex(node)]?.prompt ?? node.prompt;

/** The changes that drop the list of variations but keep the shown picture. */
export const withoutVariations = (node: WorkflowNode): NodePatch =>
  node.imageVariations ? { imageVariations: undefined, carouselIndex: shownResultIndex(node) } : {};

/** The measured aspect ratio of the shown result. */
export function getResultAspectRatio(node: WorkflowNode) {
  const ratios = node.type === 'Video' ? undefined : node.resultAspectRatios;
  return parseAspectRatioLabel(
    ratios?.length
      ? ratios[clampIndex(shownResultIndex(node), ratios.length)]
      : node.resultAspectRatio,
  );
}
