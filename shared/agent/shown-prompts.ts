import { fieldsOf, listOf, textOf, type Unchecked } from '../fields.ts';
import type { AgentCanvasContext, AgentCanvasNode } from './canvas-context.ts';

/** The most nodes that the assistant is told about. */
export const MOST_SHOWN_NODES = 40;
const LONGEST_PROMPT = 120;
/**
 * The most characters of the selected nodes' prompts together. They are given in full, since the
 * user may want them revised.
 */
const LONGEST_SELECTED_PROMPTS = 12_000;

/** An attached text is given in full up to this length. */
export const LONGEST_ATTACHED_TEXT = 12_000;

/** A node as the assistant is told about it. */
interface ShownNode {
  node: Unchecked<AgentCanvasNode>;
  /** The prompt, or its beginning. */
  prompt: string;
  isCut: boolean;
}

/** The nodes that the assistant is told about when a message is sent, the selected ones first. */
export function listShownNodes({
  nodes,
  selectedNodeIds,
}: Unchecked<Pick<AgentCanvasContext, 'nodes' | 'selectedNodeIds'>>): ShownNode[] {
  const all: Unchecked<AgentCanvasNode>[] = listOf(nodes).map(fieldsOf);
  const selectedIds = listOf(selectedNodeIds);
  const selected = all.filter(({ id }) => selectedIds.includes(id));
  const others = all.filter(({ id }) => !selectedIds.includes(id));
  const longest = Math.max(LONGEST_PROMPT, LONGEST_SELECTED_PROMPTS / selected.length);
  return [
    ...selected.map((node) => showNode(node, longest)),
    ...others.map((node) => showNode(node, LONGEST_PROMPT)),
  ].slice(0, MOST_SHOWN_NODES);
}

function showNode(node: Unchecked<AgentCanvasNode>, longest: number): ShownNode {
  const prompt = textOf(node.prompt);
  return { node, prompt: prompt.slice(0, longest), isCut: prompt.length > longest };
}
