import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import { type NodeUpdate, patchOf } from '../document/document.ts';
import { resultUrlsOf } from '../document/results/image-results.ts';
import { wordsOfShown } from '../document/results/shown-picture.ts';
import type { Canvas } from '../document/store.ts';

/**
 * Changes a node on the canvas and in its undo history. A change that depends on the node, such as
 * one that adds a result, must be a function, because the node can have other results in the
 * history.
 */
export type UpdateNode = (id: string, update: NodeUpdate) => void;

/** A success clears the earlier error, unless the change contains an error itself. */
const NO_FAILURE: NodePatch = { errorMessage: undefined, generationErrorDetails: undefined };

/** Whether undo would change the words to those from which the shown result was made. */
const hasOwnResult = (remembered: WorkflowNode, present: WorkflowNode | undefined) =>
  present !== undefined &&
  remembered.prompt !== present.prompt &&
  remembered.prompt === wordsOfShown(remembered) &&
  resultUrlsOf(remembered).length > 0;

const shownResultOf = ({
  carouselIndex,
  resultUrl,
  resultAspectRatio,
  firstFrame,
  lastFrame,
}: WorkflowNode): NodePatch => ({
  carouselIndex,
  resultUrl,
  resultAspectRatio,
  firstFrame,
  lastFrame,
});

/** Creates the function through which generations change their nodes. */
export const createNodeChanges =
  (canvas: Canvas): UpdateNode =>
  (id, update) => {
    const settled = { generationSettledAt: Date.now(), generationJobId: undefined };
    const present = canvas.getNode(id);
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
          // Undoing a correction also brings back the earlier picture. The new one stays behind it.
          ...(hasOwnResult(node, present) && shownResultOf(node)),
        };
      },
    });
  };
