import { generateImage, generateVideo, getGenerationStatus } from '../backend/generation.ts';
import { freezeFrame, saveMedia } from '../backend/media.ts';
import { canvas } from '../canvas/store.ts';
import { keptQueues } from '../queue/kept-queues.ts';
import { createQueue } from '../queue/queue.ts';
import { playSuccessCue } from '../ui/sounds/ui-cues.ts';
import { ensureWorkflowSaved } from '../workflow/index.ts';
import { keepLiveStatuses, setLiveStatus } from './live-status.ts';
import { createResultMeasurement, createVideoMeasurement } from './measure-results.ts';
import { createNodeChanges } from './node-changes.ts';
import { getPromptImprovement, subscribePromptImprovements } from './prompt-improvements.ts';
import { createGenerationRecovery } from './recovery.ts';
import { createGenerationRunner } from './runner.ts';
import { extractVideoFrameAt } from './video-frames.ts';
import { createVideoStills } from './video-stills.ts';

export { useLiveStatus } from './live-status.ts';

const changeNode = createNodeChanges(canvas);
const measurePictures = createResultMeasurement(canvas);
const measureClip = createVideoMeasurement(canvas);

function onResults(nodeId: string) {
  playSuccessCue();
  if (canvas.getNode(nodeId)?.type === 'Video') measureClip(nodeId);
  else measurePictures(nodeId);
}

const stills = createVideoStills({
  canvas,
  async keepFrame(videoUrl, seconds) {
    const data = await extractVideoFrameAt(videoUrl, seconds);
    // A part of the clip: among the pictures that people made, it would only be in the way.
    return (await saveMedia({ type: 'images', data, isListed: false })).url;
  },
});

const runner = createGenerationRunner({
  canvas,
  changeNode,
  onResults,
  ensureWorkflowSaved,
  generateImage,
  generateVideo,
  freezeFrame,
  takeLastFrame: stills.takeLastFrame,
});

const recovery = createGenerationRecovery({
  canvas,
  changeNode,
  onResults,
  isActive: runner.isActive,
  getStatus: getGenerationStatus,
  setLiveStatus,
  keepLiveStatuses,
});

/** Everything that is generated on this canvas goes through here. */
export const generationQueue = createQueue(
  canvas,
  {
    async generate(nodeId, job) {
      recovery.watch();
      if (job.isResumed && (await recovery.takeUp(nodeId, job.askedAt))) return;
      await runner.start(nodeId, job);
    },
    cancel: runner.cancel,
  },
  {
    isRunning: (nodeId) => getPromptImprovement(nodeId) !== null,
    subscribe: subscribePromptImprovements,
  },
  keptQueues,
);

const { triggerQueue, cancelQueueNode } = generationQueue;

/** What Generate does, wherever it is pressed. */
export const generateNode = (nodeId: string) => triggerQueue({ targetNodeId: nodeId });

/** Puts the node into the queue, where it waits until Generate is pressed. */
export const queueNode = (nodeId: string) =>
  triggerQueue({ targetNodeId: nodeId, autoStart: false });

/** Just these nodes, each after those of them that it needs, whether they are in the queue or not. */
export const generateNodes = generationQueue.startNodes;

/** Stops one variation, or all that the node waits for. */
export const cancelGeneration = cancelQueueNode;

/** Where the picture is kept that a clip shows at a time. */
export const takeVideoStill = stills.take;

/** To be called when a project opens. */
export function resumeGenerations() {
  stills.watch();
  return recovery.resume();
}
