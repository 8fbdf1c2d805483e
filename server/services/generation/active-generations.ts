import type { GenerationJob } from '../../db/generation-jobs.ts';

export type ActiveGenerations = ReturnType<typeof createActiveGenerations>;

/** What requests of this process are serving right now. Nobody else asks the provider about these. */
export function createActiveGenerations() {
  const activeImageGenerationJobIds = new Set<string>();
  const activeVideoGenerationNodeIds = new Set<string>();
  return {
    activeImageGenerationJobIds,
    activeVideoGenerationNodeIds,
    isBeingServed: ({ type, jobId, nodeId, workflowId }: GenerationJob) =>
      type === 'image'
        ? activeImageGenerationJobIds.has(jobId)
        : activeVideoGenerationNodeIds.has(videoNodeKey(nodeId, workflowId)),
  };
}

export const videoNodeKey = (nodeId: string, workflowId = 'unscoped') => `${workflowId}:${nodeId}`;
