import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { quoteTitle } from './queue-waits.ts';

/** The advice on a card whose input failed: pressing "Try again" generates that input first. */
export const RETRY_MAKES_INPUT = 'Try again makes that one first.';

/** Whether the node shows that advice, so that another try must also generate its inputs. */
export const offersToMakeInputs = ({ generationErrorDetails }: WorkflowNode) =>
  String(generationErrorDetails?.action).endsWith(RETRY_MAKES_INPUT);

export const describeFailedInput = (input: WorkflowNode) =>
  `This needs ${quoteTitle(input)}, which failed.`;
