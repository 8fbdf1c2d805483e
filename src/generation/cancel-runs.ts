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
import type { ChangeNode } from './node-changes.ts';
import { addKeptResults } from './recovered-result.ts';
import { hasSameResults, stateAfterCancel } from './state-after-cancel.ts';

export interface RunCancellingDependencies {
  canvas: Canvas;
  changeNode: ChangeNode;
  /** Answers with the results that were already there, if some were. */
  cancelGeneration(order: {
    nodeId: string;
    workflowId: string;
    jobId: string;
  }): Promise<{ kept?: GenerationStatusResponse }>;
  onResults(nodeId: string): void;
}

/** Ends runs before they have come to their own end. */
export function createRunCancelling(
  runs: ActiveRuns,
  { canvas, changeNode, cancelGeneration, onResults }: RunCancellingDependencies,
) {
  /** What can't be stopped any more is paid for, and comes into the media history. */
  async function giveUp(nodeId: string, jobId: string | undefined) {
    const { workflowId, openings } = canvas.getState();
    if (!jobId || !workflowId) return;
    try {
      const { kept } = await cancelGeneration({ nodeId, workflowId, jobId });
      const node = canvas.getNode(nodeId);
      const isSame = canvas.getState().openings === openings;
      if (!kept || !isSame || !node || isNodeAtWork(node)) return;
      changeNode(nodeId, (latest) => addKeptResults(latest, kept));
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
    giveUp(node.id, node.generationJobId && variationJobId(node.generationJobId, variation + 1));
    changeNode(node.id, (state) => ({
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
    /** With the id of the order, when the node may not know it yet. */
    cancel(nodeId: string, variation?: number, jobId?: string) {
      const own = runs.of(nodeId);
      const node = canvas.getNode(nodeId);
      if (!node) return;
      if (variation !== undefined && node.imageVariations?.[variation]?.status === 'generating') {
        cancelVariation(node, variation, own);
        return;
      }
      if (own) runs.cancel(own);
      giveUp(nodeId, jobId ?? node.generationJobId);
      changeNode(nodeId, stateAfterCancel(own?.run.node));
      if (own && !hasSameResults(node, own.run.node)) onResults(nodeId);
    },

    /**
     * The node is deleted, but undo may bring it back: what becomes of an order that has gone out is
     * written all the same.
     */
    abandon(nodeId: string, jobId: string) {
      const own = runs.of(nodeId);
      if (own?.run.latest().generationCancelable) {
        runs.cancel(own);
        changeNode(nodeId, stateAfterCancel(own.run.node));
      }
      giveUp(nodeId, jobId);
    },
  };
}
