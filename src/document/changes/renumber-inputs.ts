import { classifyInputNodes } from '../../../shared/models/video-mode.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { findLostInputs } from '../inputs/lost-inputs.ts';
import { picturesInOrder } from '../inputs/video-setup.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { getNodeFeed } from './node-feed.ts';

/** Prompts name their inputs by number, since models get no titles. "An image 1:1" names none. */
const NAMED_INPUT = /\b(image|video) (\d{1,2})\b(?!\s*[:x×/.]\s*\d)/gi;

/** The fields that decide in which order the inputs are sent. */
const ORDER = ['parentIds', 'frameInputs', 'videoMode'] as const;

/**
 * Keeps words such as "image 3" with their picture, when inputs before it are removed or exchanged. The words
 * for a removed one get the next free number, so that they mean the picture that is connected in its place.
 */
export function renumberInputs(nodes: readonly WorkflowNode[], before: readonly WorkflowNode[]) {
  const earlier = indexNodes(before);
  // Each frame of a drag asks, so most nodes are passed over by a glance.
  const reconnected = nodes.filter(
    (node, place) => node !== before[place] && hasOtherInputs(node, earlier.get(node.id)),
  );
  const changed = reconnected.flatMap((node) => {
    // An input that a stack hides for the moment comes back.
    if ([nodes, before].some((all) => findLostInputs(all).has(node.id))) return [];
    const old = earlier.get(node.id)!;
    const [then, now] = [listInputs(old, earlier), listInputs(node, indexNodes(nodes))];
    const prompt = node.prompt.replace(NAMED_INPUT, (words, kind: 'image' | 'video', number) => {
      const medium = kind.toLowerCase() as 'image' | 'video';
      const id = then[medium][Number(number) - 1];
      if (id === undefined) return words;
      const gone = then[medium].filter((one) => !now[medium].includes(one));
      return `${kind} ${[...now[medium], ...gone].indexOf(id) + 1}`;
    });
    return prompt === node.prompt ? [] : [[node.id, { ...node, prompt }] as const];
  });
  if (changed.length === 0) return nodes;
  const renumbered = new Map(changed);
  return nodes.map((node) => renumbered.get(node.id) ?? node);
}

/** Whether the prompt names inputs, is the same as before, and may now mean others. */
const hasOtherInputs = (node: WorkflowNode, old: WorkflowNode | undefined) =>
  old !== undefined &&
  old.prompt === node.prompt &&
  ORDER.some((field) => old[field] !== node[field]) &&
  node.prompt.search(NAMED_INPUT) >= 0;

/** The first words in a prompt that name an input which isn't connected, such as "image 3". */
export function findUnknownInput(node: WorkflowNode, nodes: NodeIndex) {
  const named = [...node.prompt.matchAll(NAMED_INPUT)];
  if (named.length === 0) return undefined;
  const inputs = listInputs(node, nodes);
  return named.find(
    ([, kind, number]) => !inputs[kind?.toLowerCase() as 'image' | 'video'][Number(number) - 1],
  )?.[0];
}

/** The ids of the inputs, in the order in which they are sent. */
function listInputs(node: WorkflowNode, nodes: NodeIndex) {
  const feed = getNodeFeed(node, nodes);
  const isClip = node.type === 'Video';
  const pictures = isClip ? picturesInOrder(node, feed) : feed.inputs;
  const clips = isClip ? classifyInputNodes(feed.inputs).videoInputNodes : [];
  return { image: pictures.map(({ id }) => id), video: clips.map(({ id }) => id) };
}
