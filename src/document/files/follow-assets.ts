import { clampIndex } from '../../../shared/clamp.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { resultUrlsOf } from '../results/image-results.ts';
import { mediaUrlKey } from '../results/media-key.ts';

export type AssetIndex = ReadonlyMap<unknown, LibraryAsset>;

/**
 * What changes in a node so that it shows and says what the library holds now: a picture that was
 * replaced there is gone. What was made or written on the card itself stays.
 */
export function followAssets(node: WorkflowNode, assets: AssetIndex): NodePatch | undefined {
  if (!node.referenceAssetId && !node.promptChips) return undefined;
  const asset = assets.get(node.referenceAssetId);
  const patch = {
    ...(asset && { ...followPictures(node, asset), ...followWords(node, asset) }),
    ...followChips(node, assets),
  };
  return Object.keys(patch).length > 0 ? patch : undefined;
}

/** The card of an asset that was just saved from it: nothing on it is its own any more. */
export function adoptAsset(node: WorkflowNode, asset: LibraryAsset): NodePatch {
  const { prompt = '' } = asset;
  return {
    ...followPictures({ ...node, resultUrl: undefined, resultUrls: undefined }, asset),
    ...(node.prompt.trim() === prompt && { prompt }),
    referenceSourcePrompt: prompt,
  };
}

const isOfLibrary = (url: string) => mediaUrlKey(url).startsWith('/library/assets/');

/** Which of them the card shows is its own choice, for as long as that one is there. */
function followPictures(node: WorkflowNode, asset: LibraryAsset): NodePatch {
  const urls = resultUrlsOf(node);
  const next = asset.imageUrls.map((url, place) => {
    const own = urls[place];
    return own && !isOfLibrary(own) ? own : url;
  });
  if (next.length === 0 || next.join() === urls.join()) return {};
  const shown = next.indexOf(urls[clampIndex(node.carouselIndex, urls.length)] ?? '');
  const place = shown < 0 ? clampIndex(asset.faceIndex, next.length) : shown;
  return {
    resultUrl: next[place],
    resultUrls: next.length > 1 ? next : undefined,
    carouselIndex: next.length > 1 ? place : undefined,
    resultAspectRatio: undefined,
    resultAspectRatios: undefined,
    carouselSettings: undefined,
  };
}

/** A card that says what its asset said goes on doing so. */
function followWords(node: WorkflowNode, { prompt = '' }: LibraryAsset): NodePatch {
  const { referenceSourcePrompt: source } = node;
  if (source === prompt) return {};
  return { referenceSourcePrompt: prompt, ...(node.prompt === source && { prompt }) };
}

/** Those that a prompt names with "/" are sent with the words that they have now. */
function followChips({ promptChips = [] }: WorkflowNode, assets: AssetIndex): NodePatch {
  const next = promptChips.map((chip) => {
    const { prompt = '', url } = assets.get(chip.assetId) ?? {};
    const isInStep = !url || (chip.prompt === prompt && chip.thumbnailUrl === url);
    return isInStep ? chip : { ...chip, prompt, thumbnailUrl: url };
  });
  return next.some((chip, place) => chip !== promptChips[place]) ? { promptChips: next } : {};
}
