import { allSettingsOf } from '../../../shared/generation-settings.ts';
import type { CarouselSettings, NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { resultUrlsOf, takeUpSettings } from './image-results.ts';
import { dedupeMediaUrls, mediaUrlKey } from './media-key.ts';

/** What a clip was made with. */
export const videoSettingsOf = (node: WorkflowNode): CarouselSettings => ({
  prompt: node.prompt,
  videoModel: node.videoModel,
  ...allSettingsOf('video', node),
  videoMode: node.videoMode,
  frameInputs: node.frameInputs?.map((frame) => ({ ...frame })),
});

/** The node with new clips after those that it has; it shows the first new one. */
export function addVideoResults(
  node: WorkflowNode,
  newUrls: readonly string[],
  settings: CarouselSettings,
): NodePatch {
  const added = dedupeMediaUrls(newUrls);
  const newKeys = new Set(added.map(mediaUrlKey));
  const before = clipSettingsOf(node);
  const kept = resultUrlsOf(node)
    .map((url, index) => ({ url, settings: before[index] ?? {} }))
    .filter(({ url }) => !newKeys.has(mediaUrlKey(url)));
  const results = [...kept, ...added.map((url) => ({ url, settings }))];
  const urls = results.map(({ url }) => url);
  return {
    ...showVideoResult(urls, kept.length),
    resultUrls: urls.length > 1 ? urls : undefined,
    carouselSettings: results.map((result) => result.settings),
    lastVideoGenerationSettings: settings,
  };
}

/** Earlier versions kept only what the latest clip was made with. */
function clipSettingsOf(node: WorkflowNode): readonly CarouselSettings[] {
  const { carouselSettings, lastVideoGenerationSettings: last } = node;
  if (carouselSettings || !last) return carouselSettings ?? [];
  return resultUrlsOf(node).map((_url, index, { length }) => (index === length - 1 ? last : {}));
}

/** What a clip gives to others is the one that it shows, so the two change together. */
export const showVideoResult = (urls: readonly string[], index: number): NodePatch => ({
  resultUrl: urls[index],
  carouselIndex: index,
  lastFrame: undefined,
});

/** Another clip of the node, with what it was made with as far as that is still connected. */
export function leafToClip(node: WorkflowNode, index: number): NodePatch {
  const settings = takeUpSettings(
    { prompt: node.prompt, carouselSettings: [...clipSettingsOf(node)] },
    index,
  );
  const frameInputs = settings.frameInputs?.filter(({ nodeId }) => node.parentIds.includes(nodeId));
  return {
    ...settings,
    ...(frameInputs && { frameInputs }),
    ...showVideoResult(resultUrlsOf(node), index),
  };
}
