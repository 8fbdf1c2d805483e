/*
 * Compares what a finished result was made from, as recorded on the card, with what the card would
 * use now, and puts a difference into one sentence. The present side comes from the repaired
 * settings, the feed and the connected texts. Both sides go through the same wording, and
 * undefined means that there is nothing to tell.
 */
import { countWithNoun } from '../../../shared/count.ts';
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import type { ResolvedVideoMode } from '../../../shared/models/video-mode.ts';
import { getImageInputLimit } from '../../../shared/providers.ts';
import {
  type GenerationInput,
  isVideoNodeType,
  type WorkflowNode,
} from '../../../shared/workflow-node.ts';
import { getNodeFeed } from '../inputs/node-feed.ts';
import { getConnectedTexts } from '../inputs/prompt.ts';
import type { NodeIndex } from '../node-index.ts';
import { resultUrlsOf } from '../results/image-results.ts';
import { showsVideoFrame } from '../results/video-moment.ts';
import { withRepairedSettings } from './find-repair.ts';

/**
 * Says that the next result is made from less than the last one, since the card was copied for example, or that
 * another input has changed what those of a clip are for.
 */
export function describeChangedInputs(
  node: WorkflowNode,
  nodes: NodeIndex,
  activeIds: ReadonlySet<string>,
) {
  const { type, status, generationInputs = [], generationTextCount = 0 } = node;
  const results = resultUrlsOf(node).length;
  const isMade = results > 0 && status !== 'loading' && !showsVideoFrame(node);
  if (!isMade || (type !== 'Image' && type !== 'Video')) return undefined;
  // Without recorded inputs nothing can have been lost, so a card made from its prompt alone stays
  // silent even when something is connected later.
  if (generationInputs.length + generationTextCount === 0) return undefined;
  const next = withRepairedSettings(node, nodes, activeIds);
  const { inputs, mode } = getNodeFeed(next, nodes);
  // For a picture, only as many inputs count as its model takes: with 4 connected and a limit of
  // 3, the next gets 3, though no connection has changed.
  const media =
    type === 'Video'
      ? inputs.length
      : Math.min(inputs.length, getImageInputLimit(getNodeModelId(next)));
  const texts = getConnectedTexts(next, nodes).length;
  const isLess = media < generationInputs.length || texts < generationTextCount;
  const before = type === 'Video' ? findUse(generationInputs) : undefined;
  // Where no use was known before, none is given now either, so pictures and clips from the
  // history are compared by number only. With no media left the old use stays, since the loss is
  // told anyway.
  const now = before && media > 0 ? USE_IN[mode] : before;
  // One frame and two frames are the same use, so a step from 1 to 2 would go unnoticed without
  // this.
  const isFrameAdded = before === 'frame' && media > generationInputs.length;
  if (!isLess && before === now && !isFrameAdded) return undefined;
  const which = `${results > 1 ? 'The last' : 'This'} ${type === 'Video' ? 'clip' : 'picture'}`;
  const left = countInputs(media, texts, now);
  const gets = left ? `${isLess ? 'only ' : ''}${left}` : 'none';
  return `${which} was made from ${countInputs(generationInputs.length, generationTextCount, before)}. The next gets ${gets}.`;
}

/** What the inputs of a clip are for. */
type Use = 'frame' | 'source' | 'reference';

const USE_IN: Record<ResolvedVideoMode, Use | undefined> = {
  'text-to-video': undefined,
  'image-to-video': 'frame',
  'frame-to-frame': 'frame',
  extend: 'source',
  'video-edit': 'source',
  'draft-enhance': 'source',
  reference: 'reference',
};

/** Undefined for a clip from the history, which only knows the types of its inputs. */
function findUse(inputs: readonly GenerationInput[]): Use | undefined {
  const roles = inputs.map(({ role }) => role);
  // This check has to come first: a video that serves as a reference would otherwise count as a
  // source.
  if (roles.some((role) => /^(reference|motion)-/.test(role))) return 'reference';
  if (inputs.some(({ parentNodeType }) => isVideoNodeType(parentNodeType))) return 'source';
  return roles.some((role) => role === 'image' || role === 'start-frame') ? 'frame' : undefined;
}

const NAMES: Record<Use, (count: number) => string> = {
  frame: (count) => (count > 1 ? 'a start and an end frame' : 'a start frame'),
  source: () => 'a source video',
  reference: (count) => countWithNoun(count, 'reference'),
};
const nameOthers = (count: number) => (count === 1 ? 'one other' : `${count} others`);

/**
 * Gives an empty text when both counts are zero, which the caller turns into "none".
 */
const countInputs = (media: number, texts: number, use?: Use) =>
  [
    ...(media > 0 ? [(use ? NAMES[use] : nameOthers)(media)] : []),
    ...(texts > 0 ? [texts === 1 ? 'a connected text' : `${texts} connected texts`] : []),
  ].join(' and ');
