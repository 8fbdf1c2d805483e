import { useStore } from 'zustand';
import { useShallow } from 'zustand/react/shallow';
import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';
import { variationJobId } from '../../shared/variation-jobs.ts';
import { withinTime } from '../../shared/within-time.ts';
import { isNodeAtWork, isVideoNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import {
  cancelGeneration as cancelOrder,
  generateImage,
  generateVideo,
  getGenerationStatus,
  withdrawGeneration,
} from '../backend/generation.ts';
import { watchAccount } from '../backend/kept-for-account.ts';
import { freezeFrame, saveMedia, trimAudio, trimVideo } from '../backend/media.ts';
import { queueStorage } from '../backend/queue-storage.ts';
import { type OrderRefusal, refuseOrder } from '../document/changes/node-order.ts';
import { letQueueAnswer } from '../document/changes/ordered-nodes.ts';
import { indexNodes } from '../document/node-index.ts';
import { findNodeOrStack } from '../document/stacks/combined-nodes.ts';
import { canvas, useNodes } from '../document/store.ts';
import { keepLiveStatuses, setLiveStatus } from '../generation/live-status.ts';
import { createResultMeasurement, createVideoMeasurement } from '../generation/measure-results.ts';
import { createNodeChanges } from '../generation/node-changes.ts';
import { explainFailure } from '../generation/node-failure.ts';
import { addLateResult } from '../generation/recovered-result.ts';
import { createGenerationRecovery } from '../generation/recovery.ts';
import { hasRequiredPrompt, MISSING_PROMPT } from '../generation/required-prompt.ts';
import { createGenerationRunner } from '../generation/runner.ts';
import { extractVideoFrameAt, measureSource } from '../generation/video-frames.ts';
import { createVideoStills } from '../generation/video-stills.ts';
import { getActiveModelIds } from '../models/active-models.ts';
import { rememberNodeModelSettings } from '../models/model-settings.ts';
import {
  getPromptImprovement,
  subscribePromptImprovements,
} from '../models/prompt-improvements.ts';
import { showNote, showOutcome } from '../ui/alerts.tsx';
import { playSuccessCue } from '../ui/sounds/ui-cues.ts';
import { ensureWorkflowSaved, project } from '../workflow/index.ts';
import { describeCost, describeFirst } from './describe-cost.ts';
import { describeFailedInput, RETRY_MAKES_INPUT } from './failed-inputs.ts';
import { isNodeGenerationBlocked, USE_EXAMPLE_PROMPT } from './generation-gate.ts';
import { createQueue } from './queue.ts';
import { isExecuting, type QueueJob } from './queue-job.ts';
import { describeWait, isHeld, type Wait } from './queue-waits.ts';
import { describeWaiting, findWaitingElsewhere } from './waiting-elsewhere.ts';

export { useLiveStatus } from '../generation/live-status.ts';

const updateNode = createNodeChanges(canvas);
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
    // The frame belongs to its clip, so the media history doesn't list it.
    const { url } = await saveMedia({ type: 'images', data: frame.picture, isListed: false });
    return { url, seconds: frame.seconds };
  },
});

const runner = createGenerationRunner({
  canvas,
  updateNode,
  onResults,
  activeModelIds: getActiveModelIds,
  resolveWorkflowId: ensureWorkflowSaved,
  generateImage,
  generateVideo,
  cancelGeneration: cancelOrder,
  freezeFrame,
  trimVideo,
  trimAudio,
  extractLastVideoFrame: stills.extractLastVideoFrame,
  measureSource,
});

const recovery = createGenerationRecovery({
  canvas,
  updateNode,
  onResults,
  isGenerationActive: runner.isGenerationActive,
  getStatus: getGenerationStatus,
  onStatusChange: setLiveStatus,
  keepLiveStatuses,
  noteSent: (jobId) => generationQueue.noteSent(jobId),
  wasSent: (jobId) => generationQueue.wasSent(jobId),
});

/** The queue of the open canvas. Every generation goes through it, except trims. */
export const generationQueue = createQueue(
  canvas,
  {
    async generateJob(nodeId, job) {
      let { nodes } = job;
      recovery.watch();
      if (job.isResumed) {
        if (await recovery.resumeJob(nodeId, job)) return;
        // The card's words may have changed after they were last saved.
        job.requireSamePrompt();
        nodes = canvas.getNodeIndex();
      }
      await runner.handleGenerate(nodeId, { ...job, nodes });
    },
    handleCancelGeneration: runner.handleCancelGeneration,
    abandon: runner.abandon,
  },
  {
    isRunning: (nodeId) => getPromptImprovement(nodeId) !== null,
    subscribe: subscribePromptImprovements,
  },
  queueStorage,
);

letQueueAnswer((nodeId) => isHeld(nodeId, generationQueue.store.getState().jobs));

generationQueue.store.subscribe(({ workflowId, jobs }, left) => {
  const isLeft = jobs.length === 0 && workflowId !== left.workflowId && isExecuting(left);
  if (isLeft) showOutcome(describeLeftQueue(left.workflowId));
});

async function describeLeftQueue(workflowId: string | undefined) {
  const waiting = await findWaitingElsewhere();
  const left = waiting.find((queue) => queue.workflowId === workflowId);
  return left && describeWaiting(left);
}

const { triggerQueue, cancelQueueNode } = generationQueue;

/** Whether a lesson blocks one of the nodes. If so, a note says how to continue. */
function isBlockedByLesson(nodeIds: readonly string[]) {
  const isBlocked = nodeIds.some(isNodeGenerationBlocked);
  if (isBlocked) showNote(`${USE_EXAMPLE_PROMPT}.`);
  return isBlocked;
}

/**
 * Why nodes can't be generated, by their ids: their settings or inputs are invalid, or a failed input that
 * comes first can't be generated either.
 */
function findRefusals(nodeIds: readonly string[]) {
  const index = canvas.getNodeIndex();
  const active = getActiveModelIds();
  const refusals = new Map<string, Omit<OrderRefusal, 'remedy'>>();
  for (const { id } of canvas.getNodes(nodeIds).filter(isAtRest)) {
    for (const node of canvas.getNodes(generationQueue.findMeant([id])).filter(isAtRest)) {
      const refusal = refuseOrder(node, index, active);
      if (!refusal) continue;
      refusals.set(id, { message: describeFailedInput(node), action: RETRY_MAKES_INPUT });
      refusals.set(node.id, refusal);
    }
  }
  return refusals;
}

const isAtRest = (node: WorkflowNode) => !isNodeAtWork(node);

export const CHANGED_ELSEWHERE =
  'This project was changed elsewhere. Choose a version of it before you generate.';

/**
 * Generates the nodes, inputs before the nodes that need them. All "Generate" buttons and shortcuts
 * call this. If the click also brought the window to the front, it first checks whether the project was
 * changed elsewhere, because the card may already have its result there.
 */
export function generateNodes(nodeIds: readonly string[]) {
  const generate = () => {
    if (project.isChangedElsewhere()) showNote(CHANGED_ELSEWHERE);
    else requestNodes(nodeIds);
  };
  const look = project.currentLook();
  if (!look) return generate();
  const isSameAccount = watchAccount();
  look.then(() => isSameAccount() && generate());
}

/** What one press of Generate on these nodes makes beside them, how many results, and who pays. */
export function describeRequest(nodeIds: readonly string[]) {
  const meant = canvas.getNodes(generationQueue.findMeant(nodeIds));
  const inputs = meant.filter(({ id }) => !nodeIds.includes(id));
  return [describeFirst(inputs), describeCost(meant, canvas.getNodeIndex())]
    .filter(Boolean)
    .join(' ');
}

/** From so many nodes on, the window can answer between checking and starting them. */
const MANY = 100;

function requestNodes(given: readonly string[]) {
  if (isBlockedByLesson(given)) return;
  const refusals = findRefusals(given);
  const nodeIds = given.filter((id) => !refusals.has(id));
  const { jobs } = generationQueue.store.getState();
  // New cards start like the last one that somebody has put into the queue.
  const added = nodeIds.filter((id) => !isHeld(id, jobs));
  for (const id of added) rememberNodeModelSettings(canvas.getNode(id)!);
  const request = () => {
    requestChecked(nodeIds);
    // Marked any earlier, refused cards would count as failed inputs, and theirs would be made for nothing.
    for (const [id, refusal] of refusals) updateNode(id, explainFailure(refusal.message, refusal));
  };
  if (nodeIds.length < MANY) return request();
  const { openings } = canvas.getState();
  setTimeout(() => {
    if (openings === canvas.getState().openings) request();
  });
}

function requestChecked(nodeIds: readonly string[]) {
  if (nodeIds.length === 0 || generationQueue.requestNodes(nodeIds)) return;
  const { jobs } = generationQueue.store.getState();
  const index = canvas.getNodeIndex();
  const wait = nodeIds.map((id) => describeWait(id, jobs, index)).find(Boolean);
  if (!wait) return;
  const takeBack = showNote(`It is in the queue already. ${wait.reason}.`);
  // The note may be wrong as soon as the queue changes.
  const unsubscribe = generationQueue.store.subscribe(() => {
    unsubscribe();
    takeBack();
  });
}

/** Generates one node, or tries it again after a failure. */
export const generateNode = (nodeId: string) => generateNodes([nodeId]);

/** Trims without waiting in the queue, because no provider is involved. */
export function trimNow(nodeId: string) {
  recovery.watch();
  return runner.handleGenerate(nodeId);
}

/**
 * Puts the node into the queue, where it waits until "Generate" is pressed. A node without a prompt
 * would fail then, so it shows that error now.
 */
export function queueNode(nodeId: string) {
  if (isBlockedByLesson([nodeId])) return;
  const index = canvas.getNodeIndex();
  const node = index.get(nodeId);
  if (node && !hasRequiredPrompt(node, index)) {
    updateNode(nodeId, explainFailure(MISSING_PROMPT.message, MISSING_PROMPT));
  } else {
    if (node) rememberNodeModelSettings(node);
    triggerQueue({ targetNodeId: nodeId, remakeNodeIds: [nodeId], autoStart: false });
  }
}

/** The prompt with which the node's running generation was started. */
export const useRunPrompt = (nodeId: string) =>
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

/** Cancels one variation, or everything that is being generated for the node. */
export const cancelGeneration = cancelQueueNode;

/** The time after which an order counts as sent, because nobody has answered. */
const LONGEST_ANSWER_MS = 1000;

/**
 * Cancels what is sure to cost nothing, because it isn't at its service. Only the process that sends the order
 * knows that. Returns false if the generation goes on.
 */
export async function cancelUnsent(nodeId: string, variation?: number) {
  const { workflowId = '' } = canvas.getState();
  const { generationCancelable, generationJobId: orderId = '' } = canvas.getNode(nodeId) ?? {};
  if (!generationCancelable) {
    const jobId = variation === undefined ? orderId : variationJobId(orderId, variation + 1);
    const asked = withdrawGeneration({ nodeId, workflowId, jobId }).catch(() => undefined);
    const answer = await withinTime(LONGEST_ANSWER_MS, asked);
    if (!answer?.isWithdrawn) return false;
    // The card may have heard of it already.
    const { status, imageVariations = [] } = canvas.getNode(nodeId) ?? {};
    const slot = variation === undefined ? undefined : imageVariations[variation];
    if (status !== 'loading' || slot?.cancelled) return true;
  }
  cancelQueueNode(nodeId, variation);
  return true;
}

/** The node that shows the job's result: the job's own node, or the stack that contains it. */
export const useNodeOfJob = ({ nodeId }: QueueJob) =>
  useNodes((nodes) => findNodeOrStack(nodeId, nodes));

/** Adds the result of a cancelled job, which arrived after all, to the results of a node. */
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

/** Extracts the frame of a clip at a time, and returns where it is saved. */
export const takeVideoStill = stills.take;

/** Continues the generations of a project that has just been opened. */
export function resumeGenerations() {
  stills.watch();
  return recovery.resume();
}
