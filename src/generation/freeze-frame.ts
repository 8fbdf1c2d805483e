import { Failure } from '../../shared/failure.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { freshMediaUrl } from './media-url.ts';
import type { Maker } from './runner.ts';

/** An image that stands for a moment of a video is taken from it, and nobody is asked to make it. */
export const showsVideoFrame = (node: WorkflowNode) =>
  node.type === 'Image' &&
  node.selectedVideoFrameTime !== undefined &&
  Boolean(node.selectedVideoFrameSourceNodeId);

export const takeVideoFrame: Maker = async (run, _workflowId, { freezeFrame }) => {
  const { id, selectedVideoFrameTime: sourceTimeSeconds = 0, ...node } = run.node;
  const parentNodeId = node.selectedVideoFrameSourceNodeId ?? '';
  const source = run.nodes.get(parentNodeId);
  const sourceUrl = source?.resultUrl ?? node.selectedVideoFrameUrl;
  if (!sourceUrl) throw new Failure('Cannot create freeze frame: source video has no result.');

  const frame = { videoUrl: sourceUrl, timeSeconds: sourceTimeSeconds, nodeId: id };
  const { resultUrl } = await freezeFrame(frame);
  if (!resultUrl) throw new Failure('No freeze-frame image returned from server');
  run.change({
    status: 'success',
    resultUrl: freshMediaUrl(resultUrl),
    resultUrls: undefined,
    carouselIndex: 0,
    imageVariations: undefined,
    isUploadedAsset: false,
    generationInputs: [
      {
        parentNodeId,
        parentNodeType: source?.type ?? 'Video',
        role: 'video-source',
        sourceKind: 'selected-video-frame',
        sourceUrl,
        sourceTimeSeconds,
      },
    ],
  });
};
