import type { NodePatch, WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../../document/node-index.ts';
import { findNodeOrStack } from '../../document/stacks/combined-nodes.ts';
import { getRunStatus, type QueueJob, type QueueRun, type QueueState } from '../queue-job.ts';
import { addJobs, releaseJobs, showAsQueued } from './add-jobs.ts';
import { cancelJobs, cancelPart } from './cancel-jobs.ts';
import { dispatchJobs } from './dispatch-jobs.ts';
import { failJob } from './fail-jobs.ts';
import { forgetOldest } from './forget-jobs.ts';
import { markRead, noteLateResult, noteSent } from './note-news.ts';
import { noteLastFrames, observeJob } from './observe-job.ts';
import type { QueueChange, QueueView } from './queue-change.ts';
import type { QueueEvent } from './queue-event.ts';
import { returnJobs } from './return-jobs.ts';
import { beginStep } from './step.ts';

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

/** The whole runtime of the queue: what became of its jobs, and which of them start now. */
export function advanceQueue(
  before: QueueState,
  event: QueueEvent,
  { nodes, now, isPromptBeingImproved }: Surroundings,
): QueueStep {
  const { jobs, runs } = takeIn(before, event);
  const step = beginStep(jobs, indexNodes(nodes), now);
  step.apply(findChanges(event, step.queue));
  for (const job of step.liveJobs()) step.apply(observeJob(job, step.queue));
  step.apply(noteLastFrames(step.queue));
  step.keepOnly(({ nodeId }) => findNodeOrStack(nodeId, nodes) !== undefined);
  // Nodes that were just added are not known as queued yet, nor what they hand on.
  if (event.kind !== 'add') dispatchJobs(step, isPromptBeingImproved);

  // Only jobs that the queue remembers are described: of a thousand that end at once, few.
  const after = forgetOldest([...step.queue.jobs.values()]).map(step.describeEnding);
  const isSame =
    after.length === before.jobs.length && after.every((job, at) => job === before.jobs[at]);
  return {
    state: isSame ? before : { ...before, jobs: after, runs: followJobs(runs, after, now) },
    patches: step.patches,
    waiting: step.waiting,
  };
}

/** The queue with the jobs that the event brings. */
function takeIn(queue: QueueState, event: QueueEvent) {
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
    case 'look':
      return [];
  }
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
