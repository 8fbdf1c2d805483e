import { indexNodes } from '../model/node-index.ts';
import { getNodeHeight, getNodeWidth } from '../model/node-size.ts';
import { useScene } from '../store.ts';

const measure = (measureNode: typeof getNodeWidth) => (id: string) =>
  useScene(({ nodes }) => {
    const index = indexNodes(nodes);
    const node = index.get(id);
    return node ? measureNode(node, index.get(node.parentIds[0] ?? '')) : 0;
  });

/** The size with which the canvas reckons: cards are drawn in it, so that connections meet them. */
export const useNodeWidth = measure(getNodeWidth);
export const useNodeHeight = measure(getNodeHeight);
