import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import { explainFailure } from '../../generation/node-failure.ts';
import { describeFailedInput, RETRY_MAKES_INPUT } from '../failed-inputs.ts';
import { isLive, type QueueJob } from '../queue-job.ts';
import { quoteTitle } from '../queue-waits.ts';
import { findDependents } from './find-dependents.ts';
import { changeNode, type QueueChange, type QueueView } from './queue-change.ts';

const BLOCKED = 'Blocked: an upstream node in this queue run failed.';

/** The error for the card. It has no message when the runner has already written one. */
interface Failure {
  message?: string;
  action?: string;
}

/**
 * Fails the unfinished jobs of a node, and blocks the jobs of the same run that wait for its
 * result. Jobs of other runs notice the failure when they check their inputs.
 */
export function failJobsOf(
  nodeId: string,
  { message, action }: Failure,
  queue: QueueView,
): QueueChange[] {
  const all = [...queue.jobs.values()];
  const own = all.filter((job) => job.nodeId === nodeId && isLive(job));
  const runIds = new Set(own.map(({ runId }) => runId));
  const node = queue.nodes.get(nodeId);
  const reason = message ?? node?.errorMessage;
  return [
    ...own.map(({ jobId }) => endJob(jobId, 'failed', reason)),
    ...showFailure(nodeId, { message, action }, queue),
    ...findDependents(new Set([nodeId]), all)
      .filter(({ runId }) => runIds.has(runId))
      .flatMap((job) => [
        endJob(job.jobId, 'blocked', node ? describeFailedInput(node) : BLOCKED),
        ...showFailure(
          job.nodeId,
          { message: BLOCKED, action: node && `${quoteTitle(node)} failed. ${RETRY_MAKES_INPUT}` },
          queue,
        ),
      ]),
  ];
}

export function failJob(jobId: string, message: string, queue: QueueView): QueueChange[] {
  const job = queue.jobs.get(jobId);
  return job && isLive(job) ? failJobsOf(job.nodeId, { message }, queue) : [];
}

const endJob = (
  jobId: string,
  status: QueueJob['status'],
  reason: string | undefined,
): QueueChange => ({ kind: 'end', jobId, patch: { status }, reason });

/**
 * Shows the error on a node that is queued or loading. Nodes with another status already show
 * theirs.
 */
function showFailure(nodeId: string, { message, action }: Failure, { nodes, now }: QueueView) {
  const node = nodes.get(nodeId);
  if (!message || !node || !isNodeAtWork(node)) return [];
  return [changeNode(nodeId, explainFailure(message, { action, failedAt: now }))];
}
