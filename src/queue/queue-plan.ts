import { getImageGenerationAttemptCount } from '../../shared/providers.ts';
import { canGenerateNode, canRunNode, type WorkflowNode } from '../../shared/workflow-node.ts';
import { trimKindOf } from '../document/inputs/trim-source.ts';
import { indexNodes, type NodeIndex } from '../document/node-index.ts';
import { hasOutput, passesInputOn } from './node-readiness.ts';
import {
  type FailurePolicy,
  isLive,
  type QueueJob,
  type QueueOrigin,
  type QueueRun,
  type QueueState,
} from './queue-job.ts';

export interface PlanOptions {
  /** With "dependency_graph" also what the targets need and do not have yet. */
  mode: 'targets_only' | 'dependency_graph';
  origin?: QueueOrigin;
  failurePolicy?: FailurePolicy;
  runId?: string;
  now?: string;
}

export interface QueuePlan {
  run: QueueRun;
  jobs: readonly QueueJob[];
  /** Node ids level by level: each level needs only those before it. */
  parallelGroups: readonly (readonly string[])[];
}

/** One run with a job for each node; throws when the nodes can't be put in an order. */
export function buildQueuePlan(
  nodes: readonly WorkflowNode[],
  targetNodeIds: readonly string[],
  { mode, origin = 'user', failurePolicy = 'halt_dependents', ...given }: PlanOptions,
): QueuePlan {
  const { runId = `queue-run-${crypto.randomUUID()}`, now = new Date().toISOString() } = given;
  const index = indexNodes(nodes);
  const planned =
    mode === 'dependency_graph'
      ? findUnfinished(targetNodeIds, index)
      : targetNodeIds.flatMap((id) => index.get(id) ?? []).filter(canRunNode);
  const plannedIds = new Set(planned.map(({ id }) => id));
  const jobs = planned.map(
    (node, order): QueueJob => ({
      jobId: `${runId}:${node.id}`,
      runId,
      nodeId: node.id,
      jobType: trimKindOf(node) ? 'media_op' : 'generation',
      expectedGenerationCount: countGenerations(node),
      dependencies: [...new Set(node.parentIds)].filter((id) => plannedIds.has(id)).sort(),
      status: 'queued',
      failurePolicy,
      inputSignature: signInputs(node),
      held: false,
      order,
      updatedAt: now,
    }),
  );
  return {
    run: { runId, origin, createdAt: now, status: 'queued' },
    jobs,
    parallelGroups: groupByLevel(jobs),
  };
}

export const countGenerations = (node: WorkflowNode) =>
  (node.type === 'Image'
    ? getImageGenerationAttemptCount(node.imageModel, node.variationCount)
    : 1) as 1 | 2 | 4;

const signatures = new WeakMap<WorkflowNode, string>();

/** Compared as texts: the fields and their order are part of what is stored with a queue. */
export function signInputs(node: WorkflowNode) {
  let signature = signatures.get(node);
  if (!signature) {
    signature = JSON.stringify({
      id: node.id,
      type: node.type,
      prompt: node.prompt,
      parentIds: node.parentIds,
      model: node.model,
      imageModel: node.imageModel,
      videoModel: node.videoModel,
      aspectRatio: node.aspectRatio,
      resolution: node.resolution,
      variationCount: node.variationCount,
      trimStart: node.trimStart,
      trimEnd: node.trimEnd,
      selectedVideoFrameTime: node.selectedVideoFrameTime,
      selectedVideoFrameSourceNodeId: node.selectedVideoFrameSourceNodeId,
    });
    signatures.set(node, signature);
  }
  return signature;
}

/** What a job remembers of its node, to tell whether that has changed since. */
export const readInputs = (node: WorkflowNode) => ({
  inputSignature: signInputs(node),
  expectedGenerationCount: countGenerations(node),
});

/** The targets and everything above them that has no output yet, parents before children. */
function findUnfinished(targetIds: readonly string[], index: NodeIndex) {
  const targets = new Set(targetIds);
  const finished = new Set<string>();
  const path = new Set<string>();
  const found: WorkflowNode[] = [];

  function visit(id: string) {
    if (finished.has(id)) return;
    if (path.has(id)) throw new Error(`Cycle detected in queue graph at ${id}`);
    const node = index.get(id);
    if (!node) return;
    path.add(id);
    node.parentIds.forEach(visit);
    path.delete(id);
    finished.add(id);
    const isNeeded = targets.has(id) || !(hasOutput(node) || passesInputOn(node, index));
    if (isNeeded && canGenerateNode(node)) found.push(node);
  }

  targetIds.forEach(visit);
  return found;
}

function groupByLevel(jobs: readonly QueueJob[]) {
  const placed = new Set<string>();
  const levels: string[][] = [];
  let left = jobs;
  while (left.length > 0) {
    const level = left
      .filter(({ dependencies }) => dependencies.every((id) => placed.has(id)))
      .map(({ nodeId }) => nodeId)
      .sort();
    if (level.length === 0) throw new Error('Queue graph has unresolved dependencies');
    for (const id of level) placed.add(id);
    levels.push(level);
    left = left.filter(({ nodeId }) => !placed.has(nodeId));
  }
  return levels;
}

export interface QueueRequest {
  targetNodeId?: string;
  targetNodeIds?: readonly string[];
  mode?: 'auto' | 'targets_only' | 'dependency_graph' | 'force_all';
  forceNodeIds?: readonly string[];
  origin?: QueueOrigin;
  failurePolicy?: FailurePolicy;
  /** Without it the jobs are held until a later request for the same nodes. */
  autoStart?: boolean;
  /** Tells the request from all others: one that comes again starts nothing anew. */
  runId?: string;
}

export interface QueueAnswer {
  ok: boolean;
  enqueuedNodeIds: readonly string[];
  skippedNodeIds: readonly string[];
  runId?: string;
  error?: string;
}

/** What a request adds to the queue and sets free in it; nothing when it is refused. */
export interface QueueAddition {
  run: QueueRun;
  jobs: readonly QueueJob[];
  releasedJobIds: readonly string[];
}

const refuse = (error: string, skippedNodeIds: readonly string[] = []) => ({
  answer: { ok: false, enqueuedNodeIds: [], skippedNodeIds, error } as QueueAnswer,
  addition: undefined,
});

/** Decides about a request without changing anything. */
export function planRequest(
  queue: QueueState,
  nodes: readonly WorkflowNode[],
  request: QueueRequest,
): { answer: QueueAnswer; addition: QueueAddition | undefined } {
  const { mode = 'auto', autoStart = true, origin, failurePolicy, runId } = request;
  const asked = queue.jobs.filter((job) => runId && [job.runId, job.releasedBy].includes(runId));
  if (asked[0]) {
    const enqueuedNodeIds = asked.map(({ nodeId }) => nodeId);
    const answer = { ok: true, enqueuedNodeIds, skippedNodeIds: [], runId: asked[0].runId };
    return { answer, addition: undefined };
  }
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
    plan = buildQueuePlan(nodes, [...targets], {
      mode: mode === 'dependency_graph' ? mode : 'targets_only',
      origin,
      failurePolicy,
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
  const live = new Map(queue.jobs.filter(isLive).map((job) => [job.nodeId, job]));
  const releasable = autoStart
    ? planned.flatMap((id) => live.get(id) ?? []).filter((job) => job.held)
    : [];
  // A node can be at work without a job, when its result from an earlier session is still awaited.
  const fresh = planned.filter((id) => !live.has(id) && nodes.get(id)?.status !== 'loading');
  const releasableRuns = new Set(releasable.map(({ runId }) => runId));
  if (releasableRuns.size > 1 || (releasable.length > 0 && fresh.length > 0)) {
    return refuse(
      'Queue each existing held run separately, then queue new nodes. This request mixes queue runs; no nodes were queued or released.',
      planned,
    );
  }
  const enqueued = new Set([...fresh, ...releasable.map(({ nodeId }) => nodeId)]);
  const skipped = planned.filter((id) => !enqueued.has(id));
  if (enqueued.size === 0) {
    return refuse(
      planned.length === 0
        ? 'No eligible nodes to queue'
        : 'All requested nodes are already queued or generating',
      skipped,
    );
  }

  const firstOrder = Math.max(-1, ...queue.jobs.map(({ order }) => order)) + 1;
  const isFresh = new Set(fresh);
  const jobOf = new Map(plan.jobs.map((job) => [job.nodeId, job]));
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
