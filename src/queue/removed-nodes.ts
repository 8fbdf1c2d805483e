import { isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes, type NodeIndex } from '../document/node-index.ts';
import { getNodeDisplayUrl } from '../document/results/shown-picture.ts';
import { findNodeOrStack, idsWithin } from '../document/stacks/combined-nodes.ts';
import type { Canvas } from '../document/store.ts';
import type { NodeGenerator } from './node-generator.ts';
import { restingPatch } from './node-readiness.ts';
import { patchNodes } from './patch-nodes.ts';
import { isExecuting, isLive, type QueueState } from './queue-job.ts';
import { describeRun } from './run-record.ts';
import type { RemovedJob } from './steps/queue-event.ts';

interface RemovedNode {
  node: WorkflowNode;
  jobs: readonly RemovedJob[];
  /** When it was deleted, in milliseconds since the epoch. */
  at: number;
}

/** Who takes a deletion back within this time still expects what was ordered. */
const STILL_MEANT_MS = 60_000;

export type RemovedNodes = ReturnType<typeof createRemovedNodes>;

/** Remembers deleted nodes with their jobs, because undo brings both back. */
export function createRemovedNodes(canvas: Canvas, generator: NodeGenerator) {
  const removed = new Map<string, RemovedNode>();
  return {
    clear: () => removed.clear(),

    /** Remembers the deleted nodes with their jobs, and cancels the running ones. */
    remember(gone: readonly WorkflowNode[], { jobs, runs }: QueueState) {
      const runOf = new Map(runs.map((run) => [run.runId, run]));
      const jobsOf = Map.groupBy(jobs, ({ nodeId }) => nodeId);
      const starting: WorkflowNode[] = [];
      for (const node of gone) {
        const own = [node.id, ...idsWithin(node)].flatMap((id) => jobsOf.get(id) ?? []);
        const live = own.find(isLive);
        if (own.length > 0) {
          removed.set(node.id, {
            node,
            jobs: own.map((job) => ({ job, run: runOf.get(job.runId)! })),
            at: Date.now(),
          });
        }
        const jobId = live?.status === 'running' ? live.jobId : node.generationJobId;
        if (jobId) generator.abandon(node.id, jobId);
        // The job was cancelled before it ordered anything, so nothing would continue it after
        // undo.
        if (node.status === 'queued' && live?.status !== 'queued') starting.push(node);
      }
      patchNodes(
        canvas,
        starting.map((node) => [node.id, restingPatch(node)]),
      );
    },

    /**
     * Returns the jobs of the nodes that undo has brought back. Long after the queue has ended, nobody
     * expects an order: a node that was waiting then comes back at rest.
     */
    takeReturnedJobs(nodes: readonly WorkflowNode[], queue: QueueState): RemovedJob[] {
      if (removed.size === 0) return [];
      const index = indexNodes(nodes);
      const returned = [...removed.values()].filter(({ node }) => index.has(node.id));
      for (const { node } of returned) removed.delete(node.id);
      const late = returned.filter(
        ({ jobs, at }) =>
          !isExecuting(queue) &&
          Date.now() - at > STILL_MEANT_MS &&
          jobs.some(({ job }) => job.status === 'queued' && !job.held),
      );
      patchNodes(
        canvas,
        late.map(({ node }) => [node.id, restingPatch(node)]),
      );
      const now = late.length > 0 ? canvas.getNodeIndex() : index;
      return returned.flatMap((one) => describeReturn(one, now));
    },

    /**
     * Takes deleted nodes out of the queue, so that undo doesn't start jobs that were cancelled
     * meanwhile.
     */
    cancelWaiting(runId?: string) {
      const waiting = [...removed.values()].filter(({ jobs }) =>
        jobs.some(({ job }) => job.status === 'queued' && (!runId || job.runId === runId)),
      );
      patchNodes(
        canvas,
        waiting.map(({ node }) => [node.id, restingPatch(node)]),
      );
    },
  };
}

/** The jobs of a returned node. Those that the node no longer waits for are cancelled. */
function describeReturn(removed: RemovedNode, nodes: NodeIndex): RemovedJob[] {
  const node = nodes.get(removed.node.id)!;
  // The run may have finished while the node was deleted.
  const hasNews =
    node.status === 'error' || getNodeDisplayUrl(node) !== getNodeDisplayUrl(removed.node);
  return removed.jobs.map(({ job, run }) => {
    const goesOn = isNodeAtWork(node) || (job.status === 'running' && hasNews);
    if (!isLive(job) || goesOn) return { job, run };
    const { record = describeRun(removed.node, nodes) } = job;
    return { job: { ...job, record, status: 'cancelled' }, run };
  });
}

/** The nodes that were deleted. Nodes that were moved into a stack still exist. */
export const findRemovedNodes = (before: readonly WorkflowNode[], now: readonly WorkflowNode[]) =>
  now.length < before.length ? before.filter(({ id }) => !findNodeOrStack(id, now)) : [];
