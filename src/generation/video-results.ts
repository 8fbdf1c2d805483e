import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { resultUrlsOf } from './image-results.ts';
import { dedupeMediaUrls, mediaUrlKey } from './media-url.ts';

/** What a clip was made with. */
export const videoSettingsOf = (
  node: WorkflowNode,
): NonNullable<WorkflowNode['lastVideoGenerationSettings']> => ({
  prompt: node.prompt,
  videoModel: node.videoModel,
  videoDuration: node.videoDuration,
  aspectRatio: node.aspectRatio,
  resolution: node.resolution,
  generateAudio: node.generateAudio,
  grokImagineMode: node.grokImagineMode,
  webSearch: node.webSearch,
  autoCrop: node.autoCrop,
  videoMode: node.videoMode,
  frameInputs: node.frameInputs?.map((frame) => ({ ...frame })),
});

/** The node with new clips after those that it has; it shows the first new one. */
export function addVideoResults(node: WorkflowNode, newUrls: readonly string[]): NodePatch {
  const added = dedupeMediaUrls(newUrls);
  const newKeys = new Set(added.map(mediaUrlKey));
  const kept = resultUrlsOf(node).filter((url) => !newKeys.has(mediaUrlKey(url)));
  const urls = [...kept, ...added];
  return { ...showVideoResult(urls, kept.length), resultUrls: urls.length > 1 ? urls : undefined };
}

/** What a clip gives to others is the one that it shows, so the two change together. */
export const showVideoResult = (urls: readonly string[], index: number): NodePatch => ({
  resultUrl: urls[index],
  carouselIndex: index,
  lastFrame: undefined,
});
