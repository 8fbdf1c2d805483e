import { resolveMediaUrl } from '../../backend/media-url.ts';
import { findPicture } from '../../document/results/node-media.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { openImageEditor } from '../../ui/open-view.ts';
import { pictureToEdit } from '../uploads/edited-pictures.ts';
import type { CanvasAction } from './action.ts';
import { showResult } from './show-result.ts';

const findImage = (id = '') => {
  const node = canvas.getNode(id);
  return node?.type === 'Image' ? node : undefined;
};

function findEditable([id, ...others]: readonly string[]) {
  const node = others.length === 0 ? findImage(id) : undefined;
  // The editor can't read a picture that is only a link to another site.
  return node && resolveMediaUrl(shownPicture(node)?.url) ? node : undefined;
}

export const editPicture: CanvasAction = {
  id: 'edit-picture',
  label: 'Edit',
  isAvailable: ({ nodeIds }) => findEditable(nodeIds) !== undefined,
  run({ nodeIds }) {
    const node = findEditable(nodeIds);
    if (node) openImageEditor(pictureToEdit(node.id));
  },
};

/** The first of these image nodes that holds this picture and can be edited. */
export const findImageWith = (nodeIds: readonly string[], imageUrl: string) =>
  nodeIds.find((id) => {
    const node = findImage(id);
    return node && resolveMediaUrl(imageUrl) && findPicture(node, imageUrl);
  });

/** Shows this picture on its node and opens it in the editor. */
export function editPictureOf(nodeId: string, imageUrl: string) {
  const node = findImage(nodeId);
  const picture = node && findPicture(node, imageUrl);
  if (!picture) return;
  if (picture.url !== shownPicture(node)?.url) showResult(nodeId, picture.index);
  openImageEditor(pictureToEdit(nodeId));
}
