import type { NodePatch } from '../../../shared/workflow-node.ts';
import { switchImageStackIndex } from '../model/image-stacks.ts';
import { canvas } from '../store.ts';

/** Shows another picture of a node, and takes back the settings that it was made with. */
export function showResult(id: string, carouselIndex: number) {
  const node = canvas.getNode(id);
  const settings: NodePatch = node?.carouselSettings?.[carouselIndex] ?? {};
  const mark = `result:${id}`;
  // While several are being made, it is those that one looks through.
  if (node?.imageArrayConnections?.length && !node.imageVariations?.length) {
    const { nodes } = canvas.getState();
    const switched = switchImageStackIndex(nodes, id, carouselIndex, settings);
    canvas.edit({ kind: 'replace', nodes: switched }, mark);
  } else canvas.edit({ kind: 'patch', id, patch: { ...settings, carouselIndex } }, mark);
}
