/*
 * Combines several picture nodes into one stack, and splits a stack into nodes again. In both
 * actions a helper first works out the changes and the ids of the resulting nodes. Only then is
 * the document edited, and the selection and the view move to those ids. If the helper answers
 * with nothing, the canvas stays as it is.
 */
import { isNodeAtWork } from '../../../shared/workflow-node.ts';
import { combineNodes, splitNode } from '../../document/changes/stack-changes.ts';
import { shownPicture } from '../../document/results/shown-picture.ts';
import { getImageStackItems } from '../../document/stacks/image-stacks.ts';
import { canvas } from '../../document/store.ts';
import { revealNewNodes, revealNodes } from '../view/focus.ts';
import type { CanvasAction } from './action.ts';
import { announceLostInputs } from './announce-lost-inputs.ts';

/** Nodes that are still generating can't be combined: their result would find no node. */
export const combine: CanvasAction = {
  id: 'combine',
  label: 'Combine',
  isAvailable({ nodeIds }) {
    const nodes = canvas.getNodes(nodeIds);
    return (
      nodes.length > 1 &&
      nodes.every(
        (node) => node.type === 'Image' && shownPicture(node) !== undefined && !isNodeAtWork(node),
      )
    );
  },
  run(context) {
    // The check is repeated because the nodes may have changed since the action was offered.
    if (!combine.isAvailable?.(context)) return;
    const combined = combineNodes(context.nodeIds, canvas.getState().nodes);
    if (!combined) return;
    // The edit is handed over as a function, so that it runs inside announceLostInputs. Selecting
    // comes afterwards, as the ids belong to the edited document.
    announceLostInputs(() => canvas.edit(combined.changes));
    canvas.select(combined.nodeIds);
    revealNodes(canvas.getNodes(combined.nodeIds));
  },
};

export const split: CanvasAction = {
  id: 'split',
  label: 'Split',
  isAvailable({ nodeIds }) {
    const [node, ...others] = canvas.getNodes(nodeIds);
    return (
      node !== undefined &&
      others.length === 0 &&
      !isNodeAtWork(node) &&
      getImageStackItems(node).length > 1
    );
  },
  run(context) {
    if (!split.isAvailable?.(context)) return;
    // The check above has found exactly one node, so there is a first id and the cast holds.
    const parts = splitNode(context.nodeIds[0] as string, canvas.getDocument());
    if (!parts) return;
    canvas.edit(parts.changes);
    canvas.select(parts.nodeIds);
    revealNewNodes(canvas.getNodes(parts.nodeIds));
  },
};
