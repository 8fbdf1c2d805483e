import type { NodePatch } from '../../shared/workflow-node.ts';
import { type NodeUpdate, patchOf } from '../document/document.ts';
import type { Canvas } from '../document/store.ts';

/**
 * Changes a node on the canvas and in its undo history. A change that depends on the node, such as
 * one that adds a result, must be a function, because the node can have other results in the
 * history.
 */
export type UpdateNode = (id: string, update: NodeUpdate) => void;

/** A success clears the earlier error, unless the change contains an error itself. */
const NO_FAILURE: NodePatch = { errorMessage: undefined, generationErrorDetails: undefined };

/** Creates the function through which generations change their nodes. */
export const createNodeChanges =
  (canvas: Canvas): UpdateNode =>
  (id, update) => {
    const settled = { generationSettledAt: Date.now(), generationJobId: undefined };
    canvas.changeWithoutUndo({
      kind: 'patch',
      id,
      patch(node) {
        const patch = patchOf(update, node);
        const isSettled = patch.status && patch.status !== 'loading' && patch.status !== 'queued';
        return {
          ...(patch.status === 'success' && NO_FAILURE),
          ...patch,
          ...(isSettled && settled),
        };
      },
    });
  };
