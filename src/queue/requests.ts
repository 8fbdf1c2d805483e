import type { Canvas } from '../document/store.ts';
import { isNodeGenerationBlocked } from './generation-gate.ts';
import { findFailedInputs, hasUnqueuedInputs } from './lacking-inputs.ts';
import { planRequest, type QueueAddition, type QueueRequest } from './plan-request.ts';
import { isLive } from './queue-job.ts';
import { logQueue, snapshotNode } from './queue-log.ts';
import type { QueueStore } from './queue-store.ts';

const MANY = 20;

/** The functions that put nodes into the queue. */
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
   * Shows the nodes as queued, saves the queue, and only then starts jobs. With a thousand jobs
   * each of these steps takes long, so the window draws in between. A few start before the next key, which
   * may change their prompt.
   */
  function add(addition: QueueAddition, log: () => void) {
    const count = addition.jobs.length + addition.releasedJobIds.length;
    const next = count < MANY ? (work: () => void) => work() : afterDrawing;
    queue.add(addition);
    next(() => {
      log();
      queue.snapshot.saveNow();
      next(queue.refresh);
    });
  }

  /** The given nodes whose inputs have failed, with all inputs that must be generated before them. */
  function findLackingInputs(nodeIds: readonly string[]) {
    const { jobs } = queue.store.getState();
    const targetNodeIds = findFailedInputs(nodeIds, jobs, canvas.getState().nodes);
    if (targetNodeIds.length === 0) return [];
    const { answer } = plan({ targetNodeIds, mode: 'dependency_graph' });
    return [...answer.enqueuedNodeIds, ...answer.skippedNodeIds];
  }

  /** The given nodes and their failed inputs, which have to be generated again before them. */
  const findMeant = (nodeIds: readonly string[]) => [
    ...new Set([...findLackingInputs(nodeIds), ...nodeIds]),
  ];

  return {
    triggerQueue,
    findMeant,

    /** The ids of all nodes that a request would start, including missing inputs. */
    findNodesToStart: (request: QueueRequest) => plan(request).answer.enqueuedNodeIds,

    /**
     * Starts the nodes, inputs first. Failed inputs are generated again. An imported node is
     * generated only if it is the only one given. Returns false when all of the nodes are already
     * queued or running.
     */
    requestNodes(nodeIds: readonly string[]) {
      const remakeNodeIds = nodeIds.length === 1 ? nodeIds : [];
      const meant = new Set(findMeant(nodeIds));
      // A request either starts the held jobs of one run or adds new jobs, so there may be several.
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

    /** Whether a node would wait forever, for an input that is neither generated nor queued. */
    hasUnqueuedInputs: (nodeIds: readonly string[]) =>
      hasUnqueuedInputs(nodeIds, queue.store.getState().jobs, canvas.getState().nodes),
  };
}
