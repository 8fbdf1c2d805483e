/*
 * Keeps the list of pictures of a node along with the ratio and the settings of each.
 * addImageResults reads the old list through resultUrlsOf, drops what comes in again, appends the
 * new pictures and returns a patch; it changes nothing itself. The lists in the patch run in
 * parallel, so one index finds a picture, its ratio and its settings.
 */
import type { CarouselSettings, NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { dedupeMediaUrls, mediaUrlKey } from './media-url.ts';

/** What each picture of a node was made with. */
export const imageSettingsOf = (node: WorkflowNode): CarouselSettings => ({
  prompt: node.prompt,
  imageModel: node.imageModel,
  aspectRatio: node.aspectRatio,
  resolution: node.resolution,
  imageQuality: node.imageQuality,
  transparentBackground: node.transparentBackground,
  variationCount: node.variationCount,
  webSearch: node.webSearch,
  thinkingLevel: node.thinkingLevel,
  klingReferenceMode: node.klingReferenceMode,
  klingFaceIntensity: node.klingFaceIntensity,
  klingSubjectIntensity: node.klingSubjectIntensity,
});

/**
 * A list with pictures wins over the single address; an empty list falls back to it.
 */
export const resultUrlsOf = ({
  resultUrl,
  resultUrls,
}: Pick<WorkflowNode, 'resultUrl' | 'resultUrls'>) =>
  resultUrls?.length ? resultUrls : resultUrl ? [resultUrl] : [];

export const hasResult = (node: WorkflowNode) => resultUrlsOf(node).length > 0;

/** The node with new pictures after those that it has; it shows the first new one. */
export function addImageResults(
  node: WorkflowNode,
  newUrls: readonly string[],
  settings: CarouselSettings,
): NodePatch {
  const newKeys = new Set(newUrls.map(mediaUrlKey));
  const ratio = slashRatio(node.aspectRatio);
  // The map comes before the filter because the index must still point into the old lists of
  // ratios and settings.
  const kept = resultUrlsOf(node)
    .map((url, index) => ({
      url,
      ratio: node.resultAspectRatios?.[index] ?? node.resultAspectRatio ?? ratio,
      settings: node.carouselSettings?.[index] ?? settings,
    }))
    .filter(({ url }) => !newKeys.has(mediaUrlKey(url)));
  // With /a and /b there and /b and /c new, only /a is kept, the list becomes /a, /b, /c and
  // carouselIndex is 1, the place of the new /b.
  const results = [...kept, ...dedupeMediaUrls(newUrls).map((url) => ({ url, ratio, settings }))];
  const urls = results.map(({ url }) => url);
  return {
    resultUrl: urls[0],
    resultUrls: urls.length > 1 ? urls : undefined,
    carouselIndex: kept.length,
    resultAspectRatio: results[kept.length]?.ratio,
    resultAspectRatios: results.map((result) => result.ratio),
    carouselSettings: results.map((result) => result.settings),
  };
}

/** "16:9" as measured ratios are written; a shape that isn't known yet counts as wide. */
export function slashRatio(setting = '') {
  if (setting.includes('/')) return setting;
  return /^[\d.]+:[\d.]+$/.test(setting) ? setting.replace(':', '/') : '16/9';
}
