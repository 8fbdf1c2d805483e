import { countWithNoun } from '../../shared/count.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { countVariations } from '../generation/image-request.ts';
import { describePayers } from '../models/payers.ts';

/** Who pays for the generation of these nodes, and how many results they make if one makes several. */
export function describeCost(nodes: readonly WorkflowNode[]) {
  const count = countResults(nodes);
  const results = count > nodes.length ? `Makes ${countWithNoun(count, 'result')}.` : '';
  return [results, describePayers(nodes)].filter(Boolean).join(' ');
}

/** How many pictures and clips the generation of these nodes makes. */
export const countResults = (nodes: readonly WorkflowNode[]) =>
  nodes.reduce(
    (sum, node) => sum + (node.type === 'Image' ? countVariations(node, node.parentIds.length) : 1),
    0,
  );
