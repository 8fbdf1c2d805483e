import { Failure } from '../../shared/failure.ts';
import type { NodePatch } from '../../shared/workflow-node.ts';
import { freshMediaUrl } from '../document/results/media-key.ts';
import { stateWithoutRun } from '../document/results/state-without-run.ts';
import { getVideoFrameSource, showsVideoFrame } from '../document/results/video-moment.ts';
import type { Maker } from './node-run.ts';

export const takeVideoFrame: Maker = async (run, _workflowId, { freezeFrame }) => {
  const { id: nodeId, selectedVideoFrameTime: timeSeconds = 0 } = run.node;
  const source = getVideoFrameSource(run.node, run.nodes);
  if (!source) throw new Failure('Cannot create freeze frame: source video has no result.');

  const { id: parentNodeId, type: parentNodeType, resultUrl: sourceUrl } = source;
  // The name contains the clip and the time, so that copies of the project and undo keep their own
  // frames.
  const clip = sourceUrl.replace(/^.*\/|\.[^./]*$/g, '');
  const moment = `${nodeId}_${clip}_${Math.round(timeSeconds * 1000)}`;
  const frame = { videoUrl: sourceUrl, timeSeconds, nodeId: moment };
  const { resultUrl, sourceTimeSeconds } = await freezeFrame(frame);
  if (!resultUrl) throw new Failure('No freeze-frame image returned from server');
  const url = freshMediaUrl(resultUrl);
  const taken: NodePatch = {
    resultUrl: url,
    // This field is shown before `resultUrl`, so an earlier frame in it would hide the new one.
    selectedVideoFrameUrl: url,
    selectedVideoFrameTime: sourceTimeSeconds,
    resultUrls: undefined,
    carouselIndex: 0,
    imageVariations: undefined,
    isUploadedAsset: false,
    generationInputs: [
      {
        parentNodeId,
        parentNodeType,
        role: 'video-source',
        sourceKind: 'selected-video-frame',
        sourceUrl,
        sourceTimeSeconds,
      },
    ],
  };
  // In the undo history, the node may not show a video frame yet.
  run.change((latest) =>
    showsVideoFrame(latest) ? { ...taken, status: 'success' } : stateWithoutRun(latest),
  );
};
