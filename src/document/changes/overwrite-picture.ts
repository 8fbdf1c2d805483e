import { adoptShape } from '../../../shared/models/node-choice.ts';
import { isVideoNode, type NodePatch, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { resultUrlsOf } from '../results/image-results.ts';
import { mediaUrlKey } from '../results/media-key.ts';
import { NO_VIDEO_FRAME } from '../results/video-moment.ts';

/** The fields in which a node stores several results. */
type Places = Pick<
  WorkflowNode,
  'resultUrls' | 'imageVariations' | 'resultAspectRatios' | 'carouselIndex'
>;

/**
 * The changes that put an edited picture in place of its original, which the node may no longer show.
 * Data about the original, such as its generation and its video frame, is removed.
 */
export function overwritePicture(
  node: WorkflowNode,
  editedUrl: string,
  saved: WorkflowNode & { resultUrl: string },
  nodes: NodeIndex,
): NodePatch {
  const { resultUrl, resultAspectRatio, status } = saved;
  return {
    resultUrl,
    resultAspectRatio,
    ...adoptShape(node, resultAspectRatio),
    status,
    isEditedAsset: true,
    ...placeIn(node, editedUrl, saved),
    ...NO_VIDEO_FRAME,
    providerGeneration: undefined,
    generationInputs: undefined,
    generationTextCount: undefined,
    generationTextHashes: undefined,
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
    // The freeze frame has hidden older results. They become visible again, beside the edited picture.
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
