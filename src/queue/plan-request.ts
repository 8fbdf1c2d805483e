/*
 * Works out what a request to generate nodes would change in the queue, without changing the queue
 * itself. A request is first matched by run id against existing jobs, then its targets are
 * planned, and the plan is merged with the jobs that are still live. Each planned node ends up as
 * a new job, as a held job to release, or as skipped. A refusal has no addition, and neither has
 * the answer to a repeated request.
 */
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../document/node-index.ts';
import {
  type FailurePolicy,
  isLive,
  type QueueJob,
  type QueueOrigin,
  type QueueRun,
  type QueueState,
} from './queue-job.ts';

import { buildQueuePlan, type QueuePlan } from './queue-plan.ts';

export interface QueueRequest {
  targetNodeId?: string;
  targetNodeIds?: readonly string[];
  mode?: 'auto' | 'targets_only' | 'dependency_graph' | 'force_all';
  forceNodeIds?: readonly string[];
  /** Imported nodes to generate anyway. Others keep their media. */
  remakeNodeIds?: readonly string[];
  origin?: QueueOrigin;
  failurePolicy?: FailurePolicy;
  /** When false, the jobs are held until a later request starts the same nodes. */
  autoStart?: boolean;
  /** A unique id of the request, so that a repeated request starts nothing twice. */
  runId?: string;
}

interface QueueAnswer {
  ok: boolean;
  enqueuedNodeIds: readonly string[];
  skippedNodeIds: readonly string[];
  runId?: string;
  error?: string;
}

/** The new jobs of an accepted request, and the held jobs that it starts. */
export interface QueueAddition {
  run: QueueRun;
  jobs: readonly QueueJob[];
  releasedJobIds: readonly string[];
}

const refuse = (error: string, skippedNodeIds: readonly string[] = []) => ({
  answer: { ok: false, enqueuedNodeIds: [], skippedNodeIds, error } as QueueAnswer,
  addition: undefined,
});

/** Accepts or refuses a request, and returns what it would change in the queue. */
export function planRequest(
  queue: QueueState,
  nodes: readonly WorkflowNode[],
  request: QueueRequest,
): { answer: QueueAnswer; addition: QueueAddition | undefined } {
  const { mode = 'auto', autoStart = true, runId, ...wishes } = request;
  // Without a run id nothing matches. Finished jobs match too, so repeating a request after its
  // jobs have ended starts nothing. Checking releasedBy covers requests that only released held
  // jobs, which keep the run id they were planned with.
  const asked = queue.jobs.filter((job) => runId && [job.runId, job.releasedBy].includes(runId));
  if (asked[0]) {
    const enqueuedNodeIds = asked.map(({ nodeId }) => nodeId);
    const answer = { ok: true, enqueuedNodeIds, skippedNodeIds: [], runId: asked[0].runId };
    return { answer, addition: undefined };
  }
  // The Set drops repeated ids, and the filter drops missing and empty ones. Forced ids count only
  // in the force_all mode.
  const targets = new Set(
    [
      request.targetNodeId,
      ...(request.targetNodeIds ?? []),
      ...(mode === 'force_all' ? (request.forceNodeIds ?? []) : []),
    ].filter((id): id is string => Boolean(id)),
  );
  if (targets.size === 0) return refuse('No queue target was provided');

  let plan: QueuePlan;
  try {
    // Throws when the nodes form a circle, which becomes a refusal below. Every mode but
    // dependency_graph plans just the targets.
    plan = buildQueuePlan(nodes, [...targets], {
      mode: mode === 'dependency_graph' ? mode : 'targets_only',
      origin: wishes.origin,
      failurePolicy: wishes.failurePolicy,
      remakeNodeIds: wishes.remakeNodeIds,
      runId,
    });
  } catch (error) {
    console.error('[Queue Debug] the queue could not be ordered:', error);
    return refuse('Queue ordering failed');
  }
  return mergePlan(queue, plan, indexNodes(nodes), autoStart);
}

function mergePlan(queue: QueueState, plan: QueuePlan, nodes: NodeIndex, autoStart: boolean) {
  const planned = plan.jobs.map(({ nodeId }) => nodeId);
  // Finished jobs are left out, so a node that has been generated before can be queued again.
  const live = new Map(queue.jobs.filter(isLive).map((job) => [job.nodeId, job]));
  const releasable = autoStart
    ? planned.flatMap((id) => live.get(id) ?? []).filter((job) => job.held)
    : [];
  // A node can be loading without a job, when it waits for a result from an earlier session.
  const fresh = planned.filter((id) => !live.has(id) && nodes.get(id)?.status !== 'loading');
  // The answer can name only one run, so a request that spans two held runs, or held and new
  // nodes, is refused as a whole before anything changes.
  const releasableRuns = new Set(releasable.map(({ runId }) => runId));
  if (releasableRuns.size > 1 || (releasable.length > 0 && fresh.length > 0)) {
    return refuse(
      'Queue each existing held run separately, then queue new nodes. This request mixes queue runs; no nodes were queued or released.',
      planned,
    );
  }
  const enqueued = new Set([...fresh, ...releasable.map(({ nodeId }) => nodeId)]);
  // Only planned nodes can be listed here. A target that the plan itself dropped, such as an
  // unknown id, is not reported as skipped.
  const skipped = planned.filter((id) => !enqueued.has(id));
  if (enqueued.size === 0) {
    return refuse(
      planned.length === 0
        ? 'No eligible nodes to queue'
        : 'All requested nodes are already queued or generating',
      skipped,
    );
  }

  // The -1 makes an empty queue start at 0. If the highest order is 4, the new jobs start at 5.
  const firstOrder = Math.max(-1, ...queue.jobs.map(({ order }) => order)) + 1;
  const isFresh = new Set(fresh);
  const jobOf = new Map(plan.jobs.map((job) => [job.nodeId, job]));
  // Numbers the jobs level by level, replacing the order from the plan, so inputs come before what
  // needs them. With levels [b], [c] and a first order of 5, b gets 5 and c gets 6.
  const jobs = plan.parallelGroups
    .flat()
    .filter((id) => isFresh.has(id))
    .map((id, index) => ({ ...jobOf.get(id)!, held: !autoStart, order: firstOrder + index }));
  return {
    answer: {
      ok: true,
      enqueuedNodeIds: [...enqueued],
      skippedNodeIds: skipped,
      runId: releasable[0]?.runId ?? plan.run.runId,
    } as QueueAnswer,
    addition: { run: plan.run, jobs, releasedJobIds: releasable.map(({ jobId }) => jobId) },
  };
}
