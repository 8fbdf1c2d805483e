/*
 * Records a take review for a generation that has a result. The outer function binds the store and
 * the maker of reviews; the inner one takes one generation at a time.
 */
import type {
  NewTakeReview,
  WorkflowAgentStates,
} from '../new-agent/state/workflow-agent-state.ts';
import type { LiveGenerationEntry } from './generationTracker.ts';

/** Notes for the assistant that nobody has looked at a finished result yet. */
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
    // Without a workflow there is no place for the review, and without a result nothing to look
    // at.
    if (!workflowId || !resultUrl) return;
    const modelId = model || providerGeneration?.modelId;
    recordTakeReview(workflowId, makeAutomaticTakeReview({ nodeId, resultUrl, modelId, prompt }));
  };
