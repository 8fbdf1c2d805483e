import { clampIndex } from '../../shared/clamp.ts';
import { messageOf } from '../../shared/failure.ts';
import type { GenerationStatusResponse } from '../../shared/generation-answers.ts';
import { variationJobId } from '../../shared/variation-jobs.ts';
import {
  type ImageVariation,
  isNodeAtWork,
  type WorkflowNode,
} from '../../shared/workflow-node.ts';
import { restingStatus } from '../document/results/state-without-run.ts';
import type { Canvas } from '../document/store.ts';
import type { ActiveRun, ActiveRuns } from './active-runs.ts';
import type { UpdateNode } from './node-changes.ts';
import { addKeptResults } from './recovered-result.ts';
import { hasSameResults, stateAfterCancel } from './state-after-cancel.ts';

export interface RunCancellingDependencies {
  canvas: Canvas;
  updateNode: UpdateNode;
  /** Cancels an order, and returns the results that had already arrived. */
  cancelGeneration(order: {
    nodeId: string;
    workflowId: string;
    jobId: string;
  }): Promise<{ kept?: GenerationStatusResponse }>;
  onResults(nodeId: string): void;
}

/** Creates the functions that cancel runs. */
export function createRunCancelling(
  runs: ActiveRuns,
  { canvas, updateNode, cancelGeneration, onResults }: RunCancellingDependencies,
) {
  /**
   * Cancels an order at the backend, and adds results that had already arrived to the node. If it
   * is too late to cancel, the result is paid for and goes into the media history.
   */
  async function cancelOrder(nodeId: string, jobId: string | undefined) {
    const { workflowId, openings } = canvas.getState();
    if (!jobId || !workflowId) return;
    try {
      const { kept } = await cancelGeneration({ nodeId, workflowId, jobId });
      const node = canvas.getNode(nodeId);
      const isSame = canvas.getState().openings === openings;
      if (!kept || !isSame || !node || isNodeAtWork(node)) return;
      updateNode(nodeId, (latest) => addKeptResults(latest, kept));
      onResults(nodeId);
    } catch (error) {
      console.warn('[Generation] The order could not be cancelled:', messageOf(error));
    }
  }

  function cancelVariation(node: WorkflowNode, variation: number, own?: ActiveRun) {
    own?.stoppedVariations.add(variation);
    const stopped: ImageVariation = { status: 'failed', cancelled: true };
    const slots = node.imageVariations?.with(variation, stopped) ?? [];
    const isGenerating = slots.some(({ status }) => status === 'generating');
    if (own && !isGenerating) runs.cancel(own);
    cancelOrder(
      node.id,
      node.generationJobId && variationJobId(node.generationJobId, variation + 1),
    );
    updateNode(node.id, (state) => ({
      status: isGenerating ? 'loading' : restingStatus(state),
      generationCancelable: isGenerating ? node.generationCancelable : undefined,
      ...(state.imageVariations && {
        imageVariations: slots,
        carouselIndex: clampIndex(state.carouselIndex, slots.length),
      }),
    }));
    if (!isGenerating && slots.some(({ url }) => url)) onResults(node.id);
  }

  return {
    /** Cancels a node's run, or one of its variations. A job that has just started passes its id. */
    handleCancelGeneration(nodeId: string, variation?: number, jobId?: string) {
      const own = runs.of(nodeId);
      const node = canvas.getNode(nodeId);
      if (!node) return;
      if (variation !== undefined && node.imageVariations?.[variation]?.status === 'generating') {
        cancelVariation(node, variation, own);
        return;
      }
      if (own) runs.cancel(own);
      cancelOrder(nodeId, jobId ?? node.generationJobId);
      updateNode(nodeId, stateAfterCancel(own?.run.node));
      if (own && !hasSameResults(node, own.run.node)) onResults(nodeId);
    },

    /**
     * Cancels the generation of a deleted node. If its order was already sent, the outcome is still
     * written, because undo can bring the node back.
     */
    abandon(nodeId: string, jobId: string) {
      const own = runs.of(nodeId);
      if (own?.run.latest().generationCancelable) {
        runs.cancel(own);
        updateNode(nodeId, stateAfterCancel(own.run.node));
      }
      cancelOrder(nodeId, jobId);
    },
  };
}
