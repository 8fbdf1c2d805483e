import type { NodeType, WorkflowNode } from '../../shared/workflow-node.ts';

/** A node for tests: an idle one at the origin unless the fields say more. */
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
