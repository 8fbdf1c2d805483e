import { leafToClip } from '../../document/results/video-results.ts';
import { canvas } from '../../document/store.ts';

/** Shows another clip of a node; from then on it is the one that others are made from. */
export function showClip(id: string, index: number) {
  const node = canvas.getNode(id);
  if (node) canvas.edit({ kind: 'patch', id, patch: leafToClip(node, index) }, `result:${id}`);
}
