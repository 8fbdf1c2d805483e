/*
 * Writes to the queue ledger from two sides: receipts for nodes that were queued for the
 * assistant, and snapshots of the window's queue. Both build a new ledger with an added event and
 * return it with the phase, reason and details of the change. They differ in who wins: a receipt
 * yields to what is known about a job, while a snapshot replaces it. Where a run has jobs, its
 * status is derived from them.
 */
import { randomUUID } from 'node:crypto';
import { getRunStatus, isFinishedJobStatus } from '../../../shared/agent/queue-ledger.ts';
import {
  type Fields,
  fieldsOf,
  filledTextOf,
  listOf,
  textOf,
  withoutUndefined,
} from '../../../shared/fields.ts';
import { textsOf } from './workflow-agent-state-form.ts';
import type {
  LedgerChange,
  LedgerJob,
  LedgerRun,
  QueueLedger,
} from './workflow-agent-state-types.ts';

/** The result of queueing nodes for the assistant. */
export interface QueueReceipt {
  runId?: string;
  queuedNodeIds?: readonly string[];
  skippedNodeIds?: readonly string[];
  origin?: string;
  sourceRunId?: string;
  sourceToolCallId?: string;
}

const nowIso = () => new Date().toISOString();

/** Adds queued nodes to the ledger. Jobs that the window has already reported keep their state. */
export function addQueueReceipt(ledger: QueueLedger, receipt: QueueReceipt): LedgerChange {
  const now = nowIso();
  const { origin = 'agent', sourceRunId, sourceToolCallId } = receipt;
  // A receipt without a run id gets a new one each time, so recording it twice adds two runs.
  const runId = receipt.runId || `queue-${randomUUID()}`;
  const queuedNodeIds = textsOf(receipt.queuedNodeIds);
  const skippedNodeIds = textsOf(receipt.skippedNodeIds);
  const source = withoutUndefined({ sourceRunId, sourceToolCallId });
  const jobs = queuedNodeIds.map((nodeId): LedgerJob => {
    // Looked up by run and node, because the known entry may have a different job id than the one
    // planned below.
    const known = ledger.jobs.find((job) => job.runId === runId && job.nodeId === nodeId);
    const planned = {
      jobId: `${runId}:${nodeId}`,
      runId,
      nodeId,
      status: 'queued',
      createdAt: now,
    };
    // The order matters: known values win over the plan, so a job that already runs isn't set back
    // to "queued" and keeps its id and creation time. Only the source and the update time are
    // replaced.
    return { ...planned, ...known, ...source, updatedAt: now };
  });
  const run: LedgerRun = {
    runId,
    origin,
    status: jobs.length ? getRunStatus(jobs) : 'queued',
    nodeIds: queuedNodeIds,
    skippedNodeIds,
    ...source,
    createdAt: now,
    updatedAt: now,
  };
  const details = { runId, queuedNodeIds, skippedNodeIds };
  // The receipt decides which jobs the run has. Entries of the same run for nodes that it doesn't
  // list as queued are dropped; other runs are untouched.
  return {
    queueLedger: {
      ...ledger,
      runs: [...ledger.runs.filter((other) => other.runId !== runId), run],
      jobs: [...ledger.jobs.filter((other) => other.runId !== runId), ...jobs],
      events: [...ledger.events, { type: 'queue_recorded', ...details, ...source, createdAt: now }],
    },
    phase: 'queue_recorded',
    reason: 'recorded durable queue ledger entry',
    details,
  };
}

/** Updates the ledger with the state of the window's queue. Undefined when that is empty. */
export function addQueueSnapshot(ledger: QueueLedger, given: unknown): LedgerChange | undefined {
  const now = nowIso();
  const snapshot = fieldsOf(given);
  const stored = new Map(ledger.jobs.map((job) => [job.jobId, job]));
  const runs = listOf(snapshot.runs)
    .map(fieldsOf)
    .filter(({ runId }) => textOf(runId));
  // The snapshot is unchecked input. A job without all three ids couldn't be matched to a run or a
  // node, so it is ignored.
  const jobs = listOf(snapshot.jobs)
    .map(fieldsOf)
    .filter((job) => [job.jobId, job.runId, job.nodeId].every(textOf))
    .map((job) => readSnapshotJob(job, stored.get(String(job.jobId)), now));
  if (!runs.length && !jobs.length) return undefined;
  // Replaces known jobs in their old place and puts new ones at the end. Jobs that the snapshot
  // doesn't mention stay.
  for (const job of jobs) stored.set(job.jobId, job);
  const allJobs = [...stored.values()];

  const isRecovery = snapshot.source === 'client_queue_recovery';
  const phase =
    textOf(snapshot.phase) || (isRecovery ? 'queue_recovered' : 'queue_snapshot_recorded');
  const source = textOf(snapshot.source) || 'client_queue_runtime';
  // Includes the runs of reported jobs, so a stored run is also updated when the snapshot lists
  // only its jobs.
  const runIds = textsOf([...runs, ...jobs].map(({ runId }) => runId));
  const jobIds = jobs.map(({ jobId }) => jobId);
  const jobCount = jobs.length;
  return {
    queueLedger: {
      ...ledger,
      runs: mergeRuns(ledger.runs, runs, { runIds, allJobs, now }),
      jobs: allJobs,
      events: [...ledger.events, { type: phase, source, runIds, jobIds, jobCount, createdAt: now }],
    },
    phase,
    reason: 'recorded durable queue snapshot',
    details: { source, runIds, jobCount },
  };
}

/** Combines stored and reported runs. The status of a run is worked out from its jobs. */
function mergeRuns(
  stored: readonly LedgerRun[],
  given: readonly Fields[],
  { runIds, allJobs, now }: { runIds: string[]; allJobs: LedgerJob[]; now: string },
) {
  // Works in two passes: the first takes over the reported runs, the second corrects them by their
  // jobs. The second must come last, because a reported status may disagree with the jobs.
  const runs = new Map(stored.map((run) => [run.runId, run]));
  for (const run of given) {
    const runId = String(run.runId);
    runs.set(runId, {
      ...runs.get(runId),
      runId,
      origin: textOf(run.origin) || 'client',
      status: textOf(run.status) || 'queued',
      nodeIds: textsOf(run.nodeIds),
      createdAt: textOf(run.createdAt) || now,
      updatedAt: textOf(run.updatedAt) || now,
    });
  }
  for (const runId of runIds) {
    const run = runs.get(runId);
    const own = allJobs.filter((job) => job.runId === runId);
    // Jobs alone don't create a run, and a run without jobs keeps its reported status.
    if (!run || !own.length) continue;
    const nodeIds = textsOf([...run.nodeIds, ...own.map(({ nodeId }) => nodeId)]);
    runs.set(runId, { ...run, status: getRunStatus(own), nodeIds, updatedAt: now });
  }
  return [...runs.values()];
}

/** A job as the window reports it. Missing fields clear the stored ones. */
function readSnapshotJob(job: Fields, stored: LedgerJob | undefined, now: string): LedgerJob {
  // The status is stored twice below. A later generation report overwrites "status" but leaves
  // "queueRuntimeStatus", so it stays visible that the window has cancelled or blocked the job.
  const status = textOf(job.status) || 'queued';
  const { expectedGenerationCount: count, inputSignature, order } = job;
  // Starts from the stored entry to keep what only generations report, such as the provider's
  // state. An expected count other than 1, 2 or 4 becomes undefined, so 3 is dropped. A finished
  // job without a completion time keeps the stored one or gets the current time; an unfinished one
  // loses it unless the window sends one.
  return {
    ...stored,
    jobId: String(job.jobId),
    runId: String(job.runId),
    nodeId: String(job.nodeId),
    status,
    queueRuntimeStatus: status,
    jobType: textOf(job.jobType) || textOf(job.type) || 'generation',
    expectedGenerationCount: [1, 2, 4].includes(count as number) ? (count as number) : undefined,
    dependencies: textsOf(job.dependencies),
    failurePolicy: textOf(job.failurePolicy) || 'halt_dependents',
    held: job.held === true,
    inputSignature: typeof inputSignature === 'string' ? inputSignature : undefined,
    order: Number.isFinite(order) ? order : undefined,
    resultUrls: textsOf(job.resultUrls),
    errorMessage: filledTextOf(job.errorMessage),
    sourceRunId: filledTextOf(job.sourceRunId),
    sourceToolCallId: filledTextOf(job.sourceToolCallId),
    createdAt: textOf(job.createdAt) || stored?.createdAt || now,
    updatedAt: textOf(job.updatedAt) || now,
    completedAt:
      filledTextOf(job.completedAt) ??
      (isFinishedJobStatus(status) ? (stored?.completedAt ?? now) : undefined),
  };
}
