import { fieldsOf, listOf, textOf, type Unchecked } from '../fields.ts';
import type { AgentCanvasContext, AgentCanvasNode } from './canvas-context.ts';

/** The most nodes that the assistant is told about. */
export const MOST_SHOWN_NODES = 40;
/** What is shown at least of each prompt. */
const SHORTEST_SHARE = 120;
/**
 * The most characters of the selected nodes' prompts together, and of all others. They are given in full if
 * possible, since the user may want them revised.
 */
const LONGEST_PROMPTS = 12_000;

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
  const left = others.slice(0, Math.max(0, MOST_SHOWN_NODES - selected.length));
  return [...showNodes(selected), ...showNodes(left)].slice(0, MOST_SHOWN_NODES);
}

function showNodes(nodes: readonly Unchecked<AgentCanvasNode>[]) {
  const share = Math.max(SHORTEST_SHARE, Math.floor(LONGEST_PROMPTS / nodes.length));
  return nodes.map((node) => showNode(node, share));
}

function showNode(node: Unchecked<AgentCanvasNode>, longest: number): ShownNode {
  const prompt = textOf(node.prompt);
  return { node, prompt: prompt.slice(0, longest), isCut: prompt.length > longest };
}
