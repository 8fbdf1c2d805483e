import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes } from '../document/node-index.ts';
import { findNodeOrStack } from '../document/stacks/combined-nodes.ts';
import { explainFailure } from '../generation/node-failure.ts';
import { settle } from './node-readiness.ts';
import {
  getRunStatus,
  isLive,
  type QueueJob,
  type QueueJobStatus,
  type QueueRun,
  type QueueState,
} from './queue-job.ts';
import { countGenerations, type QueueAddition, signInputs } from './queue-plan.ts';
import {
  findMissingInputs,
  isLost,
  kindOf,
  LIMITS,
  type MissingInput,
  nameOf,
} from './queue-waits.ts';
import { addOutcome, describeRun, hasNewFrame } from './run-record.ts';

/** With its run, which the queue may have forgotten. */
export interface RemovedJob {
  job: QueueJob;
  run: QueueRun;
}

export type QueueEvent =
  | ({ kind: 'add' } & QueueAddition)
  /** Something around the queue has changed: nodes, or a prompt that was being improved. */
  | { kind: 'look' }
  /** Nodes were deleted, and are there again. */
  | { kind: 'return'; jobs: readonly RemovedJob[] }
  | { kind: 'fail'; jobId: string; message: string }
  | { kind: 'cancel'; jobIds: readonly string[] }
  /** One of several pictures that are made at once is no longer waited for. */
  | { kind: 'cancel-part'; jobId: string }
  /** What was given up has brought something after all. */
  | { kind: 'late'; jobId: string }
  /** The person has seen how the jobs ended that are over. */
  | { kind: 'read' };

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

const MAX_FINISHED_JOBS = 100;

const BLOCKED = 'Blocked: an upstream node in this queue run failed.';
const RETRY = 'Try again makes that one first.';

/** Whether the card says that another try also makes what the node lacks. */
export const promisesInputs = ({ generationErrorDetails }: WorkflowNode) =>
  String(generationErrorDetails?.action).endsWith(RETRY);

const lacks = (input: WorkflowNode) => `This needs ${nameOf(input)}, which failed.`;

const OUTDATED =
  'Queue input changed after this job was planned. Queue it again to use the latest inputs.';

/** An earlier failure is over once the node is asked for again. */
const WAITING: NodePatch = {
  status: 'queued',
  errorMessage: undefined,
  generationErrorDetails: undefined,
};

/** The whole runtime of the queue: what became of its jobs, and which of them start now. */
export function advanceQueue(
  before: QueueState,
  event: QueueEvent,
  { nodes, now, isPromptBeingImproved }: Surroundings,
): QueueStep {
  const index = indexNodes(nodes);
  const known = event.kind === 'return' ? putBack(before.jobs, event.jobs) : before.jobs;
  const jobs = new Map(known.map((job) => [job.jobId, job]));
  const patches = new Map<string, NodePatch>();
  const waiting = new Map<string, string>();

  const change = (job: QueueJob, patch: Partial<QueueJob>) =>
    jobs.set(job.jobId, {
      ...job,
      ...patch,
      ...(patch.status && patch.status !== job.status && { updatedAt: now }),
    });

  const recordOf = ({ record, nodeId }: QueueJob) => {
    const node = index.get(nodeId);
    return record ?? (node && describeRun(node, index));
  };

  /** Why jobs have ended, by their ids: only those that the queue remembers are described. */
  const endings = new Map<string, string | undefined>();

  const end = (job: QueueJob, status: QueueJobStatus, reason?: string) => {
    change(job, { status });
    endings.set(job.jobId, reason);
  };

  const describeEnding = (job: QueueJob): QueueJob => {
    const record = endings.has(job.jobId) && recordOf(job);
    return record ? { ...job, record: { ...record, reason: endings.get(job.jobId) } } : job;
  };

  /**
   * Ends the live jobs of a node, and with them those of the same request that wait for its result.
   * Those of other requests find out when they look for it.
   */
  function fail(nodeId: string, message?: string, action?: string) {
    const all = [...jobs.values()];
    const ended = all.filter((job) => job.nodeId === nodeId && isLive(job));
    const failed = index.get(nodeId);
    for (const job of ended) end(job, 'failed', message ?? failed?.errorMessage);
    blame(nodeId, message, action);
    const runIds = new Set(ended.map(({ runId }) => runId));
    for (const job of findDependents(new Set([nodeId]), all)) {
      if (!runIds.has(job.runId)) continue;
      end(job, 'blocked', failed ? lacks(failed) : BLOCKED);
      blame(job.nodeId, BLOCKED, failed && `${nameOf(failed)} failed. ${RETRY}`);
    }
  }

  /** What was queued had no run that could tell how it ended. */
  function blame(nodeId: string, message?: string, action?: string) {
    const node = index.get(nodeId);
    if (!message || !node || !isNodeAtWork(node)) return;
    patches.set(nodeId, explainFailure(message, { action, failedAt: now }));
  }

  function cancel(nodeIds: ReadonlySet<string>) {
    const all = [...jobs.values()];
    const ended = all.filter((job) => nodeIds.has(job.nodeId) && isLive(job));
    for (const job of [...ended, ...findDependents(nodeIds, all)]) {
      const node = index.get(job.nodeId);
      end(isOrdered(node) ? { ...job, mayStillCome: true } : job, 'cancelled');
      // What is being made is taken back by whoever makes it.
      if (node?.status === 'queued') patches.set(node.id, settle(node));
    }
  }

  function observe(job: QueueJob) {
    const node = index.get(job.nodeId);
    if (!node || (job.status === 'running' && node.status === 'error')) {
      fail(job.nodeId);
    } else if (job.status === 'running' && node.status === 'success') {
      const record = recordOf(job)!;
      change(job, { status: 'done', record: addOutcome(record, node) });
    } else if (job.status === 'running' && node.status === 'loading' && !job.record) {
      change(job, { record: describeRun(node, index) });
    } else if (job.status === 'running' && node.status === 'idle') {
      cancel(new Set([node.id]));
    }
  }

  /** A job that waits for what is being made, whoever asked for that, needs its new result. */
  function dependOn(job: QueueJob, missing: readonly MissingInput[]) {
    const awaited = missing.map(({ parent }) => parent).filter(isNodeAtWork);
    if (awaited.length === 0) return job;
    const dependencies = new Set([...job.dependencies, ...awaited.map(({ id }) => id)]);
    if (dependencies.size === job.dependencies.length) return job;
    change(job, { dependencies: [...dependencies] });
    return jobs.get(job.jobId)!;
  }

  function dispatch(queued: QueueJob) {
    const node = index.get(queued.nodeId);
    if (!node || queued.status !== 'queued' || queued.held) return;
    const missing = findMissingInputs(queued, node, index, attempts);
    const job = dependOn(queued, missing);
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
      fail(node.id, OUTDATED);
      return;
    }
    const lost = job.failurePolicy === 'halt_dependents' && missing.find(isLost);
    if (lost) {
      fail(node.id, lacks(lost.parent), RETRY);
      return;
    }
    const kind = kindOf(node);
    const isFull = running[kind] >= LIMITS[kind];
    if (missing.length > 0 || isFull) {
      const parents = missing.map(({ parent }) => `${parent.id} is ${parent.status}`);
      const reason = parents.join(', ') || `${LIMITS[kind]} ${kind} jobs are running`;
      waiting.set(node.id, reason);
      if (renewed) change(job, renewed);
      return;
    }
    change(job, { ...renewed, status: 'running' });
    // What it says otherwise is about an earlier run.
    if (!isNodeAtWork(node)) patches.set(node.id, { status: 'queued' });
    running[kind] += 1;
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
        patches.set(job.nodeId, WAITING);
      }
      for (const jobId of event.releasedJobIds) {
        const job = jobs.get(jobId);
        const node = index.get(job?.nodeId ?? '');
        // Whoever starts a node means it as it is by then.
        if (node && job?.status === 'queued') {
          change(job, { held: false, releasedBy: event.run.runId, ...readInputs(node) });
        }
      }
      break;
    case 'fail': {
      const job = jobs.get(event.jobId);
      if (job && isLive(job)) fail(job.nodeId, event.message);
      break;
    }
    case 'cancel': {
      const meant = event.jobIds.flatMap((jobId) => jobs.get(jobId) ?? []);
      cancel(new Set(meant.filter(isLive).map(({ nodeId }) => nodeId)));
      for (const job of meant) if (job.status === 'blocked') change(job, { status: 'cancelled' });
      break;
    }
    case 'cancel-part': {
      const job = jobs.get(event.jobId);
      if (job && isOrdered(index.get(job.nodeId))) change(job, { mayStillCome: true });
      break;
    }
    case 'late': {
      const job = jobs.get(event.jobId);
      if (job) change(job, { cameLate: true, isRead: false });
      break;
    }
    case 'return':
      runs = withRuns(runs, event.jobs);
      break;
    case 'read':
      for (const job of jobs.values()) {
        if (!isLive(job) && !job.isRead) change(job, { isRead: true });
      }
      break;
    case 'look':
      break;
  }
  forEachLive(observe);
  for (const job of jobs.values()) {
    const node = index.get(job.nodeId);
    if (node && job.record && hasNewFrame(job.record, node)) {
      change(job, { record: { ...job.record, lastFrame: node.lastFrame } });
    }
  }
  for (const { jobId, nodeId } of [...jobs.values()]) {
    if (!findNodeOrStack(nodeId, nodes)) jobs.delete(jobId);
  }
  const attempts = Map.groupBy(jobs.values(), ({ nodeId }) => nodeId);
  const running = { image: 0, video: 0 };
  for (const { status, nodeId } of jobs.values()) {
    if (status === 'running') running[kindOf(index.get(nodeId)!)] += 1;
  }
  // Nodes that were just added are not known as queued yet, nor what they hand on.
  if (event.kind !== 'add') forEachLive(dispatch);

  const after = forgetOldest([...jobs.values()]).map(describeEnding);
  const isSame =
    after.length === before.jobs.length && after.every((job, at) => job === before.jobs[at]);
  const state = isSame ? before : { ...before, jobs: after, runs: followJobs(runs, after, now) };
  return { state, patches, waiting };
}

/** Whether giving up may come too late. */
const isOrdered = (node: WorkflowNode | undefined) =>
  node?.status === 'loading' && !node.generationCancelable;

/** Each where it was: the queue goes on in its old order. */
const putBack = (jobs: readonly QueueJob[], removed: readonly RemovedJob[]) =>
  [...jobs, ...removed.map(({ job }) => job)].toSorted((a, b) => a.order - b.order);

function withRuns(runs: readonly QueueRun[], removed: readonly RemovedJob[]) {
  const known = new Map(runs.map((run) => [run.runId, run]));
  for (const { run } of removed) if (!known.has(run.runId)) known.set(run.runId, run);
  return [...known.values()];
}

const readInputs = (node: WorkflowNode) => ({
  inputSignature: signInputs(node),
  expectedGenerationCount: countGenerations(node),
});

/** The queued jobs that need a result of these nodes, directly or through others, and end with them. */
function findDependents(nodeIds: ReadonlySet<string>, jobs: readonly QueueJob[]) {
  const queued = jobs.filter(({ status }) => status === 'queued');
  const children = new Map<string, string[]>();
  for (const { nodeId, dependencies } of queued) {
    for (const id of dependencies) children.set(id, [...(children.get(id) ?? []), nodeId]);
  }
  const found = new Set(nodeIds);
  // A Set also visits what is added during the loop, so this follows every chain once.
  for (const id of found) for (const child of children.get(id) ?? []) found.add(child);
  return queued.filter(
    ({ nodeId, failurePolicy }) =>
      found.has(nodeId) && !nodeIds.has(nodeId) && failurePolicy === 'halt_dependents',
  );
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
