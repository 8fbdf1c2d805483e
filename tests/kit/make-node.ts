import type { NodeType, WorkflowNode } from '../../shared/workflow-node.ts';

/** Creates a node for tests, which is idle and at the origin by default. */
export const makeNode = (
  id: string,
  type: NodeType = 'Image',
  fields: Partial<WorkflowNode> = {},
): WorkflowNode => ({
  id,
  type,
  x: 0,
  y: 0,
  prompt: '',
  model: '',
  status: 'idle',
  parentIds: [],
  ...fields,
});
