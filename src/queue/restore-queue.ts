import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes } from '../document/node-index.ts';
import { withoutVariations } from '../document/results/shown-picture.ts';
import { findNodeOrStack } from '../document/stacks/combined-nodes.ts';
import { settledAt } from '../generation/recovered-result.ts';
import { restingPatch } from './node-readiness.ts';
import {
  getRunStatus,
  isLive,
  type QueueJob,
  type QueueRun,
  type QueueState,
} from './queue-job.ts';
import { countGenerations, signInputs } from './queue-plan.ts';
import type { DurableQueueSnapshot } from './queue-snapshot.ts';
import { addOutcome } from './run-record.ts';

/**
 * Restores the queue of a project that has just been opened, and the "queued" status of its nodes,
 * which a saved project doesn't contain. A running job keeps its id, so that the backend returns
 * its result instead of starting a new generation.
 */
export function restoreQueue(
  snapshot: DurableQueueSnapshot | undefined,
  nodes: readonly WorkflowNode[],
  now: string,
): { state: QueueState; patches: ReadonlyMap<string, NodePatch> } {
  const index = indexNodes(nodes);
  const jobs = (snapshot?.queue ?? [])
    .filter(isStoredJob)
    .flatMap((job, position) => {
      const node = findNodeOrStack(job.nodeId, nodes);
      return node ? restoreJob(job, position, node, index.has.bind(index), now) : [];
    })
    .sort((a, b) => a.order - b.order);

  const stored = new Map((snapshot?.queueRuns ?? []).map((run) => [run?.runId, run]));
  const runs = [...Map.groupBy(jobs, ({ runId }) => runId)].map(([runId, own]): QueueRun => {
    const { origin, createdAt, updatedAt } = stored.get(runId) ?? {};
    return {
      runId,
      origin: origin === 'agent' ? 'agent' : 'user',
      createdAt: createdAt ?? now,
      updatedAt,
      status: getRunStatus(own),
    };
  });

  const patches = new Map<string, NodePatch>();
  // A queued node without a job would wait forever.
  for (const node of nodes) if (node.status === 'queued') patches.set(node.id, restingPatch(node));
  for (const { nodeId } of jobs.filter(isLive)) {
    const node = index.get(nodeId);
    // Saving has marked the variations as failed that were being generated.
    patches.set(nodeId, { ...(node && withoutVariations(node)), status: 'queued' });
  }
  return { state: { jobs, runs }, patches };
}

function restoreJob(
  job: QueueJob,
  position: number,
  node: WorkflowNode,
  exists: (id: string) => boolean,
  now: string,
): QueueJob {
  const isOlderSignature =
    job.expectedGenerationCount === undefined &&
    job.inputSignature === signInputs({ ...node, variationCount: undefined });
  const status = isLive(job) ? resume(job, node) : job.status;
  const hasEnded = status !== job.status;
  return {
    ...job,
    inputSignature: isOlderSignature ? signInputs(node) : job.inputSignature,
    status,
    record: hasEnded && job.record ? addOutcome(job.record, node) : job.record,
    expectedGenerationCount: [1, 2, 4].includes(job.expectedGenerationCount)
      ? job.expectedGenerationCount
      : countGenerations(node),
    held: job.held === true,
    order: Number.isFinite(job.order) ? job.order : position,
    dependencies: job.dependencies.filter(exists),
    updatedAt: hasEnded ? now : (job.updatedAt ?? now),
  };
}

/**
 * The status of an unfinished job. Another computer may have generated the node meanwhile, if both use the
 * same library. Only a result that is newer than the job counts for it.
 */
function resume({ status, updatedAt = '' }: QueueJob, node: WorkflowNode) {
  if (node.status === 'success' && settledAt(node) > (Date.parse(updatedAt) || 0)) return 'done';
  return status === 'running' && node.status === 'error' ? 'failed' : status;
}

const statuses = new Set<unknown>(['queued', 'running', 'done', 'failed', 'blocked', 'cancelled']);

function isStoredJob(job: QueueJob | null) {
  return (
    [job?.nodeId, job?.runId, job?.jobId, job?.inputSignature].every(
      (text) => typeof text === 'string',
    ) &&
    statuses.has(job?.status) &&
    ['generation', 'media_op'].includes(job?.jobType as string) &&
    ['halt_dependents', 'continue_independent'].includes(job?.failurePolicy as string) &&
    Array.isArray(job?.dependencies)
  );
}
