import { clampIndex } from '../../../shared/clamp.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { resultUrlsOf } from '../results/image-results.ts';
import { mediaUrlKey } from '../results/media-key.ts';

type AssetIndex = ReadonlyMap<unknown, LibraryAsset>;

/**
 * The changes that update a card to the library's version of its reference, whose old pictures no longer
 * exist. Pictures and text that were made on the card itself stay.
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

/**
 * The changes for a card that was just saved to the library. It shows exactly the library's version now.
 */
export function adoptAsset(node: WorkflowNode, asset: LibraryAsset): NodePatch {
  const { prompt = '' } = asset;
  return {
    ...followPictures({ ...node, resultUrl: undefined, resultUrls: undefined }, asset),
    ...(node.prompt.trim() === prompt && { prompt }),
    referenceSourcePrompt: prompt,
  };
}

const isOfLibrary = (url: string) => mediaUrlKey(url).startsWith('/library/assets/');

/** Updates the card's pictures. The card goes on showing the same one, if it still exists. */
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

/** Updates the description, unless the person has changed it on the card. */
function followWords(node: WorkflowNode, { prompt = '' }: LibraryAsset): NodePatch {
  const { referenceSourcePrompt: source } = node;
  if (source === prompt) return {};
  return { referenceSourcePrompt: prompt, ...(node.prompt === source && { prompt }) };
}

/** Updates the references in the prompt to the library's current description. */
function followChips({ promptChips = [] }: WorkflowNode, assets: AssetIndex): NodePatch {
  const next = promptChips.map((chip) => {
    const { prompt = '', url } = assets.get(chip.assetId) ?? {};
    const isInStep = !url || (chip.prompt === prompt && chip.thumbnailUrl === url);
    return isInStep ? chip : { ...chip, prompt, thumbnailUrl: url };
  });
  return next.some((chip, place) => chip !== promptChips[place]) ? { promptChips: next } : {};
}
