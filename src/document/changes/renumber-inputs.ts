import { classifyInputNodes, orderFrames } from '../../../shared/models/video-mode.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { findLostInputs } from '../inputs/lost-inputs.ts';
import { indexNodes, type NodeIndex } from '../node-index.ts';
import { getNodeFeed } from './node-feed.ts';

/** Prompts name their inputs by number, since models get no titles. */
const NAMED_INPUT = /\b(image|video) (\d+)\b/gi;

/** The fields that decide in which order the inputs are sent. */
const ORDER = ['parentIds', 'frameInputs', 'videoMode'] as const;

/** Keeps words such as "image 3" with their picture, when inputs before it are removed or exchanged. */
export function renumberInputs(nodes: readonly WorkflowNode[], before: readonly WorkflowNode[]) {
  const earlier = indexNodes(before);
  const changed = nodes.flatMap((node) => {
    const old = earlier.get(node.id);
    if (!old || old.prompt !== node.prompt) return [];
    if (ORDER.every((field) => old[field] === node[field])) return [];
    if (node.prompt.search(NAMED_INPUT) < 0) return [];
    // An input that a stack hides for the moment comes back.
    if ([nodes, before].some((all) => findLostInputs(all).has(node.id))) return [];
    const [then, now] = [listInputs(old, earlier), listInputs(node, indexNodes(nodes))];
    const prompt = node.prompt.replace(NAMED_INPUT, (words, kind: 'image' | 'video', number) => {
      const medium = kind.toLowerCase() as 'image' | 'video';
      const id = then[medium][Number(number) - 1];
      if (id === undefined) return words;
      const place = now[medium].indexOf(id);
      return place < 0 ? `(removed ${medium})` : `${kind} ${place + 1}`;
    });
    return prompt === node.prompt ? [] : [[node.id, { ...node, prompt }] as const];
  });
  if (changed.length === 0) return nodes;
  const renumbered = new Map(changed);
  return nodes.map((node) => renumbered.get(node.id) ?? node);
}

/** The ids of the inputs, in the order in which they are sent. */
function listInputs(node: WorkflowNode, nodes: NodeIndex) {
  const { inputs, mode } = getNodeFeed(node, nodes);
  if (node.type !== 'Video') return { image: inputs.map(({ id }) => id), video: [] };
  const { imageInputNodes, videoInputNodes } = classifyInputNodes(inputs);
  const pictures = mode === 'frame-to-frame' ? orderFrames(node, imageInputNodes) : imageInputNodes;
  return {
    image: pictures.flatMap((picture) => picture?.id ?? []),
    video: videoInputNodes.map(({ id }) => id),
  };
}
