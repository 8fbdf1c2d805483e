/*
 * Ends the edit of a reference card, either by restoring the card from the snapshot in the edit
 * store or by sending its picture and prompt to the library. Saving waits for the library, so
 * afterwards it checks separately whether the same project and the same edit are still open.
 */
import { type Failure, messageOf } from '../../../shared/failure.ts';
import { isNodeAtWork, type NodePatch, type WorkflowNode } from '../../../shared/workflow-node.ts';
import { adoptAsset } from '../../document/files/follow-assets.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { canvas } from '../../document/store.ts';
import { cancelGeneration } from '../../queue/index.ts';
import { changeReferenceAsset } from '../../workflow/reference-assets.ts';
import { withoutFailure } from '../actions/dismiss-error.ts';
import { endReferenceEdit, useReferenceEdit } from './reference-edit.ts';

const { getState, setState } = useReferenceEdit;

/** Closes the editor and restores the card. Undo brings the changes back. */
export function cancelReferenceEdit() {
  const { before } = getState();
  const node = before && canvas.getNode(before.id);
  // Empties the store, so the snapshot and the node are read before it.
  endReferenceEdit();
  if (!node) return;
  if (isNodeAtWork(node)) cancelGeneration(node.id);
  canvas.edit({ kind: 'patch', id: node.id, patch: (state) => asBefore(state, before) });
}

/**
 * The title is not among the fields, so a new title survives cancelling.
 */
const asBefore = (state: WorkflowNode, before: WorkflowNode): NodePatch => ({
  ...withoutFailure(state),
  prompt: before.prompt,
  resultUrl: before.resultUrl,
  resultUrls: before.resultUrls,
  carouselIndex: before.carouselIndex,
  resultAspectRatio: before.resultAspectRatio,
  resultAspectRatios: before.resultAspectRatios,
  carouselSettings: before.carouselSettings,
});

/**
 * Saves the card's picture and description to the library, and so to all cards of the same reference.
 */
export async function saveReferenceEdit() {
  const { before, isSaving } = getState();
  const node = before && canvas.getNode(before.id);
  const picture = node && shownPicture(node);
  // Without a picture, or during a running save, nothing is sent.
  if (!picture || isSaving) return;
  const isOpen = () => getState().before === before;
  // Remembered before the wait; a different value afterwards means that a project has been opened
  // since.
  const { openings } = canvas.getState();
  setState({ isSaving: true, trouble: undefined });
  try {
    const asset = await changeReferenceAsset({
      assetId: node.referenceAssetId ?? '',
      sourceImageUrl: picture.url,
      faceIndex: picture.index,
      prompt: node.prompt,
    });
    if (canvas.getState().openings === openings) {
      // Works on the card as it is now, so text written during the wait is not lost.
      const patch = (state: WorkflowNode) => adoptAsset(state, asset);
      canvas.changeWithoutUndo({ kind: 'patch', id: node.id, patch });
    }
    // By now the editor may belong to another card, which must stay open.
    if (isOpen()) endReferenceEdit();
  } catch (error) {
    const trouble = explain(node, error);
    // An editor that has closed meanwhile can't show it.
    if (!isOpen()) throw new Error(trouble);
    setState({ isSaving: false, trouble });
  }
}

/**
 * A card without an asset id counts as gone whatever the error. An empty title gives way to the
 * node's type.
 */
function explain({ title, type, referenceAssetId }: WorkflowNode, error: unknown) {
  const name = `“${title || type}”`;
  const isGone = !referenceAssetId || (error as Failure).statusCode === 404;
  return isGone
    ? `${name} is no longer in your library. “Create Asset” in the menu of its node makes it anew.`
    : `${name} could not be saved. ${messageOf(error)}`;
}
