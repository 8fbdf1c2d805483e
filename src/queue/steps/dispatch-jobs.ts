import { isNodeAtWork, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../../document/node-index.ts';
import { describeFailedInput, RETRY_MAKES_INPUT } from '../failed-inputs.ts';
import type { QueueJob } from '../queue-job.ts';
import { isOutdated, promptOf, readInputs } from '../queue-plan.ts';
import {
  findMissingInputs,
  hasFailedForGood,
  jobKindOf,
  MAX_RUNNING_JOBS,
  type MissingInput,
} from '../queue-waits.ts';
import { describeRun } from '../run-record.ts';
import { failJobsOf } from './fail-jobs.ts';
import { changeJob, changeNode, type QueueChange, type QueueView } from './queue-change.ts';
import type { beginStep } from './step.ts';

export const OUTDATED =
  'Queue input changed after this job was planned. Queue it again to use the latest inputs.';

export interface OrderSources {
  isPromptBeingImproved(nodeId: string): boolean;
  /** The nodes with which a waiting job is ordered. */
  nodesFor(job: QueueJob): NodeIndex;
}

const UNIMPROVED = {
  message: 'The prompt could not be improved, so nothing was ordered.',
  action: 'Generate again to order it with the present words.',
};

/** Starts the queued jobs whose inputs are ready, up to the limit of running jobs. */
export function dispatchJobs(
  { queue, apply, liveJobs }: ReturnType<typeof beginStep>,
  { isPromptBeingImproved, nodesFor }: OrderSources,
) {
  const { jobs, nodes } = queue;
  const attempts = Map.groupBy(jobs.values(), ({ nodeId }) => nodeId);
  const running = { image: 0, video: 0 };
  for (const { status, nodeId } of jobs.values()) {
    if (status === 'running') running[jobKindOf(nodes.get(nodeId)!)] += 1;
  }
  for (const job of liveJobs()) {
    const node = nodes.get(job.nodeId);
    if (!node || job.status !== 'queued' || job.held) continue;
    const missing = findMissingInputs(job, node, nodes, attempts);
    apply(dependOnAwaited(job, missing));
    if (isPromptBeingImproved(node.id)) {
      apply(awaitPrompt(job));
      continue;
    }
    const kind = jobKindOf(node);
    const isFull = running[kind] >= MAX_RUNNING_JOBS[kind];
    apply(dispatchJob(job, { node, missing, isFull, nodesFor }, queue));
    if (jobs.get(job.jobId)?.status === 'running') running[kind] += 1;
  }
}

/**
 * Adds the inputs that are being generated to the job's dependencies, so that it uses their new
 * results.
 */
function dependOnAwaited(job: QueueJob, missing: readonly MissingInput[]): QueueChange[] {
  const awaited = missing.map(({ parent }) => parent).filter(isNodeAtWork);
  if (awaited.length === 0) return [];
  const dependencies = new Set([...job.dependencies, ...awaited.map(({ id }) => id)]);
  if (dependencies.size === job.dependencies.length) return [];
  return [changeJob(job, { dependencies: [...dependencies] })];
}

function awaitPrompt(job: QueueJob): QueueChange[] {
  const reason = 'prompt improvement is still running';
  const wait: QueueChange = { kind: 'wait', nodeId: job.nodeId, reason };
  return job.awaitingPromptImprovement
    ? [wait]
    : [wait, changeJob(job, { awaitingPromptImprovement: true })];
}

interface Readiness {
  node: WorkflowNode;
  missing: readonly MissingInput[];
  /** The limit of running jobs of this kind is reached. */
  isFull: boolean;
  nodesFor: OrderSources['nodesFor'];
}

/** Starts the job, lets it wait, or fails it when its node or inputs no longer match the plan. */
function dispatchJob(
  job: QueueJob,
  { node, missing, isFull, nodesFor }: Readiness,
  queue: QueueView,
): QueueChange[] {
  const renewed = job.awaitingPromptImprovement && {
    ...readInputs(node),
    awaitingPromptImprovement: undefined,
  };
  if (!renewed && isOutdated(job, node)) {
    return failJobsOf(node.id, { message: OUTDATED }, queue);
  }
  if (renewed && isUnimproved(job, node)) return failJobsOf(node.id, UNIMPROVED, queue);
  const lost = job.failurePolicy === 'halt_dependents' && missing.find(hasFailedForGood);
  if (lost) {
    const message = describeFailedInput(lost.parent);
    return failJobsOf(node.id, { message, action: RETRY_MAKES_INPUT }, queue);
  }
  if (missing.length > 0 || isFull) {
    const reason = describeReason(node, missing);
    const wait: QueueChange = { kind: 'wait', nodeId: node.id, reason };
    return renewed ? [wait, changeJob(job, renewed)] : [wait];
  }
  const record = describeRun(node, nodesFor(job));
  const start = changeJob(job, { ...renewed, status: 'running', record });
  // Any other status belongs to an earlier run.
  return isNodeAtWork(node) ? [start] : [start, changeNode(node.id, { status: 'queued' })];
}

/**
 * Whether the improvement that the job has waited for brought no words: it has failed, or its window was
 * closed.
 */
const isUnimproved = ({ inputSignature }: QueueJob, { prompt, lastImprovedPrompt }: WorkflowNode) =>
  prompt === promptOf(inputSignature) && prompt !== lastImprovedPrompt;

/** The reason for waiting, as it appears in the log. */
function describeReason(node: WorkflowNode, missing: readonly MissingInput[]) {
  const kind = jobKindOf(node);
  const parents = missing.map(({ parent }) => `${parent.id} is ${parent.status}`);
  return parents.join(', ') || `${MAX_RUNNING_JOBS[kind]} ${kind} jobs are running`;
}
