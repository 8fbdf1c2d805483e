import { resultUrlsOf } from '../../generation/image-results.ts';
import { showVideoResult } from '../../generation/video-results.ts';
import { canvas } from '../store.ts';

/** Shows another clip of a node; from then on it is the one that others are made from. */
export function showClip(id: string, index: number) {
  const node = canvas.getNode(id);
  if (!node) return;
  const patch = showVideoResult(resultUrlsOf(node), index);
  canvas.edit({ kind: 'patch', id, patch }, `result:${id}`);
}
