import { generationStartMs } from '../../shared/generation-answers.ts';
import { canRunNode, isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import { awaitedJobOf, restoreFailure } from './recovered-result.ts';
import { createStatusChecks, type StatusCheckDependencies } from './status-checks.ts';

const ASK_EVERY = 10_000;

interface RecoveryDependencies extends StatusCheckDependencies {
  keepLiveStatuses(nodeIds: ReadonlySet<string>): void;
}

/** Finishes the generations that no run of this window finishes: after a restart, or a long wait. */
export function createGenerationRecovery(dependencies: RecoveryDependencies) {
  const { canvas, changeNode, getStatus } = dependencies;
  const { checkAll } = createStatusChecks(dependencies);
  const askedAtOpening = new Set<string>();
  let isWatching = false;
  let followed = '';
  let timer: ReturnType<typeof setInterval> | undefined;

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
     * it was never sent, so that it still has to be. What was sent is never sent again: if no record
     * knows it any more, the node says so.
     */
    async takeUp(nodeId: string, { jobId, isWanted }: { jobId: string; isWanted(): boolean }) {
      const { workflowId } = canvas.getState();
      const answer =
        workflowId && (await getStatus(nodeId, workflowId, jobId).catch(() => undefined));
      if (!isWanted() || canvas.getNode(nodeId)?.status !== 'queued') return true;
      const isKnown = answer && answer.status !== 'none';
      if (!isKnown && !dependencies.wasSent(jobId)) return false;
      changeNode(nodeId, {
        status: 'loading',
        generationJobId: jobId,
        generationStartTime: (isKnown && generationStartMs(answer)) || Date.now(),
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
