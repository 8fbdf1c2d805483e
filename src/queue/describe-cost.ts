import { countWithNoun } from '../../shared/count.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { getNodeOrder } from '../document/changes/node-order.ts';
import type { NodeIndex } from '../document/node-index.ts';
import { countVariations } from '../generation/image-request.ts';
import { describePayers } from '../models/payers.ts';
import { quoteTitle } from './queue-waits.ts';

/** Who pays for the generation of these nodes, and how many results they make if one makes several. */
export function describeCost(nodes: readonly WorkflowNode[], index: NodeIndex) {
  const count = countResults(nodes, index);
  const results = count > nodes.length ? `Makes ${countWithNoun(count, 'result')}.` : '';
  return [results, describeCharge(nodes, index)].filter(Boolean).join(' ');
}

/** The failed inputs that Generate makes before the nodes that need them. */
export function describeFirst(inputs: readonly WorkflowNode[]) {
  if (inputs.length === 0) return '';
  const names = inputs.length > MOST_NAMES ? [`${inputs.length} inputs`] : inputs.map(quoteTitle);
  return `Generate makes ${list.format(names)} first.`;
}

const MOST_NAMES = 3;
const list = new Intl.ListFormat('en');

/** Who pays for the generation of these nodes. Nobody pays for freeze frames. */
export const describeCharge = (nodes: readonly WorkflowNode[], index: NodeIndex) =>
  describePayers(nodes.flatMap((node) => getNodeOrder(node, index)?.modelId ?? []));

/** How many pictures and clips the generation of these nodes makes. */
export const countResults = (nodes: readonly WorkflowNode[], index: NodeIndex) =>
  nodes.reduce((sum, node) => sum + countVariations(node, index), 0);
