import { clampIndex } from '../../../shared/clamp.ts';
import { parseAspectRatio } from '../../../shared/models/aspect-ratio.ts';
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

/** The picture that stands for a node, and which of its results that is. */
export interface ShownPicture {
  url: string;
  index: number;
  count: number;
  sourceKind: SourceKind;
}

/** One of the places that one leafs through on a card: a picture, or where one is to come or failed. */
export type ResultSlot = ImageVariation & Omit<ShownPicture, 'url'>;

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

/** Where one is among them. What a clip gives to others is its `resultUrl`, so that is what it shows. */
function placeIn(slots: readonly ImageVariation[], node: WorkflowNode) {
  const clip = isVideoNode(node) ? slots.findIndex(({ url }) => url === node.resultUrl) : -1;
  return clip < 0 ? clampIndex(node.carouselIndex, slots.length) : clip;
}

/** What one has leafed to; nothing when nothing was made yet. */
export function getShownSlot(node: WorkflowNode): ResultSlot | undefined {
  const { slots, sourceKind } = slotsOf(node);
  const index = placeIn(slots, node);
  return slots[index] && { ...slots[index], index, count: slots.length, sourceKind };
}

/**
 * The one picture that a node shows and hands on: to its card, to its children, to the clipboard and
 * to the disk. The first variation that is there stands for one that failed.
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

/** What a node gives to others and to the disk: its clip, its sound or its picture. */
export const getNodeDisplayUrl = (node: WorkflowNode) =>
  ((isVideoNode(node) || isAudioNodeType(node.type)) && node.resultUrl) || shownPicture(node)?.url;

/** Where the shown picture stands in `resultUrls`, which has no place for a variation that failed. */
export const shownResultIndex = (node: WorkflowNode) =>
  node.imageVariations?.length
    ? Math.max(0, resultUrlsOf(node).indexOf(shownPicture(node)?.url ?? ''))
    : (node.carouselIndex ?? 0);

/** Leaves only the results to leaf through, with the same one in sight. */
export const withoutVariations = (node: WorkflowNode): NodePatch =>
  node.imageVariations ? { imageVariations: undefined, carouselIndex: shownResultIndex(node) } : {};

/** The measured ratio of what the node shows. */
export function getResultAspectRatio(node: WorkflowNode) {
  const ratios = node.type === 'Video' ? undefined : node.resultAspectRatios;
  return parseAspectRatio(
    ratios?.length
      ? ratios[clampIndex(shownResultIndex(node), ratios.length)]
      : node.resultAspectRatio,
  );
}
