import { indexNodes } from '../../document/node-index.ts';
import { getNodeHeight, getNodeWidth } from '../../document/places/node-size.ts';
import { useNodes } from '../../document/store.ts';

const measure = (measureNode: typeof getNodeWidth) => (id: string) =>
  useNodes((nodes) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node ? measureNode(node, index.get(node.parentIds[0] ?? '')) : 0;
  });

/**
 * The node's size as the canvas calculates it. Cards are drawn in this size, so that connections meet
 * them.
 */
export const useNodeWidth = measure(getNodeWidth);
export const useNodeHeight = measure(getNodeHeight);
