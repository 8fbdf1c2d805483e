import { isImageLikeNode } from '../../../shared/workflow-node.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { openCreateAsset } from '../../ui/open-view.ts';
import type { CanvasAction } from './action.ts';

const MOST_NODES = 4;

/** Opens the dialog that saves a picture to the library as a character, a place, a thing or a style. */
export const createAsset: CanvasAction = {
  id: 'create-asset',
  label: 'Create Asset',
  isAvailable: ({ nodeIds }) =>
    nodeIds.length <= MOST_NODES &&
    canvas.getNodes(nodeIds).every(isImageLikeNode) &&
    canvas.getNodes(nodeIds).some(shownPicture),
  run({ nodeIds }) {
    const node = canvas.getNodes(nodeIds).find(shownPicture);
    if (node) openCreateAsset(node.id);
  },
};
