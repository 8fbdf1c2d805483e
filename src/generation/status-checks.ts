import { messageOf } from '../../shared/failure.ts';
import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';
import { getRequestedModelId } from '../../shared/models/model-settings.ts';
import { isMorlavexManagedMediaModel } from '../../shared/morlavex-managed-models.ts';
import { isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import type { Canvas } from '../document/store.ts';
import type { UpdateNode } from './node-changes.ts';
import { awaitedJobOf, recoverGeneration } from './recovered-result.ts';

/** The phases of an order that isn't at its service yet. */
const ON_ITS_WAY = ['queued', 'preparing', 'uploading'];
/**
 * The pause in ms before such orders are checked again. Otherwise, cards would go on saying "Preparing" or
 * "Uploading" while the result is being made.
 */
const ASK_SOON = 1000;
/** Shown on a running generation while its status can't be read. */
const DISCONNECTED: GenerationStatusResponse = {
  status: 'pending',
  phase: 'reconnecting',
  label: 'Waiting for a connection',
};
/** How many nodes are checked at the same time. They share one request. */
const ASK_AT_ONCE = 100;

export interface StatusCheckDependencies {
  canvas: Canvas;
  updateNode: UpdateNode;
  /** Whether this window is generating the node. */
  isGenerationActive(nodeId: string): boolean;
  getStatus(nodeId: string, workflowId: string, jobId?: string): Promise<GenerationStatusResponse>;
  onStatusChange(nodeId: string, status: GenerationStatusResponse | undefined): void;
  onResults(nodeId: string): void;
  /** Remembers that an order was sent, in case the backend loses its records. */
  noteSent(jobId: string): void;
  wasSent(jobId: string): boolean;
}

interface StatusChecksParts extends StatusCheckDependencies {
  /** The node waits for an order that only the window knows which has sent it. */
  onUnknownOrder(nodeId: string, jobId: string): void;
}

/** Asks the backend for the status of generations, and updates their nodes. */
export function createStatusChecks(dependencies: StatusChecksParts) {
  const { canvas, isGenerationActive, getStatus, onStatusChange } = dependencies;
  const askedSoon = new Set<string>();

  /** Checks one node. Returns false if the backend couldn't be reached. */
  async function check(nodeId: string) {
    const { workflowId, openings } = canvas.getState();
    const asked = canvas.getNode(nodeId);
    const wasLoading = asked?.status === 'loading';
    const jobId = asked && awaitedJobOf(asked);
    // An answer to a question from during the run can arrive after the run, and be outdated.
    const wasActive = isGenerationActive(nodeId);
    if (!workflowId) {
      // The order waits until its project is saved for the first time.
      if (wasLoading) checkSoon(nodeId);
      return true;
    }
    let answer: GenerationStatusResponse;
    try {
      answer = await getStatus(nodeId, workflowId, jobId);
    } catch (error) {
      console.warn('[Recovery] Error checking status for node', nodeId, messageOf(error));
      if (wasLoading) onStatusChange(nodeId, DISCONNECTED);
      return false;
    }
    const node = canvas.getNode(nodeId);
    if (!node || canvas.getState().openings !== openings) return true;
    const isLoading = node.status === 'loading';
    if ((wasLoading && !isLoading) || awaitedJobOf(node) !== jobId) return true;
    if (answer.status === 'none' && jobId && isMadeElsewhere(node, jobId)) {
      dependencies.onUnknownOrder(nodeId, jobId);
      return true;
    }
    const isOut = answer.status !== 'none' && answer.phase !== 'preparing';
    if (isOut && jobId) dependencies.noteSent(jobId);
    if (!wasActive && !isGenerationActive(nodeId)) takeResult(node, answer, jobId);
    const isWaiting = canvas.getNode(nodeId)?.status === 'loading';
    onStatusChange(nodeId, isWaiting && answer.status === 'pending' ? answer : undefined);
    const isOnItsWay = answer.status === 'none' || ON_ITS_WAY.includes(answer.phase ?? '');
    if (isWaiting && isOnItsWay) checkSoon(nodeId);
    return true;
  }

  /**
   * Whether another window makes the node with a model of the Morlavex account. A browser keeps such orders to
   * itself.
   */
  const isMadeElsewhere = (node: WorkflowNode, jobId: string) =>
    !isNodeAtWork(node) &&
    node.status !== 'error' &&
    !dependencies.wasSent(jobId) &&
    isMorlavexManagedMediaModel(getRequestedModelId(node));

  function takeResult(
    node: WorkflowNode,
    answer: GenerationStatusResponse,
    jobId: string | undefined,
  ) {
    const wasSent = jobId !== undefined && dependencies.wasSent(jobId);
    const patch = recoverGeneration(node, answer, jobId, wasSent);
    // A node that was queued again takes the result of its last run, and stays in the queue.
    const isQueued = node.status === 'queued';
    if (patch?.status === 'loading') {
      // Who ordered it has saved that. Saving it here, too, would be a conflict with the other window.
      if (!isQueued) canvas.correctUnsaved([{ id: node.id, patch }]);
    } else if (patch && (!isQueued || patch.resultUrl)) {
      dependencies.updateNode(node.id, (state) => ({
        ...recoverGeneration(state, answer, jobId, wasSent),
        ...(isQueued && { status: state.status }),
      }));
    }
    if (patch?.resultUrl) dependencies.onResults(node.id);
  }

  function checkSoon(nodeId: string) {
    if (askedSoon.size === 0) setTimeout(checkAskedSoon, ASK_SOON);
    askedSoon.add(nodeId);
  }

  function checkAskedSoon() {
    const nodeIds = [...askedSoon].filter((id) => canvas.getNode(id)?.status === 'loading');
    askedSoon.clear();
    checkAll(nodeIds);
  }

  /** Checks the nodes, and returns the ids of those that have to be checked again. */
  async function checkAll(nodeIds: string[]) {
    const unanswered: string[] = [];
    const next = async () => {
      for (let id = nodeIds.shift(); id; id = nodeIds.shift()) {
        if (!(await check(id))) unanswered.push(id);
      }
    };
    await Promise.all(Array.from({ length: ASK_AT_ONCE }, next));
    return unanswered;
  }

  return { checkAll };
}
