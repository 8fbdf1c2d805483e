import type { WorkflowNode } from '../../../shared/workflow-node.ts';
import { keepLast } from '../../document/keep-last.ts';
import { indexNodes } from '../../document/node-index.ts';
import { frameAround } from '../../document/places/groups.ts';
import { getNodesBounds } from '../../document/places/node-size.ts';
import type { Box } from '../../document/places/points.ts';

/**
 * The frame around some of the nodes. Several components ask for it in each frame of a drag, so the last
 * answer is kept.
 */
export const getFramedBox = keepLast(frameNodes);

function frameNodes(nodeIds: readonly string[], nodes: readonly WorkflowNode[]): Box {
  const index = indexNodes(nodes);
  const framed = nodeIds.flatMap((id) => index.get(id) ?? []);
  return frameAround(getNodesBounds(framed, index));
}
