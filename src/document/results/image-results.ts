import { clampIndex } from '../../../shared/clamp.ts';
import { allSettingsOf } from '../../../shared/generation-settings.ts';
import type { CarouselSettings, NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { dedupeMediaUrls, mediaUrlKey } from './media-key.ts';

/** What each picture of a node was made with. */
export const imageSettingsOf = (node: WorkflowNode): CarouselSettings => ({
  prompt: node.prompt,
  imageModel: node.imageModel,
  ...allSettingsOf('image', node),
});

/** What a result was made with, for the next one. Words that were never sent are in no result: they stay. */
export function takeUpSettings(
  { prompt, carouselSettings = [] }: Pick<WorkflowNode, 'prompt' | 'carouselSettings'>,
  index: number,
): NodePatch {
  const settings = carouselSettings[index];
  const isUnsent =
    prompt.trim() !== '' && !carouselSettings.some((made) => made?.prompt === prompt);
  return { ...settings, ...(settings && isUnsent && { prompt }) };
}

export const resultUrlsOf = ({
  resultUrl,
  resultUrls,
}: Pick<WorkflowNode, 'resultUrl' | 'resultUrls'>) =>
  resultUrls?.length ? resultUrls : resultUrl ? [resultUrl] : [];

interface MadePicture {
  url: string;
  ratio: string;
  settings: CarouselSettings;
}

/**
 * The node with new pictures after those that it has; it shows the first new one. A style keeps its
 * places: there the new picture takes that of the one on show.
 */
export function addImageResults(
  node: WorkflowNode,
  newUrls: readonly string[],
  settings: CarouselSettings,
): NodePatch {
  const ratio = slashRatio(node.aspectRatio);
  const earlier = resultUrlsOf(node).map((url, index) => ({
    url,
    ratio: node.resultAspectRatios?.[index] ?? node.resultAspectRatio ?? ratio,
    settings: node.carouselSettings?.[index] ?? settings,
  }));
  const made = dedupeMediaUrls(newUrls).map((url) => ({ url, ratio, settings }));
  if (node.type === 'Style') {
    const place = clampIndex(node.carouselIndex, earlier.length);
    const [first] = made;
    return first
      ? { ...withPictures(earlier.toSpliced(place, 1, first), place), resultUrl: first.url }
      : {};
  }
  const newKeys = new Set(newUrls.map(mediaUrlKey));
  const kept = earlier.filter(({ url }) => !newKeys.has(mediaUrlKey(url)));
  return withPictures([...kept, ...made], kept.length);
}

function withPictures(pictures: readonly MadePicture[], shown: number): NodePatch {
  const urls = pictures.map(({ url }) => url);
  return {
    resultUrl: urls[0],
    resultUrls: urls.length > 1 ? urls : undefined,
    carouselIndex: shown,
    resultAspectRatio: pictures[shown]?.ratio,
    resultAspectRatios: pictures.map((picture) => picture.ratio),
    carouselSettings: pictures.map((picture) => picture.settings),
  };
}

/** "16:9" as measured ratios are written; a shape that isn't known yet counts as wide. */
export function slashRatio(setting = '') {
  if (setting.includes('/')) return setting;
  return /^[\d.]+:[\d.]+$/.test(setting) ? setting.replace(':', '/') : '16/9';
}
