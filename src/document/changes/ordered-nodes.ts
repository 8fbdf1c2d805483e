import type { WorkflowNode } from '../../../shared/workflow-node.ts';

let waitsForPerson = (_nodeId: string) => false;

/** The queue answers here whether a node waits in it until somebody starts it. It lies above the document. */
export const letQueueAnswer = (answer: typeof waitsForPerson) => {
  waitsForPerson = answer;
};

/** Whether the node is generated as it was ordered, whatever is changed now. */
export const isNodeOrdered = ({ id, status }: WorkflowNode) =>
  status === 'loading' || (status === 'queued' && !waitsForPerson(id));
