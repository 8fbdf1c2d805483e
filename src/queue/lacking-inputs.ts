import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { indexNodes } from '../document/node-index.ts';
import { offersToMakeInputs } from './failed-inputs.ts';
import type { QueueJob } from './queue-job.ts';
import { attemptsIn, findMissingInputs } from './queue-waits.ts';

/** The given nodes that have failed inputs, together with those inputs. */
export function findFailedInputs(
  nodeIds: readonly string[],
  jobs: readonly QueueJob[],
  nodes: readonly WorkflowNode[],
) {
  const index = indexNodes(nodes);
  const attempts = attemptsIn(jobs);
  const hasFailed = (id: string) => index.get(id)?.status === 'error';
  const failedInputsOf = (id: string) => {
    const node = index.get(id);
    if (!node) return [];
    // A failed node still needs new results of the inputs that its last job waited for.
    const dependencies = (hasFailed(id) && attempts.get(id)?.at(-1)?.dependencies) || [];
    return findMissingInputs({ dependencies }, node, index, attempts)
      .map(({ parent }) => parent.id)
      .filter(hasFailed);
  };
  const found = new Set(
    nodeIds.filter((id) => {
      const node = index.get(id);
      return node && (offersToMakeInputs(node) || failedInputsOf(id).length > 0);
    }),
  );
  // A Set also visits what is added during the loop.
  for (const id of found) for (const failed of failedInputsOf(id)) found.add(failed);
  return [...found];
}

/** Whether a node would wait forever, for an input that is neither generated nor queued. */
export function hasUnqueuedInputs(
  nodeIds: readonly string[],
  jobs: readonly QueueJob[],
  nodes: readonly WorkflowNode[],
) {
  const index = indexNodes(nodes);
  const attempts = attemptsIn(jobs);
  return nodeIds
    .flatMap((id) => index.get(id) ?? [])
    .flatMap((node) => findMissingInputs({ dependencies: [] }, node, index, attempts))
    .some(({ parent, job }) => !job && parent.status === 'idle' && !nodeIds.includes(parent.id));
}
