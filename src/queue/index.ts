import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';
import { isNodeAtWork, isVideoNode } from '../../shared/workflow-node.ts';
import {
  cancelGeneration as cancelOrder,
  generateImage,
  generateVideo,
  getGenerationStatus,
} from '../backend/generation.ts';
import { keptQueues } from '../backend/kept-queues.ts';
import { freezeFrame, saveMedia, trimAudio, trimVideo } from '../backend/media.ts';
import { refuseOrder } from '../document/changes/node-order.ts';
import { indexNodes } from '../document/node-index.ts';
import { findNodeOrStack } from '../document/stacks/combined-nodes.ts';
import { canvas, useNodes } from '../document/store.ts';
import { NO_WORDS, saysEnough } from '../generation/enough-words.ts';
import { keepLiveStatuses, setLiveStatus } from '../generation/live-status.ts';
import { createResultMeasurement, createVideoMeasurement } from '../generation/measure-results.ts';
import { createNodeChanges } from '../generation/node-changes.ts';
import { explainFailure } from '../generation/node-failure.ts';
import { addLateResult } from '../generation/recovered-result.ts';
import { createGenerationRecovery } from '../generation/recovery.ts';
import { createGenerationRunner } from '../generation/runner.ts';
import { extractVideoFrameAt } from '../generation/video-frames.ts';
import { createVideoStills } from '../generation/video-stills.ts';
import { getActiveModelIds } from '../models/available-models.ts';
import {
  getPromptImprovement,
  subscribePromptImprovements,
} from '../models/prompt-improvements.ts';
import { showNote } from '../ui/alerts.tsx';
import { playSuccessCue } from '../ui/sounds/ui-cues.ts';
import { ensureWorkflowSaved } from '../workflow/index.ts';
import { currentLook, lookForNewer } from '../workflow/other-tabs.ts';
import { HELD_BACK, isNodeGenerationBlocked } from './generation-gate.ts';
import { createQueue } from './queue.ts';
import { isExecuting, type QueueJob } from './queue-job.ts';
import { describeWait, type Wait } from './queue-waits.ts';
import { describeWaiting, findWaitingElsewhere } from './waiting-elsewhere.ts';

export { useLiveStatus } from '../generation/live-status.ts';

const changeNode = createNodeChanges(canvas);
const measurePictures = createResultMeasurement(canvas);
const measureClip = createVideoMeasurement(canvas);

function onResults(nodeId: string) {
  playSuccessCue();
  const node = canvas.getNode(nodeId);
  if (node && isVideoNode(node)) measureClip(nodeId);
  else if (node?.type !== 'Audio Trim') measurePictures(nodeId);
}

const stills = createVideoStills({
  canvas,
  async keepFrame(videoUrl, seconds) {
    const frame = await extractVideoFrameAt(videoUrl, seconds);
    // A part of the clip: among the pictures that people made, it would only be in the way.
    const { url } = await saveMedia({ type: 'images', data: frame.picture, isListed: false });
    return { url, seconds: frame.seconds };
  },
});

const runner = createGenerationRunner({
  canvas,
  changeNode,
  onResults,
  activeModelIds: getActiveModelIds,
  ensureWorkflowSaved,
  generateImage,
  generateVideo,
  cancelGeneration: cancelOrder,
  freezeFrame,
  trimVideo,
  trimAudio,
  takeLastFrame: stills.takeLastFrame,
});

/** The tab that has ordered something saves what came of it, so that no other has to add it too. */
async function askForStatus(nodeId: string, workflowId: string, jobId?: string) {
  const answer = await getGenerationStatus(nodeId, workflowId, jobId);
  const isOver = answer.status === 'success' || answer.status === 'error';
  const isOther = canvas.getNode(nodeId)?.status === 'loading' && !runner.isActive(nodeId);
  if (isOver && isOther && !window.morlavex) await lookForNewer();
  return answer;
}

const recovery = createGenerationRecovery({
  canvas,
  changeNode,
  onResults,
  isActive: runner.isActive,
  getStatus: askForStatus,
  setLiveStatus,
  keepLiveStatuses,
  noteSent: (jobId) => generationQueue.noteSent(jobId),
  wasSent: (jobId) => generationQueue.wasSent(jobId),
});

/** Everything that is generated on this canvas goes through here. */
export const generationQueue = createQueue(
  canvas,
  {
    async generate(nodeId, job) {
      recovery.watch();
      if (job.isResumed && (await recovery.takeUp(nodeId, job))) return;
      await runner.start(nodeId, job);
    },
    cancel: runner.cancel,
    abandon: runner.abandon,
  },
  {
    isRunning: (nodeId) => getPromptImprovement(nodeId) !== null,
    subscribe: subscribePromptImprovements,
  },
  keptQueues,
);

generationQueue.store.subscribe(async ({ workflowId, jobs }, left) => {
  const isLeft = jobs.length === 0 && workflowId !== left.workflowId && isExecuting(left);
  if (!isLeft) return;
  const waiting = await findWaitingElsewhere();
  const own = waiting.find((queue) => queue.workflowId === left.workflowId);
  if (own) showNote(describeWaiting(own));
});

const { triggerQueue, cancelQueueNode } = generationQueue;

/** Tells why when a lesson holds one of the nodes back. */
function isHeldBack(nodeIds: readonly string[]) {
  const isHeld = nodeIds.some(isNodeGenerationBlocked);
  if (isHeld) showNote(`${HELD_BACK}.`);
  return isHeld;
}

/** Those that can be ordered as they are. The others say why they can't before anything is paid for. */
function withoutRefused(nodeIds: readonly string[]) {
  const index = indexNodes(canvas.getState().nodes);
  const active = getActiveModelIds();
  return nodeIds.filter((id) => {
    const node = index.get(id);
    const refusal = node && !isNodeAtWork(node) && refuseOrder(node, index, active);
    if (refusal) changeNode(id, explainFailure(refusal.message, refusal));
    return !refusal;
  });
}

const MADE_ELSEWHERE =
  'Another tab has changed this project meanwhile. Look at it before you generate.';

/**
 * What Generate does, wherever it is pressed: each after those of them that it needs. A press that has
 * brought the tab to the front may be meant for a card that another tab has made by now.
 */
export function generateNodes(nodeIds: readonly string[]) {
  const look = currentLook();
  if (!look) return startNodes(nodeIds);
  look.then((isChanged) => (isChanged ? showNote(MADE_ELSEWHERE) : startNodes(nodeIds)));
}

function startNodes(given: readonly string[]) {
  if (isHeldBack(given)) return;
  const nodeIds = withoutRefused(given);
  if (nodeIds.length === 0 || generationQueue.startNodes(nodeIds)) return;
  const { jobs } = generationQueue.store.getState();
  const index = indexNodes(canvas.getState().nodes);
  const wait = nodeIds.map((id) => describeWait(id, jobs, index)).find(Boolean);
  if (!wait) return;
  const takeBack = showNote(`It is in the queue already. ${wait.reason}.`);
  // With the next step of the queue it may be untrue.
  const unsubscribe = generationQueue.store.subscribe(() => {
    unsubscribe();
    takeBack();
  });
}

/** The same for one, and after a failure another try. */
export const generateNode = (nodeId: string) => generateNodes([nodeId]);

/** Cuts at once, whatever else is being made: no service has a part in it. */
export function trimNow(nodeId: string) {
  recovery.watch();
  return runner.start(nodeId);
}

/**
 * Puts the node into the queue, where it waits until Generate is pressed. One without words would only
 * fail then: it says so at once.
 */
export function queueNode(nodeId: string) {
  if (isHeldBack([nodeId])) return;
  const index = indexNodes(canvas.getState().nodes);
  const node = index.get(nodeId);
  if (node && !saysEnough(node, index)) changeNode(nodeId, explainFailure(NO_WORDS));
  else triggerQueue({ targetNodeId: nodeId, remakeNodeIds: [nodeId], autoStart: false });
}

/** What the running node is made from, whatever it says by now. */
export const useRunWords = (nodeId: string) =>
  useStore(
    generationQueue.store,
    ({ jobs }) =>
      jobs.find((job) => job.nodeId === nodeId && job.status === 'running')?.record?.prompt,
  );

const NO_WAIT: Partial<Wait> = {};

/** Why a queued node has not started yet. */
export function useQueueWait(nodeId: string): Partial<Wait> {
  const jobs = useStore(generationQueue.store, (state) => state.jobs);
  return useNodes(useShallow((nodes) => describeWait(nodeId, jobs, indexNodes(nodes)) ?? NO_WAIT));
}

/** Stops one variation, or all that the node waits for. */
export const cancelGeneration = cancelQueueNode;

/** The card that shows what the job has made, also after it was combined with others. */
export const useCardOf = ({ nodeId }: QueueJob) =>
  useNodes((nodes) => findNodeOrStack(nodeId, nodes));

/** Puts beside a node's other results what one of its runs has brought after it was given up. */
export function addLateResultOf(
  { record }: QueueJob,
  id: string,
  answer: GenerationStatusResponse,
) {
  canvas.edit({
    kind: 'patch',
    id,
    patch: (node) => addLateResult(node, answer, record?.prompt ?? node.prompt),
  });
  onResults(id);
}

/** Where the picture is kept that a clip shows at a time. */
export const takeVideoStill = stills.take;

/** To be called when a project opens. */
export function resumeGenerations() {
  stills.watch();
  return recovery.resume();
}
