import { clampIndex } from '../../../shared/clamp.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../node-index.ts';

/** Of several pictures in one node, the one that another node was connected to. */
export interface LostInput {
  stackId: string;
  index: number;
}

type LostInputs = ReadonlyMap<string, LostInput>;

const found = new WeakMap<readonly WorkflowNode[], LostInputs>();

/** By node, the input that it has lost because another picture of a combined node is shown. */
export function findLostInputs(nodes: readonly WorkflowNode[]): LostInputs {
  const known = found.get(nodes);
  if (known) return known;
  const lost = new Map(nodes.flatMap((node) => lostBy(node, nodes)));
  found.set(nodes, lost);
  return lost;
}

function lostBy(stack: WorkflowNode, nodes: readonly WorkflowNode[]): [string, LostInput][] {
  const { id: stackId, imageArrayConnections: pictures = [], imageVariations } = stack;
  // While several are being made, it is those that one looks through.
  if (pictures.length === 0 || imageVariations?.length) return [];
  const shown = clampIndex(stack.carouselIndex, pictures.length);
  const living = indexNodes(nodes);
  return pictures.flatMap(({ children }, index) =>
    children.flatMap(({ nodeId }): [string, LostInput][] => {
      const child = living.get(nodeId);
      const isLost = index !== shown && child && !child.parentIds.includes(stackId);
      return isLost ? [[nodeId, { stackId, index }]] : [];
    }),
  );
}
