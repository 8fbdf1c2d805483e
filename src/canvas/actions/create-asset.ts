import { isImageLikeNode } from '../../../shared/workflow-node.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { openCreateAsset } from '../../ui/open-view.ts';
import type { CanvasAction } from './action.ts';

const MOST_NODES = 4;

const nodesOf = (nodeIds: readonly string[]) => nodeIds.flatMap((id) => canvas.getNode(id) ?? []);

/** Turns a picture into a character, a place or the like that others can be made with. */
export const createAsset: CanvasAction = {
  id: 'create-asset',
  label: 'Create Asset',
  isAvailable: ({ nodeIds }) =>
    nodeIds.length <= MOST_NODES &&
    nodesOf(nodeIds).every(isImageLikeNode) &&
    nodesOf(nodeIds).some(shownPicture),
  run({ nodeIds }) {
    const node = nodesOf(nodeIds).find(shownPicture);
    if (node) openCreateAsset(node.id);
  },
};
