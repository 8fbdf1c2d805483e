import { allSettingsOf } from '../../../shared/generation-settings.ts';
import type { CarouselSettings, NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { restoreResultSettings, resultUrlsOf } from './image-results.ts';
import { dedupeMediaUrls, mediaUrlKey } from './media-key.ts';

/** The settings that are stored with each clip. */
export const videoSettingsOf = (node: WorkflowNode): CarouselSettings => ({
  prompt: node.prompt,
  videoModel: node.videoModel,
  ...allSettingsOf('video', node),
  choice: node.choice,
  videoMode: node.videoMode,
  frameInputs: node.frameInputs?.map((frame) => ({ ...frame })),
});

/** Adds new clips behind the existing ones and shows the first new one. */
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

/** Older projects stored only the settings of the latest clip. */
function clipSettingsOf(node: WorkflowNode): readonly CarouselSettings[] {
  const { carouselSettings, lastVideoGenerationSettings: last } = node;
  if (carouselSettings || !last) return carouselSettings ?? [];
  return resultUrlsOf(node).map((_url, index, { length }) => (index === length - 1 ? last : {}));
}

/** Shows another clip. Connected nodes use `resultUrl`, so it changes with the index. */
export const showVideoResult = (urls: readonly string[], index: number): NodePatch => ({
  resultUrl: urls[index],
  carouselIndex: index,
  firstFrame: undefined,
  lastFrame: undefined,
});

/** Shows another clip and restores its settings. Frames that are no longer connected are left out. */
export function selectClip(node: WorkflowNode, index: number): NodePatch {
  const settings = restoreResultSettings(node, index, clipSettingsOf(node));
  const frameInputs = settings.frameInputs?.filter(({ nodeId }) => node.parentIds.includes(nodeId));
  return {
    ...settings,
    ...(frameInputs && { frameInputs }),
    ...showVideoResult(resultUrlsOf(node), index),
  };
}
