import { clampIndex } from '../../../shared/clamp.ts';
import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { indexNodes } from '../node-index.ts';

/** The picture within a stack that another node was connected to. */
interface LostInput {
  stackId: string;
  index: number;
}

type LostInputs = ReadonlyMap<string, LostInput>;

const found = new WeakMap<readonly WorkflowNode[], LostInputs>();

/** For each node, the input that it has lost because its stack shows another picture. */
export function findLostInputs(nodes: readonly WorkflowNode[]): LostInputs {
  const known = found.get(nodes);
  if (known) return known;
  const lost = new Map(nodes.flatMap((node) => lostBy(node, nodes)));
  found.set(nodes, lost);
  return lost;
}

function lostBy(stack: WorkflowNode, nodes: readonly WorkflowNode[]): [string, LostInput][] {
  const { id: stackId, imageArrayConnections: pictures = [], imageVariations } = stack;
  // While new pictures are being generated, the carousel shows those and not the stack's.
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
