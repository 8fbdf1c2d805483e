import { isVideoNode, type NodePatch, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { resultUrlsOf } from '../results/image-results.ts';
import { mediaUrlKey } from '../results/media-key.ts';
import { NO_MOMENT } from '../results/video-moment.ts';

/** Where a node that may have several pictures has each of them. */
type Places = Pick<
  WorkflowNode,
  'resultUrls' | 'imageVariations' | 'resultAspectRatios' | 'carouselIndex'
>;

/**
 * The node with an edited picture in the place of the one that was edited, which may not be the one
 * that it shows by now. What was told of that one, and the clip that it was taken from, go with it.
 */
export function overwritePicture(
  node: WorkflowNode,
  editedUrl: string,
  saved: WorkflowNode & { resultUrl: string },
  nodes: NodeIndex,
): NodePatch {
  const { resultUrl, resultAspectRatio, aspectRatio, status } = saved;
  return {
    resultUrl,
    resultAspectRatio,
    aspectRatio,
    status,
    isEditedAsset: true,
    ...placeIn(node, editedUrl, saved),
    ...NO_MOMENT,
    providerGeneration: undefined,
    generationInputs: undefined,
    detectedFaces: undefined,
    faceDetectionStatus: undefined,
    errorMessage: undefined,
    parentIds: node.parentIds.filter((id) => {
      const parent = nodes.get(id);
      return !parent || !isVideoNode(parent);
    }),
  };
}

function placeIn(
  node: WorkflowNode,
  editedUrl: string,
  { resultUrl, resultAspectRatio }: WorkflowNode & { resultUrl: string },
): Places {
  const { resultUrls, imageVariations, resultAspectRatios, selectedVideoFrameUrl } = node;
  const edited = mediaUrlKey(editedUrl);
  const find = (urls: readonly (string | undefined)[] = []) =>
    urls.findIndex((url) => url !== undefined && mediaUrlKey(url) === edited);
  const replace = <Entry>(list: Entry[] | undefined, at: number, entry: Entry | undefined) =>
    list?.[at] !== undefined && entry !== undefined ? list.with(at, entry) : list;

  const results = resultUrlsOf(node);
  if (selectedVideoFrameUrl && find(results) < 0 && results.length > 0) {
    // A moment of a clip hid all that had been made before: that comes to light again beside it.
    const carouselIndex = results.length;
    return { resultUrls: [...results, resultUrl], imageVariations: undefined, carouselIndex };
  }
  const place = find(results);
  const variation = find(imageVariations?.map(({ url }) => url));
  const shown = imageVariations ? variation : resultUrls ? place : -1;
  return {
    resultUrls: replace(resultUrls, place, resultUrl),
    imageVariations: replace(imageVariations, variation, { status: 'success', url: resultUrl }),
    resultAspectRatios: replace(resultAspectRatios, place, resultAspectRatio),
    ...(shown >= 0 && { carouselIndex: shown }),
  };
}
