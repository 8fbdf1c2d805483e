import { isNodeAtWork, type WorkflowNode } from '../../shared/workflow-node.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { getNodeDisplayUrl } from '../document/results/shown-picture.ts';
import { hasOutput } from './node-readiness.ts';
import { isLive, type QueueJob } from './queue-job.ts';

/**
 * Remembers the inputs of jobs that wait for their turn. Whoever writes the next text or looks at another
 * picture meanwhile must not get that ordered.
 */
export function createPlannedInputs() {
  let planned: ReadonlyMap<string, NodeIndex> = new Map();
  return {
    /** Remembers the nodes for each job that has begun to wait, and forgets them when it has ended. */
    follow(jobs: readonly QueueJob[], nodes: NodeIndex) {
      const waiting = jobs.filter((job) => isLive(job) && !job.held);
      planned = new Map(waiting.map(({ jobId }) => [jobId, planned.get(jobId) ?? nodes]));
    },

    /** The current nodes, but with the job's inputs as they were when it began to wait. */
    nodesFor: (job: QueueJob, nodes: NodeIndex) =>
      restoreInputs(job, planned.get(job.jobId) ?? nodes, nodes),
  };
}

function restoreInputs({ nodeId, dependencies }: QueueJob, planned: NodeIndex, nodes: NodeIndex) {
  const restored = new Map<string, WorkflowNode>();
  const inputIds = new Set(nodes.get(nodeId)?.parentIds);
  // A Set also visits what is added during the loop.
  for (const id of inputIds) {
    const [before, now] = [planned.get(id), nodes.get(id)];
    if (!before || !now) continue;
    const input = dependencies.includes(id) ? now : asPlanned(before, now);
    if (input !== now) restored.set(id, input);
    for (const parentId of input.parentIds) inputIds.add(parentId);
  }
  return restored.size > 0 ? new Map([...nodes, ...restored]) : nodes;
}

/** What was measured since, such as the shape of a picture, is kept. */
function asPlanned(before: WorkflowNode, now: WorkflowNode): WorkflowNode {
  if (isNodeAtWork(before)) return now;
  if (hasOutput(before) && getNodeDisplayUrl(before) !== getNodeDisplayUrl(now)) return before;
  return before.prompt === now.prompt ? now : { ...now, prompt: before.prompt };
}
