import { selectClip } from '../../document/results/video-results.ts';
import { canvas } from '../../document/store.ts';

/** Shows another clip of a node. Connected nodes use the clip that is shown. */
export function showClip(id: string, index: number) {
  const node = canvas.getNode(id);
  if (node) canvas.edit({ kind: 'patch', id, patch: selectClip(node, index) }, `result:${id}`);
}
