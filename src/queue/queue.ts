import { createStore } from 'zustand/vanilla';
import { messageOf } from '../../shared/failure.ts';
import { isNodeAtWork, type NodePatch } from '../../shared/workflow-node.ts';
import { indexNodes } from '../canvas/model/node-index.ts';
import type { Canvas, CanvasState } from '../canvas/store.ts';
import { settle } from './node-readiness.ts';
import { EMPTY_QUEUE, isLive, type QueueJob, type QueueState } from './queue-job.ts';
import { createStepLog, logQueue, snapshotNode } from './queue-log.ts';
import { planRequest, type QueueRequest } from './queue-plan.ts';
import { advanceQueue, type QueueEvent } from './queue-reducer.ts';
import {
  type QueueStorage,
  readSnapshot,
  removeSnapshot,
  restoreQueue,
  writeSnapshot,
} from './queue-snapshot.ts';

export interface GenerationJob {
  runId: string;
  jobId: string;
  askedAt: number;
  /** From an earlier session, which may have sent the request already. */
  isResumed: boolean;
}

/** Makes one node, whose status tells how far that is. */
export interface NodeGenerator {
  /** A node that is still "loading" afterwards gets its answer later. */
  generate(nodeId: string, job: GenerationJob): Promise<unknown>;
  /** Leaves the node as it was before. */
  cancel(nodeId: string, variationIndex?: number): void;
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
) {
  const store = createStore<QueueState>(() => EMPTY_QUEUE);
  const logStep = createStepLog(canvas.getNode);
  let { generation, workflowId } = canvas.getState();
  /** By job and not by node: a node may be queued again at once. */
  const launched = new Set<string>();
  let resumed: ReadonlySet<string> = new Set();
  let isLaunching = false;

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

  const keep = () => {
    if (workflowId) writeSnapshot(storage, workflowId, store.getState());
  };

  const patchNodes = (patches: Iterable<readonly [string, NodePatch]>) => {
    const changes = [...patches].map(([id, patch]) => ({ kind: 'patch', id, patch }) as const);
    if (changes.length > 0) canvas.amend(changes);
  };

  function launch() {
    if (isLaunching) return;
    isLaunching = true;
    const isDue = ({ status, jobId }: QueueJob) => status === 'running' && !launched.has(jobId);
    // Each start changes the canvas, and with it perhaps the queue: look again every time.
    for (let job = find(isDue); job; job = find(isDue)) {
      launched.add(job.jobId);
      start(job);
    }
    isLaunching = false;
  }

  const find = (isMeant: (job: QueueJob) => boolean) => store.getState().jobs.find(isMeant);

  async function start({ nodeId, runId, jobId }: QueueJob) {
    const opened = generation;
    const run = store.getState().runs.find((one) => one.runId === runId);
    const askedAt = Date.parse(run?.createdAt ?? '') || Date.now();
    let message = 'Queue job failed during generation.';
    try {
      await generator.generate(nodeId, { runId, jobId, askedAt, isResumed: resumed.has(jobId) });
      if (canvas.getNode(nodeId)?.status !== 'queued') return;
    } catch (error) {
      message = messageOf(error);
    }
    if (opened !== generation) return;
    logQueue('node:generate-error', { message, node: snapshotNode(canvas.getNode(nodeId)) });
    handle({ kind: 'fail', jobId, message });
  }

  function follow(state: CanvasState, previous: CanvasState) {
    if (state.generation !== generation) {
      ({ generation, workflowId } = state);
      launched.clear();
      store.setState({ ...EMPTY_QUEUE, workflowId }, true);
      // Changes that were never saved are put back right after a canvas opens.
      queueMicrotask(() => state.generation === generation && restore());
      return;
    }
    if (state.workflowId !== workflowId) {
      if (workflowId) removeSnapshot(storage, workflowId);
      workflowId = state.workflowId;
      store.setState({ workflowId });
      keep();
    }
    if (state.nodes === previous.nodes || store.getState().jobs.length === 0) return;
    settleRemoved(state, previous);
    handle({ kind: 'look' });
  }

  /** Undo may bring the node back, but not what it was waiting for. */
  function settleRemoved(state: CanvasState, previous: CanvasState) {
    if (state.nodes.length >= previous.nodes.length) return;
    const left = indexNodes(state.nodes);
    const removed = previous.nodes.filter((node) => isNodeAtWork(node) && !left.has(node.id));
    patchNodes(removed.map((node) => [node.id, settle(node)]));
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
    handle({ kind: 'cancel', jobIds: jobs.map(({ jobId }) => jobId) });
    for (const { nodeId } of running) generator.cancel(nodeId, variationIndex);
  }

  function triggerQueue(request: QueueRequest) {
    const { nodes } = canvas.getState();
    const { answer, addition } = planRequest(store.getState(), nodes, request);
    const meant = [...answer.enqueuedNodeIds, ...answer.skippedNodeIds];
    logQueue(addition ? 'trigger:plan' : 'trigger:noop', {
      ...answer,
      nodes: meant.map((id) => snapshotNode(canvas.getNode(id))),
    });
    if (addition) {
      handle({ kind: 'add', ...addition });
      handle({ kind: 'look' });
    }
    return answer;
  }

  const unsubscribe = [
    canvas.subscribe(follow),
    improvements.subscribe(() => handle({ kind: 'look' })),
  ];

  return {
    /** To follow the jobs and runs. Within one project, a job that is gone was removed. */
    store,

    triggerQueue,

    /** One request can't do both: set free what is held, run by run, and queue the others. */
    startNodes(nodeIds: readonly string[]) {
      const held = store
        .getState()
        .jobs.filter((job) => job.held && isLive(job) && nodeIds.includes(job.nodeId));
      const idsOf = (jobs: readonly QueueJob[]) => jobs.map(({ nodeId }) => nodeId);
      const others = nodeIds.filter((id) => !idsOf(held).includes(id));
      if (others.length > 0) triggerQueue({ targetNodeIds: others, mode: 'targets_only' });
      for (const run of Map.groupBy(held, ({ runId }) => runId).values()) {
        triggerQueue({ targetNodeIds: idsOf(run), mode: 'targets_only' });
      }
    },

    /** Ends every run that is under way; without one, whatever else is left over. */
    cancelQueue() {
      const { jobs } = store.getState();
      const liveRuns = new Set(jobs.filter(isLive).map(({ runId }) => runId));
      cancel(jobs.filter(({ runId }) => liveRuns.size === 0 || liveRuns.has(runId)));
    },

    cancelQueueRun(runId: string) {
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
      if (isWholeNode && live.length > 0) cancel(live, variationIndex);
      else generator.cancel(nodeId, variationIndex);
    },

    /** Whatever is still being made then no longer counts for it, nor changes what it has written. */
    close() {
      generation = Number.NaN;
      for (const stop of unsubscribe) stop();
    },
  };
}
