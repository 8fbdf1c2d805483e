import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../shared/failure.ts';
import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes } from '../document/node-index.ts';
import { getNodeDisplayUrl } from '../document/results/shown-picture.ts';
import { findNodeOrStack, idsWithin } from '../document/stacks/combined-nodes.ts';
import type { Canvas, CanvasState } from '../document/store.ts';
import { promisesInputs } from './failed-inputs.ts';
import { isNodeGenerationBlocked } from './generation-gate.ts';
import { settle } from './node-readiness.ts';
import { EMPTY_QUEUE, isLive, type QueueJob, type QueueState } from './queue-job.ts';
import { createStepLog, logQueue, snapshotNode } from './queue-log.ts';
import { planRequest, type QueueAddition, type QueueRequest } from './queue-plan.ts';
import {
  type QueueStorage,
  readSnapshot,
  removeSnapshot,
  restoreQueue,
  writeSnapshot,
} from './queue-snapshot.ts';
import { findMissingInputs } from './queue-waits.ts';
import { describeRun } from './run-record.ts';
import { advanceQueue } from './steps/advance-queue.ts';
import type { QueueEvent, RemovedJob } from './steps/queue-event.ts';

export interface GenerationJob {
  runId: string;
  jobId: string;
  askedAt: number;
  /** From an earlier session, which may have sent the request already. */
  isResumed: boolean;
  /** False once it was given up, whatever the node waits for since. */
  isWanted(): boolean;
}

/** Makes one node, whose status tells how far that is. */
export interface NodeGenerator {
  /** A node that is still "loading" afterwards gets its answer later. */
  generate(nodeId: string, job: GenerationJob): Promise<unknown>;
  /** Leaves the node as it was before. The job is named when the node may not know it yet. */
  cancel(nodeId: string, variationIndex?: number, jobId?: string): void;
  /** Gives up what is being made for a node that is deleted. Undo shows what became of it. */
  abandon(nodeId: string, jobId: string): void;
}

export interface PromptImprovements {
  isRunning(nodeId: string): boolean;
  subscribe(listener: () => void): () => void;
}

export type Queue = ReturnType<typeof createQueue>;

/**
 * The generation queue of the open canvas. It belongs to one project: while another is open it
 * waits in its snapshot, and goes on from there.
 */
export function createQueue(
  canvas: Canvas,
  generator: NodeGenerator,
  improvements: PromptImprovements,
  storage: QueueStorage,
  afterDrawing: (work: () => void) => void = setTimeout,
) {
  const store = createStore<QueueState>(() => EMPTY_QUEUE);
  const logStep = createStepLog(canvas.getNode);
  let { openings, workflowId } = canvas.getState();
  /** By job and not by node: a node may be queued again at once. */
  const launched = new Set<string>();
  /** The jobs of nodes that are deleted, by node: undo brings both back. */
  const removed = new Map<string, { node: WorkflowNode; jobs: readonly RemovedJob[] }>();
  let resumed: ReadonlySet<string> = new Set();
  let isLaunching = false;
  let isClosed = false;
  let isUnkept = false;
  let isTakingUp = false;

  function handle(event: QueueEvent) {
    const before = store.getState();
    const step = advanceQueue(before, event, {
      nodes: canvas.getState().nodes,
      now: new Date().toISOString(),
      isPromptBeingImproved: improvements.isRunning,
    });
    logStep(before, step);
    install(step.state, step.patches);
  }

  function install(state: QueueState, patches: ReadonlyMap<string, NodePatch>) {
    if (state !== store.getState()) {
      store.setState({ ...state, workflowId }, true);
      keep();
    }
    patchNodes(patches);
    launch();
  }

  /** Once for all that one event changes: of a thousand jobs it is a long text. */
  function keep() {
    isUnkept = true;
    if (!isTakingUp) queueMicrotask(keepNow);
  }

  function keepNow() {
    if (isUnkept && workflowId) writeSnapshot(storage, workflowId, store.getState());
    isUnkept = false;
  }

  const patchNodes = (patches: Iterable<readonly [string, NodePatch]>) => {
    const all = [...patches].map(([id, patch]) => ({ ...patch, id }));
    if (all.length > 0) canvas.amend({ kind: 'patch-each', patches: all });
  };

  /** One at a time: each start changes the canvas, and the window has to draw in between. */
  function launch() {
    if (isLaunching || isClosed) return;
    const job = store
      .getState()
      .jobs.find(({ status, jobId }) => status === 'running' && !launched.has(jobId));
    if (!job) return;
    isLaunching = true;
    launched.add(job.jobId);
    start(job);
    afterDrawing(() => {
      isLaunching = false;
      launch();
    });
  }

  async function start({ nodeId, runId, jobId }: QueueJob) {
    const opened = openings;
    const run = store.getState().runs.find((one) => one.runId === runId);
    const askedAt = Date.parse(run?.createdAt ?? '') || Date.now();
    const isWanted = () =>
      opened === openings &&
      store.getState().jobs.some((job) => job.jobId === jobId && job.status === 'running');
    const job = { runId, jobId, askedAt, isResumed: resumed.has(jobId), isWanted };
    let message = 'Queue job failed during generation.';
    try {
      await generator.generate(nodeId, job);
      if (canvas.getNode(nodeId)?.status !== 'queued') return;
    } catch (error) {
      message = messageOf(error);
    }
    if (!isWanted()) return;
    logQueue('node:generate-error', { message, node: snapshotNode(canvas.getNode(nodeId)) });
    handle({ kind: 'fail', jobId, message });
  }

  function follow(state: CanvasState, previous: CanvasState) {
    if (state.openings !== openings) {
      keepNow();
      ({ openings, workflowId } = state);
      launched.clear();
      removed.clear();
      store.setState({ ...EMPTY_QUEUE, workflowId }, true);
      // Changes that were never saved are put back right after a canvas opens.
      queueMicrotask(() => state.openings === openings && restore());
      return;
    }
    if (state.workflowId !== workflowId) {
      if (workflowId) removeSnapshot(storage, workflowId);
      workflowId = state.workflowId;
      store.setState({ workflowId });
      keep();
    }
    if (state.nodes === previous.nodes) return;
    if (state.nodes.length < previous.nodes.length) leaveRemoved(state, previous);
    if (removed.size > 0) takeBack(state);
    if (store.getState().jobs.length > 0 && !isTakingUp) handle({ kind: 'look' });
  }

  /** Undo may bring a node back: it then goes on with what is being made for it, or waits again. */
  function leaveRemoved({ nodes }: CanvasState, previous: CanvasState) {
    const { jobs, runs } = store.getState();
    const runOf = new Map(runs.map((run) => [run.runId, run]));
    const jobsOf = Map.groupBy(jobs, ({ nodeId }) => nodeId);
    const starting: WorkflowNode[] = [];
    for (const node of previous.nodes.filter(({ id }) => !findNodeOrStack(id, nodes))) {
      const own = [node.id, ...idsWithin(node)].flatMap((id) => jobsOf.get(id) ?? []);
      const job = own.find(isLive);
      if (own.length > 0) {
        removed.set(node.id, {
          node,
          jobs: own.map((one) => ({ job: one, run: runOf.get(one.runId)! })),
        });
      }
      const jobId = job?.status === 'running' ? job.jobId : node.generationJobId;
      if (jobId) generator.abandon(node.id, jobId);
      // Given up before anything was ordered: nobody would go on with it.
      if (node.status === 'queued' && job?.status !== 'queued') starting.push(node);
    }
    patchNodes(starting.map((node) => [node.id, settle(node)]));
  }

  function takeBack({ nodes }: CanvasState) {
    const index = indexNodes(nodes);
    const returned = [...removed].filter(([id]) => index.has(id));
    if (returned.length === 0) return;
    for (const [id] of returned) removed.delete(id);
    const jobs = returned.flatMap(([id, left]) => {
      const node = index.get(id)!;
      // Its run may have ended meanwhile, or have been given up.
      const hasNews =
        node.status === 'error' || getNodeDisplayUrl(node) !== getNodeDisplayUrl(left.node);
      return left.jobs.map(({ job, run }): RemovedJob => {
        const goesOn = isNodeAtWork(node) || (job.status === 'running' && hasNews);
        if (!isLive(job) || goesOn) return { job, run };
        const { record = describeRun(left.node, index) } = job;
        return { job: { ...job, record, status: 'cancelled' }, run };
      });
    });
    handle({ kind: 'return', jobs });
  }

  /** Undo then brings the nodes back at rest: nobody expects it to start what was cancelled. */
  function forgetWaiting(runId?: string) {
    const forgotten = [...removed.values()].filter(({ jobs }) =>
      jobs.some(({ job }) => job.status === 'queued' && (!runId || job.runId === runId)),
    );
    patchNodes(forgotten.map(({ node }) => [node.id, settle(node)]));
  }

  function restore() {
    const snapshot = workflowId ? readSnapshot(storage, workflowId) : undefined;
    const { nodes } = canvas.getState();
    const { state, patches } = restoreQueue(snapshot, nodes, new Date().toISOString());
    resumed = new Set(state.jobs.filter(isLive).map(({ jobId }) => jobId));
    if (state.jobs.length > 0) logQueue('recovery:queue-hydrated', { jobs: state.jobs.length });
    if (snapshot || patches.size > 0) install(state, patches);
    handle({ kind: 'look' });
  }

  /** The queue forgets the jobs first, so that a result that comes back is not taken for theirs. */
  function cancel(jobs: readonly QueueJob[], variationIndex?: number) {
    const running = jobs.filter(({ status }) => status === 'running');
    canvas.inOneGo(() => {
      handle({ kind: 'cancel', jobIds: jobs.map(({ jobId }) => jobId) });
      for (const { nodeId, jobId } of running) generator.cancel(nodeId, variationIndex, jobId);
    });
  }

  function triggerQueue(request: QueueRequest) {
    const { nodes } = canvas.getState();
    const { answer, addition } = planRequest(store.getState(), nodes, request);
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
    if (addition) takeUp(addition, log);
    else log();
    return answer;
  }

  /**
   * The cards say at once that they are queued. Then the window draws between the steps, of which each
   * is long for a thousand jobs. None is ordered before all of them are written down.
   */
  function takeUp(addition: QueueAddition, log: () => void) {
    isTakingUp = true;
    handle({ kind: 'add', ...addition });
    isTakingUp = false;
    afterDrawing(() => {
      log();
      keepNow();
      afterDrawing(() => !isClosed && handle({ kind: 'look' }));
    });
  }

  /**
   * Each after those of them that it needs; where something failed, also after what is lacking. False
   * when all of them are under way already.
   */
  function startNodes(nodeIds: readonly string[]) {
    const meant = new Set([...findLackingInputs(nodeIds), ...nodeIds]);
    // One request can't do both: set free what is held, run by run, and queue the others.
    const held = store
      .getState()
      .jobs.filter((job) => job.held && isLive(job) && meant.delete(job.nodeId));
    const heldRuns = [...Map.groupBy(held, ({ runId }) => runId).values()];
    const answers = [[...meant], ...heldRuns.map((run) => run.map(({ nodeId }) => nodeId))]
      .filter(({ length }) => length > 0)
      .map((targetNodeIds) => triggerQueue({ targetNodeIds, mode: 'targets_only' }));
    return answers.some(({ ok }) => ok);
  }

  /** Those of the nodes that need what has failed, after whatever they don't have. */
  function findLackingInputs(nodeIds: readonly string[]) {
    const { jobs } = store.getState();
    const { nodes } = canvas.getState();
    const index = indexNodes(nodes);
    const attempts = Map.groupBy(jobs, ({ nodeId }) => nodeId);
    const hasFailed = (id: string) => index.get(id)?.status === 'error';
    const failedInputsOf = (id: string) => {
      const node = index.get(id);
      if (!node) return [];
      // What a failed node waited for in vain is still what it is to be made from.
      const dependencies = (hasFailed(id) && attempts.get(id)?.at(-1)?.dependencies) || [];
      return findMissingInputs({ dependencies }, node, index, attempts)
        .map(({ parent }) => parent.id)
        .filter(hasFailed);
    };
    const found = new Set(
      nodeIds.filter((id) => {
        const node = index.get(id);
        return node && (promisesInputs(node) || failedInputsOf(id).length > 0);
      }),
    );
    if (found.size === 0) return [];
    // A Set also visits what is added during the loop.
    for (const id of found) for (const failed of failedInputsOf(id)) found.add(failed);
    const request = { targetNodeIds: [...found], mode: 'dependency_graph' } as const;
    const { answer } = planRequest(store.getState(), nodes, request);
    return [...answer.enqueuedNodeIds, ...answer.skippedNodeIds];
  }

  const unsubscribe = [
    canvas.subscribe(follow),
    improvements.subscribe(() => handle({ kind: 'look' })),
  ];

  return {
    /** To follow the jobs and runs. Within one project, a job that is gone was removed. */
    store,

    triggerQueue,

    /** The nodes that a request would start, each with what it needs. */
    foresee: (request: QueueRequest) =>
      planRequest(store.getState(), canvas.getState().nodes, request).answer.enqueuedNodeIds,

    startNodes,

    /** Whether one of the nodes would wait for something that nobody has asked for. */
    waitInVain(nodeIds: readonly string[]) {
      const index = indexNodes(canvas.getState().nodes);
      const attempts = Map.groupBy(store.getState().jobs, ({ nodeId }) => nodeId);
      return nodeIds
        .flatMap((id) => index.get(id) ?? [])
        .flatMap((node) => findMissingInputs({ dependencies: [] }, node, index, attempts))
        .some(
          ({ parent, job }) => !job && parent.status === 'idle' && !nodeIds.includes(parent.id),
        );
    },

    /** Ends every run that is under way; without one, whatever else is left over. */
    cancelQueue() {
      forgetWaiting();
      const { jobs } = store.getState();
      const liveRuns = new Set(jobs.filter(isLive).map(({ runId }) => runId));
      cancel(jobs.filter(({ runId }) => liveRuns.size === 0 || liveRuns.has(runId)));
    },

    cancelQueueRun(runId: string) {
      forgetWaiting(runId);
      cancel(store.getState().jobs.filter((job) => job.runId === runId));
    },

    cancelQueueNode(nodeId: string, variationIndex?: number) {
      const live = store.getState().jobs.filter((job) => job.nodeId === nodeId && isLive(job));
      const variations = canvas.getNode(nodeId)?.imageVariations ?? [];
      const hasOthers = variations.some(
        ({ status }, index) => index !== variationIndex && status !== 'failed',
      );
      // With others left, what becomes of them decides about the job.
      const isWholeNode = variationIndex === undefined || !hasOthers;
      if (isWholeNode && live.length > 0) return cancel(live, variationIndex);
      for (const { jobId } of live) handle({ kind: 'cancel-part', jobId });
      generator.cancel(nodeId, variationIndex);
    },

    noteLateResult: (jobId: string) => handle({ kind: 'late', jobId }),

    /** The person has seen the history. */
    markRead: () => handle({ kind: 'read' }),

    /** Whatever is still being made then no longer counts for it, nor changes what it has written. */
    close() {
      keepNow();
      isClosed = true;
      openings = Number.NaN;
      for (const stop of unsubscribe) stop();
    },
  };
}
