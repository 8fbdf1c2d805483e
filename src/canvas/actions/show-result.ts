import type { NodePatch } from '../../../shared/workflow-node.ts';
import { canvas } from '../store.ts';

/** Shows another picture of a node, and takes back the settings that it was made with. */
export function showResult(id: string, carouselIndex: number) {
  const settings: NodePatch = canvas.getNode(id)?.carouselSettings?.[carouselIndex] ?? {};
  canvas.edit({ kind: 'patch', id, patch: { ...settings, carouselIndex } }, `result:${id}`);
}
