import type { NodePatch } from '../../shared/workflow-node.ts';
import { type NodeUpdate, patchOf } from '../document/document.ts';
import type { Canvas } from '../document/store.ts';

/**
 * Changes a node in every state that undo remembers. What depends on the node, such as a result that
 * comes after those it has, has to be told for each: it may hold other pictures there.
 */
export type ChangeNode = (id: string, update: NodeUpdate) => void;

/** A success ends an earlier failure, unless it brings word of one itself. */
const NO_FAILURE: NodePatch = { errorMessage: undefined, generationErrorDetails: undefined };

/** The one way in which a generation changes its node. */
export const createNodeChanges =
  (canvas: Canvas): ChangeNode =>
  (id, update) => {
    const settled = { generationSettledAt: Date.now(), generationJobId: undefined };
    canvas.amend({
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
