import { isVideoNode } from '../../../shared/workflow-node.ts';
import { findPicture } from '../../document/results/node-media.ts';
import { getNodeDisplayUrl } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { showClip } from './show-clip.ts';
import { showResult } from './show-result.ts';

/** Shows this picture or clip on the one of these nodes that has it. */
export function showMedium(nodeIds: readonly string[], url: string) {
  for (const id of nodeIds) {
    const node = canvas.getNode(id);
    const medium = node && findPicture(node, url);
    if (!medium) continue;
    if (medium.url === getNodeDisplayUrl(node)) return;
    if (isVideoNode(node)) showClip(id, medium.index);
    else showResult(id, medium.index);
    return;
  }
}
