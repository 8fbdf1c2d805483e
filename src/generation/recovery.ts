import { messageOf } from '../../shared/failure.ts';
import { type GenerationStatus, generationStartMs } from '../../shared/generation-answers.ts';
import { canRunNode, isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import type { Canvas } from '../document/store.ts';
import type { ChangeNode } from './node-changes.ts';
import { awaitedJobOf, recoverGeneration, restoreFailure } from './recovered-result.ts';

const ASK_EVERY = 10_000;
/** What keeps an order from going out is told, and gone, within moments. */
const ASK_SOON = 1000;
/** A large project asks for all of its nodes when it opens. These go out as one request. */
const ASK_AT_ONCE = 100;

interface RecoveryDependencies {
  canvas: Canvas;
  changeNode: ChangeNode;
  /** Whether a run of this window looks after the node. */
  isActive(nodeId: string): boolean;
  getStatus(nodeId: string, workflowId: string, jobId?: string): Promise<GenerationStatus>;
  setLiveStatus(nodeId: string, status: GenerationStatus | undefined): void;
  keepLiveStatuses(nodeIds: ReadonlySet<string>): void;
  onResults(nodeId: string): void;
}

/** Finishes the generations that no run of this window finishes: after a restart, or a long wait. */
export function createGenerationRecovery(dependencies: RecoveryDependencies) {
  const { canvas, changeNode, isActive, getStatus, setLiveStatus } = dependencies;
  const askedAtOpening = new Set<string>();
  const askedSoon = new Set<string>();
  let isWatching = false;
  let followed = '';
  let timer: ReturnType<typeof setInterval> | undefined;

  /** False when nobody could say how the node's generation stands. */
  async function check(nodeId: string) {
    const { workflowId, openings } = canvas.getState();
    const asked = canvas.getNode(nodeId);
    const wasLoading = asked?.status === 'loading';
    const jobId = asked && awaitedJobOf(asked);
    // What was asked during a run may be answered after it, and not know of it yet.
    const wasActive = isActive(nodeId);
    if (!workflowId) return true;
    let answer: GenerationStatus;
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
    if (!wasActive && !isActive(nodeId)) {
      const patch = recoverGeneration(node, answer, jobId);
      // One that is asked for anew takes what came of the last time, and goes on waiting.
      const isQueued = node.status === 'queued';
      if (patch && (!isQueued || patch.resultUrl)) {
        changeNode(nodeId, (state) => ({
          ...recoverGeneration(state, answer, jobId),
          ...(isQueued && { status: state.status }),
        }));
      }
      if (patch?.resultUrl) dependencies.onResults(nodeId);
    }
    const isWaiting = canvas.getNode(nodeId)?.status === 'loading';
    setLiveStatus(nodeId, isWaiting && answer.status === 'pending' ? answer : undefined);
    const isOut = answer.status !== 'none' && answer.phase !== 'preparing';
    if (isWaiting && !isOut) checkSoon(nodeId);
    return true;
  }

  function checkSoon(nodeId: string) {
    if (askedSoon.has(nodeId)) return;
    askedSoon.add(nodeId);
    setTimeout(() => {
      askedSoon.delete(nodeId);
      if (canvas.getNode(nodeId)?.status === 'loading') check(nodeId);
    }, ASK_SOON);
  }

  /** Answers with the nodes that have to be asked for again. */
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

  const loadingNodeIds = () =>
    canvas
      .getState()
      .nodes.filter((node) => node.status === 'loading' && canRunNode(node))
      .map(({ id }) => id);

  function follow() {
    const ids = loadingNodeIds();
    if (ids.join() === followed) return;
    followed = ids.join();
    clearInterval(timer);
    // Others look after nodes of their own.
    const working = canvas.getState().nodes.filter(isNodeAtWork);
    dependencies.keepLiveStatuses(new Set(working.map(({ id }) => id)));
    if (ids.length === 0) return;
    timer = setInterval(() => checkAll(loadingNodeIds()), ASK_EVERY);
    checkAll(ids);
  }

  function watch() {
    if (isWatching) return;
    isWatching = true;
    canvas.subscribe((state, before) => {
      if (state.nodes !== before.nodes) follow();
    });
  }

  return {
    watch,

    /**
     * Leaves a queued node to the request that an earlier session may have sent for it. False when
     * the backend knows of none, so that it still has to be sent.
     */
    async takeUp(nodeId: string, { jobId, isWanted }: { jobId: string; isWanted(): boolean }) {
      const { workflowId } = canvas.getState();
      const answer =
        workflowId && (await getStatus(nodeId, workflowId, jobId).catch(() => undefined));
      if (!isWanted() || canvas.getNode(nodeId)?.status !== 'queued') return true;
      if (!answer || answer.status === 'none') return false;
      changeNode(nodeId, {
        status: 'loading',
        generationJobId: jobId,
        generationStartTime: generationStartMs(answer) || Date.now(),
      });
      return true;
    },

    /** Finds what finished, failed or still goes on since the project was open the last time. */
    async resume() {
      watch();
      follow();
      const { workflowId, nodes, openings } = canvas.getState();
      if (!workflowId) return;
      canvas.mend(
        nodes.flatMap((node) => {
          const patch = restoreFailure(node);
          return patch ? { kind: 'patch' as const, id: node.id, patch } : [];
        }),
      );
      const keyOf = ({ id }: WorkflowNode) => `${workflowId}:${id}`;
      const unknown = nodes.filter(
        (node) => canRunNode(node) && (awaitedJobOf(node) || !askedAtOpening.has(keyOf(node))),
      );
      let left = unknown.filter(({ status }) => status !== 'loading').map(({ id }) => id);
      for (;;) {
        left = await checkAll(left);
        // What was answered meanwhile has changed nothing: it has to be asked for again.
        if (canvas.getState().openings !== openings) return;
        if (left.length === 0) break;
        await new Promise((done) => setTimeout(done, ASK_EVERY));
      }
      for (const node of unknown) askedAtOpening.add(keyOf(node));
    },
  };
}
