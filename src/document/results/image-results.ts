import { clampIndex } from '../../../shared/clamp.ts';
import { allSettingsOf, SETTING_NAMES } from '../../../shared/generation-settings.ts';
import { asChosen } from '../../../shared/models/node-choice.ts';
import type { CarouselSettings, NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { dedupeMediaUrls, mediaUrlKey } from './media-key.ts';

/** The settings that are stored with each picture. */
export const imageSettingsOf = (node: WorkflowNode): CarouselSettings => ({
  prompt: node.prompt,
  imageModel: node.imageModel,
  ...allSettingsOf('image', node),
  choice: node.choice,
});

/**
 * Restores the words and the settings of a result for the next generation. What no result was made with
 * stays: it could not be had again.
 */
export function restoreResultSettings(
  node: WorkflowNode,
  index: number,
  results: readonly CarouselSettings[] = node.carouselSettings ?? [],
): NodePatch {
  const result = results[index];
  if (!result) return {};
  const { prompt, ...settings } = result;
  const isUnsent = node.prompt.trim() !== '' && !results.some((one) => one.prompt === node.prompt);
  return {
    ...(results.some((one) => isMadeWith(node, one)) && { choice: undefined, ...settings }),
    ...(prompt !== undefined && { prompt: isUnsent ? node.prompt : prompt }),
  };
}

/** Whether a result was made with the model and the settings that are chosen for the node now. */
function isMadeWith(node: WorkflowNode, { prompt: _, ...settings }: CarouselSettings) {
  const chosen = asChosen(node);
  const made = asChosen({ ...node, choice: undefined, ...settings });
  const isChosen = ({ choice }: WorkflowNode, name: string) =>
    !choice?.unchosen?.some((one) => one === name);
  return (['imageModel', 'videoModel', ...SETTING_NAMES] as const)
    .filter((name) => isChosen(chosen, name))
    .every((name) => {
      const isSame = (chosen[name] || undefined) === (made[name] || undefined);
      return isSame && isChosen(made, name);
    });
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
 * Adds new pictures behind the existing ones and shows the first new one. For a style, the new picture
 * replaces the shown one.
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

/** Converts "16:9" into the form of measured ratios, "16/9". An unknown ratio counts as 16/9. */
export function slashRatio(setting = '') {
  if (setting.includes('/')) return setting;
  return /^[\d.]+:[\d.]+$/.test(setting) ? setting.replace(':', '/') : '16/9';
}
