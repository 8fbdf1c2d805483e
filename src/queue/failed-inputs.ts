import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { nameOf } from './queue-waits.ts';

/** What another try of the node does, when one of its inputs failed. */
export const RETRY = 'Try again makes that one first.';

/** Whether the card says that another try also makes what the node lacks. */
export const promisesInputs = ({ generationErrorDetails }: WorkflowNode) =>
  String(generationErrorDetails?.action).endsWith(RETRY);

export const describeFailedInput = (input: WorkflowNode) =>
  `This needs ${nameOf(input)}, which failed.`;
