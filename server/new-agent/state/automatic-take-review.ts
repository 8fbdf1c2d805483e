/*
 * Returns a callback for finished generations that passes each one with a workflow and a result on
 * to the take reviews. The first call binds the recorder and the review maker, the second handles
 * one generation.
 */
import type { LiveGenerationEntry } from '../../services/generationTracker.ts';
import type { NewTakeReview, WorkflowAgentStates } from './workflow-agent-state.ts';

/** Records that a finished result hasn't been reviewed yet. */
export const createAutomaticTakeReview =
  (
    { recordTakeReview }: Pick<WorkflowAgentStates, 'recordTakeReview'>,
    makeAutomaticTakeReview: (take: {
      nodeId: string;
      resultUrl: string;
      modelId?: string;
      prompt?: string;
    }) => NewTakeReview,
  ) =>
  (generation: LiveGenerationEntry) => {
    const { workflowId, nodeId, prompt, model, providerGeneration } = generation;
    const resultUrl = generation.resultUrl || generation.resultUrls?.[0];
    // A review needs a workflow to be stored under and a result to look at, so anything else is
    // skipped.
    if (!workflowId || !resultUrl) return;
    const modelId = model || providerGeneration?.modelId;
    recordTakeReview(workflowId, makeAutomaticTakeReview({ nodeId, resultUrl, modelId, prompt }));
  };
