import { hashText } from '../../../shared/hash-text.ts';
import { isReferenceNodeType, type WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { parentsOf } from './connections.ts';

/**
 * Everything that adds text to a generation: connected texts and references, the chips, and the node
 * itself. The panel shows the same list.
 */
function getPromptSources(node: WorkflowNode, nodes: NodeIndex) {
  const parents = parentsOf(node, nodes);
  const sources = [
    ...parents.filter(({ type }) => type === 'Text'),
    ...parents.filter(({ type }) => isReferenceNodeType(type)),
    ...(node.promptChips ?? []),
    node,
  ];
  const known = new Set(['']);
  return sources.filter((source) => {
    const words = wordsOf(source);
    return !known.has(words) && known.add(words);
  });
}

/** The connected texts whose words are sent. */
export function getConnectedTexts(node: WorkflowNode, nodes: NodeIndex) {
  const sources = new Set<object>(getPromptSources(node, nodes));
  return parentsOf(node, nodes).filter((parent) => parent.type === 'Text' && sources.has(parent));
}

export const hashConnectedTexts = (node: WorkflowNode, nodes: NodeIndex) =>
  getConnectedTexts(node, nodes).map((text) => hashText(wordsOf(text)));

const wordsOf = ({ prompt = '' }: { prompt?: string }) => prompt.trim();

/** The whole prompt of a generation. */
export const assemblePrompt = (node: WorkflowNode, nodes: NodeIndex) =>
  getPromptSources(node, nodes).map(wordsOf).join('\n\n');
