import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { keepLast } from '../../document/keep-last.ts';
import { indexNodes } from '../../document/node-index.ts';
import { getNodesBounds } from '../../document/places/node-size.ts';
import type { Box } from '../../document/places/points.ts';

const PADDING = 25;
const PADDING_BELOW = 28.125;

/**
 * The frame around some of the nodes. Several components ask for it in each frame of a drag, so the last
 * answer is kept.
 */
export const getFramedBox = keepLast(frameNodes);

function frameNodes(nodeIds: readonly string[], nodes: readonly WorkflowNode[]): Box {
  const index = indexNodes(nodes);
  const framed = nodeIds.flatMap((id) => index.get(id) ?? []);
  const { left, top, right, bottom } = getNodesBounds(framed, index);
  return {
    left: left - PADDING,
    top: top - PADDING,
    right: right + PADDING,
    bottom: bottom + PADDING_BELOW,
  };
}
