import type { Canvas } from '../document/store.ts';
import { isNodeGenerationBlocked } from './generation-gate.ts';
import { findFailedInputs, wouldWaitInVain } from './lacking-inputs.ts';
import { planRequest, type QueueAddition, type QueueRequest } from './plan-request.ts';
import { isLive } from './queue-job.ts';
import { logQueue, snapshotNode } from './queue-log.ts';
import type { QueueStore } from './queue-store.ts';

/** How nodes come into the queue. */
export function createRequests(
  canvas: Canvas,
  queue: QueueStore,
  afterDrawing: (work: () => void) => void,
) {
  const plan = (request: QueueRequest) =>
    planRequest(queue.store.getState(), canvas.getState().nodes, request);

  function triggerQueue(request: QueueRequest) {
    const { answer, addition } = plan(request);
    const meant = [...answer.enqueuedNodeIds, ...answer.skippedNodeIds];
    if (meant.some(isNodeGenerationBlocked)) {
      const error = 'Generation is blocked for this tutorial step';
      return { ...answer, ok: false, enqueuedNodeIds: [], skippedNodeIds: meant, error };
    }
    const log = () =>
      logQueue(addition ? 'trigger:plan' : 'trigger:noop', {
        ...answer,
        nodes: meant.map((id) => snapshotNode(canvas.getNode(id))),
      });
    if (addition) add(addition, log);
    else log();
    return answer;
  }

  /**
   * The cards say at once that they are queued. Then the window draws between the steps, of which each
   * is long for a thousand jobs. None is ordered before all of them are written down.
   */
  function add(addition: QueueAddition, log: () => void) {
    queue.add(addition);
    afterDrawing(() => {
      log();
      queue.snapshot.keepNow();
      afterDrawing(queue.look);
    });
  }

  /** Those of the nodes that need what has failed, after whatever they don't have. */
  function findLackingInputs(nodeIds: readonly string[]) {
    const { jobs } = queue.store.getState();
    const targetNodeIds = findFailedInputs(nodeIds, jobs, canvas.getState().nodes);
    if (targetNodeIds.length === 0) return [];
    const { answer } = plan({ targetNodeIds, mode: 'dependency_graph' });
    return [...answer.enqueuedNodeIds, ...answer.skippedNodeIds];
  }

  return {
    triggerQueue,

    /** The nodes that a request would start, each with what it needs. */
    foresee: (request: QueueRequest) => plan(request).answer.enqueuedNodeIds,

    /**
     * Each after those of them that it needs; where something failed, also after what is lacking. An
     * imported node is generated only when it is asked for by itself. False when all of them are under
     * way already.
     */
    startNodes(nodeIds: readonly string[]) {
      const remakeNodeIds = nodeIds.length === 1 ? nodeIds : [];
      const meant = new Set([...findLackingInputs(nodeIds), ...nodeIds]);
      // One request can't do both: set free what is held, run by run, and queue the others.
      const held = queue.store
        .getState()
        .jobs.filter((job) => job.held && isLive(job) && meant.delete(job.nodeId));
      const heldRuns = [...Map.groupBy(held, ({ runId }) => runId).values()];
      const answers = [[...meant], ...heldRuns.map((run) => run.map(({ nodeId }) => nodeId))]
        .filter(({ length }) => length > 0)
        .map((targetNodeIds) =>
          triggerQueue({ targetNodeIds, remakeNodeIds, mode: 'targets_only' }),
        );
      return answers.some(({ ok }) => ok);
    },

    /** Whether one of the nodes would wait for something that nobody has asked for. */
    waitInVain: (nodeIds: readonly string[]) =>
      wouldWaitInVain(nodeIds, queue.store.getState().jobs, canvas.getState().nodes),
  };
}
