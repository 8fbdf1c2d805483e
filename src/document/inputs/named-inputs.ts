import { classifyInputNodes } from '../../../shared/models/video-mode.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import type { NodeIndex } from '../node-index.ts';
import { getNodeFeed } from './node-feed.ts';
import { picturesInOrder } from './video-setup.ts';

/** Prompts name their inputs by number, since models get no titles. "An image 1:1" names none. */
const NAMED_INPUT = /\b(image|video) (\d{1,2})\b(?!\s*[:x×/.]\s*\d)/gi;

/**
 * The fields of a node without some of its inputs. In its prompt, words such as "image 3" stay with their
 * picture. Those for a removed one get the next free number, so that they mean the picture that is
 * connected in its place.
 */
export function withoutInputs(
  node: WorkflowNode,
  removed: ReadonlySet<string>,
  nodes: NodeIndex,
): Pick<WorkflowNode, 'parentIds' | 'frameInputs' | 'prompt'> {
  const left = {
    ...node,
    parentIds: node.parentIds.filter((id) => !removed.has(id)),
    frameInputs: node.frameInputs?.filter(({ nodeId }) => !removed.has(nodeId)),
  };
  const rename = (words: string, kind: string, number: string) => {
    const before = listInputs(node, nodes, kind);
    const now = listInputs(left, nodes, kind);
    const id = before[Number(number) - 1];
    const gone = before.filter((one) => !now.includes(one));
    return id ? `${kind} ${[...now, ...gone].indexOf(id) + 1}` : words;
  };
  // A style is also made from its own picture, which isn't connected.
  const pictures = listInputs(left, nodes, 'image').filter((id) => id !== node.id);
  const places = left.parentIds.filter((id) => pictures.includes(id));
  return {
    // In the order in which the card shows them, since another picture can turn frames into references.
    parentIds: left.parentIds.map((id) => pictures[places.indexOf(id)] ?? id),
    frameInputs: left.frameInputs,
    prompt: node.prompt.replace(NAMED_INPUT, rename),
  };
}

/** The first words in a prompt that name an input which isn't connected, such as "image 3". */
export const findUnknownInput = (node: WorkflowNode, nodes: NodeIndex) =>
  [...node.prompt.matchAll(NAMED_INPUT)].find(
    ([, kind = '', number]) => !listInputs(node, nodes, kind)[Number(number) - 1],
  )?.[0];

/** The ids of the connected images or videos, in the order in which they are sent. */
function listInputs(node: WorkflowNode, nodes: NodeIndex, kind: string) {
  const feed = getNodeFeed(node, nodes);
  const isClip = node.type === 'Video';
  const pictures = isClip ? picturesInOrder(node, feed) : feed.inputs;
  const clips = isClip ? classifyInputNodes(feed.inputs).videoInputNodes : [];
  return (kind.toLowerCase() === 'image' ? pictures : clips).map(({ id }) => id);
}
