import {
  canGenerateNode,
  isNodeAtWork,
  isVideoNode,
  type NodePatch,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import { indexNodes } from '../canvas/model/node-index.ts';
import { isInputReady, settle } from './node-readiness.ts';
import {
  getRunStatus,
  isLive,
  type QueueJob,
  type QueueRun,
  type QueueState,
} from './queue-job.ts';
import { countGenerations, type QueueAddition, signInputs } from './queue-plan.ts';

export type QueueEvent =
  | ({ kind: 'add' } & QueueAddition)
  /** Something around the queue has changed: nodes, or a prompt that was being improved. */
  | { kind: 'look' }
  | { kind: 'fail'; jobId: string; message: string }
  | { kind: 'cancel'; jobIds: readonly string[] };

export interface Surroundings {
  nodes: readonly WorkflowNode[];
  now: string;
  isPromptBeingImproved(nodeId: string): boolean;
}

export interface QueueStep {
  state: QueueState;
  /** What the step says about nodes of the canvas. */
  patches: ReadonlyMap<string, NodePatch>;
  /** Why queued jobs wait, by node. */
  waiting: ReadonlyMap<string, string>;
}

const LIMITS = { image: 5, video: 3 };
const MAX_FINISHED_JOBS = 100;

const BLOCKED = 'Blocked: an upstream node in this queue run failed.';
const OUTDATED =
  'Queue input changed after this job was planned. Queue it again to use the latest inputs.';

/** The whole runtime of the queue: what became of its jobs, and which of them start now. */
export function advanceQueue(
  before: QueueState,
  event: QueueEvent,
  { nodes, now, isPromptBeingImproved }: Surroundings,
): QueueStep {
  const index = indexNodes(nodes);
  const jobs = new Map(before.jobs.map((job) => [job.jobId, job]));
  const patches = new Map<string, NodePatch>();
  const waiting = new Map<string, string>();

  const change = (job: QueueJob, patch: Partial<QueueJob>) =>
    jobs.set(job.jobId, {
      ...job,
      ...patch,
      ...(patch.status && patch.status !== job.status && { updatedAt: now }),
    });

  /** Ends the node's live jobs, and with them those that wait for its result. */
  function end(nodeId: string, status: 'failed' | 'cancelled', message?: string) {
    const all = [...jobs.values()];
    const ended = all.filter((job) => job.nodeId === nodeId && isLive(job));
    const dependents = findDependents(nodeId, all).filter(
      ({ failurePolicy }) => failurePolicy === 'halt_dependents',
    );
    const isFailure = status === 'failed';
    for (const job of ended) change(job, { status });
    for (const job of dependents) change(job, { status: isFailure ? 'blocked' : status });
    release(nodeId, message);
    for (const job of dependents) release(job.nodeId, isFailure ? BLOCKED : undefined);
  }

  function release(nodeId: string, errorMessage: string | undefined) {
    const node = index.get(nodeId);
    if (!node || !isNodeAtWork(node)) return;
    if (errorMessage) patches.set(nodeId, { status: 'error', errorMessage });
    // What is being made is taken back by whoever makes it.
    else if (node.status === 'queued') patches.set(nodeId, settle(node));
  }

  function observe(job: QueueJob) {
    const node = index.get(job.nodeId);
    if (!node || (job.status === 'running' && node.status === 'error')) {
      end(job.nodeId, 'failed');
    } else if (job.status === 'running' && node.status === 'success') {
      change(job, { status: 'done' });
    } else if (job.status === 'running' && node.status === 'idle') {
      end(node.id, 'cancelled');
    }
  }

  /** Why the job can't start yet; nothing when it can. */
  function findObstacle({ runId }: QueueJob, node: WorkflowNode) {
    const missing = node.parentIds.flatMap((id) => {
      const parent = index.get(id);
      if (!parent || !canGenerateNode(parent)) return [];
      const own = attempts.get(id) ?? [];
      const planned = own.findIndex((job) => job.runId === runId);
      const isDone = planned < 0 || own.slice(planned).some(({ status }) => status === 'done');
      if (isDone && isInputReady(parent, node, index)) return [];
      return [`${id} is ${own[planned]?.status ?? parent.status}`];
    });
    if (missing.length > 0) return `parent ${missing.join(', ')}`;
    const kind = kindOf(node);
    return running[kind] >= LIMITS[kind] ? `${LIMITS[kind]} ${kind} jobs are running` : undefined;
  }

  function dispatch(job: QueueJob) {
    const node = index.get(job.nodeId);
    if (!node || job.status !== 'queued' || job.held) return;
    if (isPromptBeingImproved(node.id)) {
      if (!job.awaitingPromptImprovement) change(job, { awaitingPromptImprovement: true });
      waiting.set(node.id, 'prompt improvement is still running');
      return;
    }
    const renewed = job.awaitingPromptImprovement && {
      ...readInputs(node),
      awaitingPromptImprovement: undefined,
    };
    if (!renewed && job.inputSignature !== signInputs(node)) {
      end(node.id, 'failed', OUTDATED);
      return;
    }
    const obstacle = findObstacle(job, node);
    if (obstacle) {
      waiting.set(node.id, obstacle);
      if (renewed) change(job, renewed);
      return;
    }
    change(job, { ...renewed, status: 'running' });
    // What it says otherwise is about an earlier run.
    if (!isNodeAtWork(node)) patches.set(node.id, { status: 'queued' });
    running[kindOf(node)] += 1;
  }

  /** Each job as it is by then: the one before it may have ended it. */
  const forEachLive = (handle: (job: QueueJob) => void) => {
    for (const { jobId } of [...jobs.values()]) {
      const job = jobs.get(jobId);
      if (job && isLive(job)) handle(job);
    }
  };

  let runs = before.runs;
  switch (event.kind) {
    case 'add':
      if (event.jobs.length > 0) runs = [...runs, event.run];
      for (const job of event.jobs) {
        jobs.set(job.jobId, job);
        patches.set(job.nodeId, { status: 'queued', errorMessage: undefined });
      }
      for (const jobId of event.releasedJobIds) {
        const job = jobs.get(jobId);
        const node = index.get(job?.nodeId ?? '');
        // Whoever starts a node means it as it is by then.
        if (node && job?.status === 'queued') change(job, { held: false, ...readInputs(node) });
      }
      break;
    case 'fail': {
      const job = jobs.get(event.jobId);
      if (job && isLive(job)) end(job.nodeId, 'failed', event.message);
      break;
    }
    case 'cancel':
      for (const jobId of event.jobIds) {
        const job = jobs.get(jobId);
        if (job && isLive(job)) end(job.nodeId, 'cancelled');
        else if (job?.status === 'blocked') change(job, { status: 'cancelled' });
      }
      break;
    case 'look':
      break;
  }
  forEachLive(observe);
  for (const job of [...jobs.values()]) if (!index.has(job.nodeId)) jobs.delete(job.jobId);
  const attempts = Map.groupBy(jobs.values(), ({ nodeId }) => nodeId);
  const running = { image: 0, video: 0 };
  for (const { status, nodeId } of jobs.values()) {
    if (status === 'running') running[kindOf(index.get(nodeId)!)] += 1;
  }
  // Nodes that were just added are not known as queued yet, nor what they hand on.
  if (event.kind !== 'add') forEachLive(dispatch);

  const after = forgetOldest([...jobs.values()]);
  const isSame =
    after.length === before.jobs.length && after.every((job, at) => job === before.jobs[at]);
  const state = isSame ? before : { ...before, jobs: after, runs: followJobs(runs, after, now) };
  return { state, patches, waiting };
}

const readInputs = (node: WorkflowNode) => ({
  inputSignature: signInputs(node),
  expectedGenerationCount: countGenerations(node),
});

const kindOf = (node: WorkflowNode) => (isVideoNode(node) ? 'video' : 'image');

/** The queued jobs that need the node's result, directly or through others. */
function findDependents(nodeId: string, jobs: readonly QueueJob[]) {
  const queued = jobs.filter(({ status }) => status === 'queued');
  const found = new Set([nodeId]);
  // A Set also visits what is added during the loop, so this follows every chain once.
  for (const id of found) {
    for (const job of queued) if (job.dependencies.includes(id)) found.add(job.nodeId);
  }
  return queued.filter((job) => job.nodeId !== nodeId && found.has(job.nodeId));
}

function followJobs(runs: readonly QueueRun[], jobs: readonly QueueJob[], now: string) {
  const byRun = Map.groupBy(jobs, ({ runId }) => runId);
  return runs.flatMap((run) => {
    const own = byRun.get(run.runId);
    if (!own) return [];
    const status = getRunStatus(own);
    return status === run.status ? run : { ...run, status, updatedAt: now };
  });
}

/** Runs that are under way keep all their jobs: later ones look at what became of the earlier. */
function forgetOldest(jobs: readonly QueueJob[]) {
  const liveRuns = new Set(jobs.filter(isLive).map(({ runId }) => runId));
  const finished = jobs.filter(({ runId }) => !liveRuns.has(runId));
  const forgotten = new Set(finished.slice(0, Math.max(0, finished.length - MAX_FINISHED_JOBS)));
  return forgotten.size > 0 ? jobs.filter((job) => !forgotten.has(job)) : jobs;
}
