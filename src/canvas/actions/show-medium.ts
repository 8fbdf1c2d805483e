/*
 * Finds a medium on a node by its address and passes its index to the function that switches clips
 * or pictures.
 */
import { isVideoNode } from '../../../shared/workflow-node.ts';
import { findPicture } from '../../document/results/node-media.ts';
import { getNodeDisplayUrl } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { showClip } from './show-clip.ts';
import { showResult } from './show-result.ts';

/** Shows this picture or clip on its node. */
export function showMedium(nodeId: string, url: string) {
  const node = canvas.getNode(nodeId);
  const medium = node && findPicture(node, url);
  // An unknown address, or a medium that is shown already, causes no edit.
  if (!medium || medium.url === getNodeDisplayUrl(node)) return;
  if (isVideoNode(node)) showClip(nodeId, medium.index);
  else showResult(nodeId, medium.index);
}
