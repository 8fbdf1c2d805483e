import type { GenerationJob } from '../../db/generation-jobs.ts';

export type ActiveGenerations = ReturnType<typeof createActiveGenerations>;

/** What requests of this process are serving right now. Nobody else asks the provider about these. */
export function createActiveGenerations() {
  const activeImageGenerationJobIds = new Set<string>();
  /** By node: the request whose video the node waits for. */
  const activeVideoGenerationNodeIds = new Map<string, object>();
  const waits = new Map<string, { stop: AbortController; recall: AbortController }>();
  const isBeingServed = ({ jobId }: GenerationJob) =>
    activeImageGenerationJobIds.has(jobId) || waits.has(jobId);
  return {
    activeImageGenerationJobIds,
    activeVideoGenerationNodeIds,
    isBeingServed,
    /** Also while the request for a video is only being prepared. */
    isUnderWay: (job: GenerationJob) =>
      isBeingServed(job) ||
      activeVideoGenerationNodeIds.has(videoNodeKey(job.nodeId, job.workflowId)),

    /** Nobody waits for the node's video any more: it may be made anew, whatever becomes of that. */
    giveUpVideo: (nodeId: string, workflowId: string | undefined) =>
      activeVideoGenerationNodeIds.delete(videoNodeKey(nodeId, workflowId)),

    signalsFor(jobId: string) {
      const stop = new AbortController();
      const recall = new AbortController();
      waits.set(jobId, { stop, recall });
      return { signal: stop.signal, recall: recall.signal };
    },
    /** Keeps an order from going out; one that has gone out goes on. */
    recall: (jobId: string) => waits.get(jobId)?.recall.abort(),
    /** Ends the wait for a task that was stopped. False when no request waits for the job. */
    stop(jobId: string) {
      waits.get(jobId)?.stop.abort();
      return waits.has(jobId);
    },
    forget: (jobId: string) => waits.delete(jobId),
  };
}

export const videoNodeKey = (nodeId: string, workflowId = 'unscoped') => `${workflowId}:${nodeId}`;
