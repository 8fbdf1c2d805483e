/*
 * Compares how many inputs the shown result was made from with how many the next one would get,
 * and puts a shortfall into a sentence for the person. Media and texts are counted apart, and
 * undefined means that there is nothing to tell.
 */
import { getNodeModelId } from '../../../shared/models/model-settings.ts';
import { getImageInputLimit } from '../../../shared/providers.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { getNodeFeed } from '../inputs/node-feed.ts';
import { getConnectedTexts } from '../inputs/prompt.ts';
import type { NodeIndex } from '../node-index.ts';
import { resultUrlsOf } from '../results/image-results.ts';
import { showsVideoFrame } from '../results/video-moment.ts';
import { withRepairedSettings } from './find-repair.ts';

/** Says that the next result is made from less than the last one: the card was copied, for example. */
export function describeMissingInputs(
  node: WorkflowNode,
  nodes: NodeIndex,
  activeIds: ReadonlySet<string>,
) {
  const { type, status, generationInputs = [], generationTextCount = 0 } = node;
  const results = resultUrlsOf(node).length;
  const isMade = results > 0 && status !== 'loading' && !showsVideoFrame(node);
  if (!isMade || (type !== 'Image' && type !== 'Video')) return undefined;
  // Without noted inputs there is nothing that could have been lost.
  if (generationInputs.length + generationTextCount === 0) return undefined;
  // Counted with the repaired model, since the limit for pictures depends on it.
  const next = withRepairedSettings(node, nodes, activeIds);
  const given = getNodeFeed(next, nodes).inputs.length;
  const media =
    type === 'Video' ? given : Math.min(given, getImageInputLimit(getNodeModelId(next)));
  const texts = getConnectedTexts(next, nodes).length;
  // More texts don't make up for a lost picture, so a shortfall in either is enough.
  if (media >= generationInputs.length && texts >= generationTextCount) return undefined;
  const which = `${results > 1 ? 'The last' : 'This'} ${type === 'Video' ? 'clip' : 'picture'}`;
  const left = countInputs(media, texts);
  // With 3 media and 1 text before and 1 medium now, it reads "This picture was made from 3 others
  // and a connected text. The next gets only one other."
  return `${which} was made from ${countInputs(generationInputs.length, generationTextCount)}. The next gets ${left ? `only ${left}` : 'none'}.`;
}

const countInputs = (media: number, texts: number) =>
  [
    ...(media > 0 ? [media === 1 ? 'one other' : `${media} others`] : []),
    ...(texts > 0 ? [texts === 1 ? 'a connected text' : `${texts} connected texts`] : []),
  ].join(' and ');
