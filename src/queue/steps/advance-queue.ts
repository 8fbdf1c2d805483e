import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { findNodeOrStack } from '../../document/stacks/combined-nodes.ts';
import { getRunStatus, type QueueJob, type QueueRun, type QueueState } from '../queue-job.ts';
import { addJobs, releaseJobs, showAsQueued } from './add-jobs.ts';
import { cancelJobs, cancelPart } from './cancel-jobs.ts';
import { dispatchJobs, type OrderSources } from './dispatch-jobs.ts';
import { failJob } from './fail-jobs.ts';
import { forgetOldest } from './forget-jobs.ts';
import { markRead, noteLateResult, noteSent } from './note-news.ts';
import { noteLastFrames, observeJob } from './observe-job.ts';
import type { QueueChange, QueueView } from './queue-change.ts';
import type { QueueEvent } from './queue-event.ts';
import { returnJobs } from './return-jobs.ts';
import { beginStep } from './step.ts';

export interface Surroundings extends OrderSources {
  nodes: readonly WorkflowNode[];
  now: string;
}

export interface QueueStep {
  state: QueueState;
  /** The changes to nodes of the canvas, by node id. */
  patches: ReadonlyMap<string, NodePatch>;
  /** The reasons why queued jobs wait, by node id. */
  waiting: ReadonlyMap<string, string>;
}

/** Calculates the next state of the queue after an event: which jobs have ended, and which start. */
export function advanceQueue(
  before: QueueState,
  event: QueueEvent,
  { nodes, now, ...surroundings }: Surroundings,
): QueueStep {
  const { jobs, runs } = addEventJobs(before, event);
  const step = beginStep(jobs, indexNodes(nodes), now);
  step.apply(findChanges(event, step.queue));
  for (const job of step.liveJobs()) step.apply(observeJob(job, step.queue));
  step.apply(noteLastFrames(step.queue));
  step.keepOnly(({ nodeId }) => findNodeOrStack(nodeId, nodes) !== undefined);
  // Nodes that this event adds don't have the status "queued" yet, so other jobs can't see them as
  // awaited.
  if (event.kind !== 'add') dispatchJobs(step, surroundings);

  // Forgetting old jobs first saves work: when a thousand jobs end at once, few of them are kept.
  const after = forgetOldest([...step.queue.jobs.values()]).map(step.describeEnding);
  const isSame =
    after.length === before.jobs.length && after.every((job, at) => job === before.jobs[at]);
  return {
    state: isSame ? before : { ...before, jobs: after, runs: updateRuns(runs, after, now) },
    patches: step.patches,
    waiting: step.waiting,
  };
}

/** Adds the jobs of the event to the queue, if it has any. */
function addEventJobs(queue: QueueState, event: QueueEvent) {
  if (event.kind === 'add') return addJobs(queue, event);
  return event.kind === 'return' ? returnJobs(queue, event.jobs) : queue;
}

function findChanges(event: QueueEvent, queue: QueueView): QueueChange[] {
  switch (event.kind) {
    case 'add':
      return [...showAsQueued(event), ...releaseJobs(event, queue)];
    case 'fail':
      return failJob(event.jobId, event.message, queue);
    case 'cancel':
      return cancelJobs(event.jobIds, queue);
    case 'cancel-part':
      return cancelPart(event.jobId, queue);
    case 'late':
      return noteLateResult(event.jobId, queue);
    case 'sent':
      return noteSent(event.jobId, queue);
    case 'read':
      return markRead(queue);
    case 'return':
    case 'refresh':
      return [];
  }
}

function updateRuns(runs: readonly QueueRun[], jobs: readonly QueueJob[], now: string) {
  const byRun = Map.groupBy(jobs, ({ runId }) => runId);
  return runs.flatMap((run) => {
    const own = byRun.get(run.runId);
    if (!own) return [];
    const status = getRunStatus(own);
    return status === run.status ? run : { ...run, status, updatedAt: now };
  });
}
