import { isReferenceNodeType, type WorkflowNode } from '../../shared/workflow-node.ts';
import { parentsOf } from '../canvas/model/connections.ts';
import type { NodeIndex } from '../canvas/model/node-index.ts';

/** The words of a generation: those that connected nodes bring come first, and nothing comes twice. */
export function assemblePrompt(node: WorkflowNode, nodes: NodeIndex) {
  const parents = parentsOf(node, nodes);
  const parts = [
    ...parents.filter(({ type }) => type === 'Text'),
    ...parents.filter(({ type }) => isReferenceNodeType(type)),
    ...(node.promptChips ?? []),
    node,
  ].map(({ prompt }) => prompt?.trim());
  return [...new Set(parts)].filter(Boolean).join('\n\n');
}
