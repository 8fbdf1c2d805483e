import { pause } from '../../shared/pause.ts';
import { canRunNode, isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import { awaitedJobOf, restoreFailure } from './recovered-result.ts';
import { createStatusChecks, type StatusCheckDependencies } from './status-checks.ts';

const ASK_EVERY = 10_000;

const ORDERED_ELSEWHERE =
  'Another window has ordered this, and its result has not come yet. Generate again only to pay for another one.';

interface RecoveryDependencies extends StatusCheckDependencies {
  keepLiveStatuses(nodeIds: ReadonlySet<string>): void;
}

interface ResumedJob {
  jobId: string;
  /** The time when the person asked for it. */
  askedAt?: number;
  isWanted(): boolean;
}

/** Whether the order was about to be sent when the node was last saved. */
const wasGoingOut = (node: WorkflowNode | undefined, jobId: string) =>
  node?.generationJobId === jobId && node.generationCancelable === false;

/** Fetches the results of generations that this window isn't running, for example after a restart. */
export function createGenerationRecovery(dependencies: RecoveryDependencies) {
  const { canvas, updateNode, getStatus } = dependencies;
  /** The nodes that are shown as sent until it is known whether an earlier session has sent their order. */
  const resuming = new Set<string>();
  /** The orders of other windows of which the person was told. */
  const told = new Set<string>();
  const { checkAll } = createStatusChecks({
    ...dependencies,
    onUnknownOrder: tellOfOrderElsewhere,
    isGenerationActive: (id) => resuming.has(id) || dependencies.isGenerationActive(id),
  });
  const askedAtOpening = new Set<string>();
  const keyOf = (nodeId: string) => `${canvas.getState().workflowId}:${nodeId}`;
  let isWatching = false;
  let followed = '';
  let timer: ReturnType<typeof setInterval> | undefined;

  /** The order stays with the node, and the project unchanged, for the window that waits for it. */
  function tellOfOrderElsewhere(nodeId: string, jobId: string) {
    if (told.has(jobId)) return;
    told.add(jobId);
    const patch = { status: 'error', errorMessage: ORDERED_ELSEWHERE } as const;
    canvas.correctUnsaved([{ id: nodeId, patch }]);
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
    // Another version of the project may be opened that lacks their results.
    for (const id of ids) askedAtOpening.delete(keyOf(id));
    clearInterval(timer);
    // Queued nodes keep their status too, although they aren't checked here.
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

  /** Updates the nodes from the backend's records, after a project was opened. */
  async function resume() {
    watch();
    follow();
    const { workflowId, nodes, openings } = canvas.getState();
    if (!workflowId) return;
    canvas.correctUnsaved(
      nodes.flatMap((node) => {
        const patch = restoreFailure(node);
        return patch ? { id: node.id, patch } : [];
      }),
    );
    const unknown = nodes.filter(
      (node) => canRunNode(node) && (awaitedJobOf(node) || !askedAtOpening.has(keyOf(node.id))),
    );
    let left = unknown.filter(({ status }) => status !== 'loading').map(({ id }) => id);
    for (;;) {
      left = await checkAll(left);
      // Answers for a project that is no longer open were ignored, so its nodes must be checked
      // again.
      if (canvas.getState().openings !== openings) return;
      if (left.length === 0) break;
      await pause(ASK_EVERY);
    }
    for (const node of unknown) askedAtOpening.add(keyOf(node.id));
  }

  return {
    watch,

    /**
     * Lets a queued node wait for the order that an earlier session has sent for it. Returns false
     * if that order was never sent, so that the caller has to send it. An order is never sent
     * twice: if the backend has lost it, the node shows an error.
     */
    async resumeJob(nodeId: string, { jobId, askedAt, isWanted }: ResumedJob) {
      const { workflowId } = canvas.getState();
      const showAsSent = () =>
        updateNode(nodeId, {
          status: 'loading',
          generationJobId: jobId,
          generationStartTime: askedAt ?? Date.now(),
        });
      // An order that was sent, or was about to be, is shown as such at once, however long the backend takes
      // to answer.
      const wasSent = dependencies.wasSent(jobId);
      const mayBeSent = wasSent || wasGoingOut(canvas.getNode(nodeId), jobId);
      if (mayBeSent) showAsSent();
      if (wasSent) return true;
      if (mayBeSent) resuming.add(nodeId);
      const answer =
        workflowId && (await getStatus(nodeId, workflowId, jobId).catch(() => undefined));
      resuming.delete(nodeId);
      const shown = mayBeSent ? 'loading' : 'queued';
      if (!isWanted() || canvas.getNode(nodeId)?.status !== shown) return true;
      if (!answer || answer.status === 'none') {
        if (mayBeSent) updateNode(nodeId, { status: 'queued' });
        return false;
      }
      if (mayBeSent) checkAll([nodeId]);
      else showAsSent();
      return true;
    },

    resume,
  };
}
