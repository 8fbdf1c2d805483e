import { messageOf } from '../../shared/failure.ts';
import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { Canvas } from '../document/store.ts';
import type { ChangeNode } from './node-changes.ts';
import { awaitedJobOf, recoverGeneration } from './recovered-result.ts';

/** What keeps an order from going out is told, and gone, within moments. */
const ASK_SOON = 1000;
/** A large project asks for all of its nodes when it opens. These go out as one request. */
const ASK_AT_ONCE = 100;

export interface StatusCheckDependencies {
  canvas: Canvas;
  changeNode: ChangeNode;
  /** Whether a run of this window looks after the node. */
  isActive(nodeId: string): boolean;
  getStatus(nodeId: string, workflowId: string, jobId?: string): Promise<GenerationStatusResponse>;
  setLiveStatus(nodeId: string, status: GenerationStatusResponse | undefined): void;
  onResults(nodeId: string): void;
  /** Remembers that an order was sent, for the day when the backend's own records are lost. */
  noteSent(jobId: string): void;
  wasSent(jobId: string): boolean;
}

/** Asks the backend how generations stand, and gives their nodes what has come of them. */
export function createStatusChecks(dependencies: StatusCheckDependencies) {
  const { canvas, isActive, getStatus, setLiveStatus } = dependencies;
  const askedSoon = new Set<string>();

  /** False when nobody could say how the node's generation stands. */
  async function check(nodeId: string) {
    const { workflowId, openings } = canvas.getState();
    const asked = canvas.getNode(nodeId);
    const wasLoading = asked?.status === 'loading';
    const jobId = asked && awaitedJobOf(asked);
    // What was asked during a run may be answered after it, and not know of it yet.
    const wasActive = isActive(nodeId);
    if (!workflowId) return true;
    let answer: GenerationStatusResponse;
    try {
      answer = await getStatus(nodeId, workflowId, jobId);
    } catch (error) {
      console.warn('[Recovery] Error checking status for node', nodeId, messageOf(error));
      return false;
    }
    const node = canvas.getNode(nodeId);
    if (!node || canvas.getState().openings !== openings) return true;
    const isLoading = node.status === 'loading';
    if ((wasLoading && !isLoading) || awaitedJobOf(node) !== jobId) return true;
    const isOut = answer.status !== 'none' && answer.phase !== 'preparing';
    if (isOut && jobId) dependencies.noteSent(jobId);
    if (!wasActive && !isActive(nodeId)) takeResult(node, answer, jobId);
    const isWaiting = canvas.getNode(nodeId)?.status === 'loading';
    setLiveStatus(nodeId, isWaiting && answer.status === 'pending' ? answer : undefined);
    if (isWaiting && !isOut) checkSoon(nodeId);
    return true;
  }

  function takeResult(
    node: WorkflowNode,
    answer: GenerationStatusResponse,
    jobId: string | undefined,
  ) {
    const wasSent = jobId !== undefined && dependencies.wasSent(jobId);
    const patch = recoverGeneration(node, answer, jobId, wasSent);
    // One that is asked for anew takes what came of the last time, and goes on waiting.
    const isQueued = node.status === 'queued';
    if (patch && (!isQueued || patch.resultUrl)) {
      dependencies.changeNode(node.id, (state) => ({
        ...recoverGeneration(state, answer, jobId, wasSent),
        ...(isQueued && { status: state.status }),
      }));
    }
    if (patch?.resultUrl) dependencies.onResults(node.id);
  }

  function checkSoon(nodeId: string) {
    if (askedSoon.has(nodeId)) return;
    askedSoon.add(nodeId);
    setTimeout(() => {
      askedSoon.delete(nodeId);
      if (canvas.getNode(nodeId)?.status === 'loading') check(nodeId);
    }, ASK_SOON);
  }

  return {
    /** Answers with the nodes that have to be asked for again. */
    async checkAll(nodeIds: string[]) {
      const unanswered: string[] = [];
      const next = async () => {
        for (let id = nodeIds.shift(); id; id = nodeIds.shift()) {
          if (!(await check(id))) unanswered.push(id);
        }
      };
      await Promise.all(Array.from({ length: ASK_AT_ONCE }, next));
      return unanswered;
    },
  };
}
