/*
 * Sends one request for each picture slot, all at the same time, and merges the answers into one
 * change for the node. `generateOne` deals with the errors of its own request, so a failed
 * variation doesn't stop the others. After the last answer, `settle` reads the slots: the node
 * stays loading while one is still generating, and otherwise ends as cancelled, failed or
 * successful.
 */
import { clampIndex } from '../../shared/clamp.ts';
import { Failure, messageOf } from '../../shared/failure.ts';
import { GENERATION_CANCELLED, type GenerationResult } from '../../shared/generation-answers.ts';
import type { ImageGenerationRequest } from '../../shared/generation-requests.ts';
import { variationJobId } from '../../shared/variation-jobs.ts';
import type { NodePatch, WorkflowNode } from '../../shared/workflow-node.ts';
import type { NodeUpdate } from '../document/document.ts';
import { isAnswerLost, isCancelled, pendingPatch } from './answers.ts';
import { describeFailedVariations } from './image-outcome.ts';
import { describeFailure } from './node-failure.ts';
import { inputsBefore, type NodeRun } from './node-run.ts';
import { createVariationSlots, urlsOf } from './variation-slots.ts';

/** Sends the node's image request with additional fields, such as the job id of one variation. */
export type RequestImageGeneration = (
  extra: Partial<ImageGenerationRequest>,
) => Promise<GenerationResult>;

/** Generates each picture in a separate request. */
export async function generateVariations(
  run: NodeRun,
  count: number,
  requestImages: RequestImageGeneration,
): Promise<NodeUpdate> {
  const { runId, jobId, node } = run;
  const slots = createVariationSlots(run, count);
  const pending: GenerationResult[] = [];
  const failures: NodePatch[] = [];

  async function generateOne(index: number) {
    if (!run.isCurrent() || slots.isStopped(index)) return;
    try {
      // Job numbers start at 1, so slot 0 gets number 1. `cancelVariation` counts the same way,
      // which is how cancelling a slot reaches its own order. All requests share one run id, the
      // job id if the run has none.
      const answer = await requestImages({
        variations: 1,
        runId: runId ?? jobId,
        jobId: variationJobId(jobId, index + 1),
      });
      // An answer for a slot that was stopped meanwhile is dropped.
      if (slots.isStopped(index)) return;
      if (answer.status === 'pending') {
        // The slot is neither filled nor failed, so it still counts as generating, which `settle`
        // relies on.
        pending.push(answer);
        return;
      }
      slots.fill(index, answer);
    } catch (error) {
      if (isCancelled(error)) {
        slots.cancel(index);
        return slots.show();
      }
      console.error('[Generation] A variation failed:', messageOf(error));
      if (isAnswerLost(error)) {
        // Nothing is known about the start of this order, so this entry leaves the node's start
        // time alone.
        pending.push({ status: 'pending' });
        return;
      }
      slots.fail(index);
      failures.push(describeFailure(node, error, { instanceId: jobId, runId, jobId }));
    }
    slots.show();
  }

  slots.show();
  await Promise.all(slots.current().map((_, index) => generateOne(index)));
  return settle(slots, pending, failures, node);
}

/** The change to the node after all requests have been answered. */
function settle(
  slots: ReturnType<typeof createVariationSlots>,
  pending: readonly GenerationResult[],
  failures: readonly NodePatch[],
  before: WorkflowNode,
): NodeUpdate {
  const settled = slots.current();
  if (settled.some(({ status }) => status === 'generating')) {
    // Pictures that have arrived are added already. The pending patch follows them so that its
    // loading status stands.
    return (latest) => ({
      ...slots.addMade(latest),
      ...pendingPatch(pending),
      ...(slots.areShown(latest) && { imageVariations: settled }),
    });
  }
  if (settled.every(({ cancelled }) => cancelled)) throw new Failure(GENERATION_CANCELLED);
  const made = urlsOf(settled).length;
  if (made === 0) {
    // The first failure to arrive, not that of the first slot, overrides the general message where
    // it has the same fields.
    return {
      status: 'error',
      ...inputsBefore(before),
      imageVariations: undefined,
      errorMessage: 'All variation generations failed',
      ...failures[0],
    };
  }
  return (latest) => {
    // Slots stay only if one was cancelled and the node still shows them. With three of four made
    // and one cancelled, all four remain, and the carousel index is fitted to four. If nothing
    // failed besides, `failures[0]` is undefined.
    const keepsSlots = slots.areShown(latest) && settled.some(({ cancelled }) => cancelled);
    return {
      ...slots.addMade(latest),
      status: 'success',
      imageVariations: keepsSlots ? settled : undefined,
      ...(keepsSlots && { carouselIndex: clampIndex(latest.carouselIndex, settled.length) }),
      ...(made < settled.length && describeFailedVariations(failures[0])),
    };
  };
}
