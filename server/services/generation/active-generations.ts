import { isDeepStrictEqual } from 'node:util';
import { withoutTimeStamp } from '../../../shared/library-url.ts';
import { orderIdOf } from '../../../shared/variation-jobs.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import type { LivingProcesses } from '../../utils/living-processes.ts';
import type { SentRequest } from './node-run.ts';

export type ActiveGenerations = ReturnType<typeof createActiveGenerations>;

/** The generations whose requests this process is serving now. Recovery leaves them alone. */
export function createActiveGenerations(processes: LivingProcesses) {
  const activeImageGenerationJobIds = new Set<string>();
  /** The request whose video a node waits for, by node. */
  const activeVideoGenerationNodeIds = new Map<string, object>();
  /** The requests for pictures that are being served, without their ids, by job. */
  const imageRequests = new Map<string, object>();
  const waits = new Map<string, { stop: AbortController; cancel: AbortController }>();
  const hasOpenRequest = ({ jobId }: GenerationJob) =>
    activeImageGenerationJobIds.has(jobId) || waits.has(jobId);
  return {
    activeImageGenerationJobIds,
    activeVideoGenerationNodeIds,
    hasOpenRequest,
    /** The name of this process, which is stored with its jobs. */
    process: processes.own,
    /** Whether another backend that works on the same library is still running the job. */
    isElsewhere: ({ metadata: { process } }: GenerationJob) =>
      typeof process === 'string' && process !== processes.own && processes.isRunning(process),
    /**
     * Whether a request is working on the job, including a video request that is still being
     * prepared.
     */
    isUnderWay: (job: GenerationJob) =>
      hasOpenRequest(job) ||
      activeVideoGenerationNodeIds.has(videoNodeKey(job.nodeId, job.workflowId)),

    /**
     * Forgets the video that a node waits for, so that a new one can be requested even while the
     * old one is still being made.
     */
    forgetVideo: (nodeId: string, workflowId: string | undefined) =>
      activeVideoGenerationNodeIds.delete(videoNodeKey(nodeId, workflowId)),

    /**
     * Notes a request for a picture. Answers false if another order has asked for exactly the same and is
     * still being served, as when somebody presses the button in two windows at once.
     */
    beginImage({ jobId, runId, ...sent }: SentRequest) {
      if (!jobId || !sent.nodeId) return true;
      const inputs = [sent.imageBase64].flat().map((input = '') => withoutTimeStamp(input));
      const asked = { ...sent, imageBase64: inputs };
      const isOrdered = [...imageRequests].some(
        ([other, known]) =>
          orderIdOf(other) !== orderIdOf(jobId) && isDeepStrictEqual(known, asked),
      );
      if (!isOrdered) imageRequests.set(jobId, asked);
      return !isOrdered;
    },
    /** Lets the same picture be ordered again. */
    forgetImage: (jobId: string) => imageRequests.delete(jobId),

    signalsFor(jobId: string) {
      const stop = new AbortController();
      const cancel = new AbortController();
      waits.set(jobId, { stop, cancel });
      return { signal: stop.signal, cancelSignal: cancel.signal };
    },
    /** Cancels an order if it has not been sent yet. One that has been sent continues. */
    cancelUnsent: (jobId: string) => waits.get(jobId)?.cancel.abort(),
    /** Ends the wait for a cancelled task. False when no request is waiting for the job. */
    stop(jobId: string) {
      waits.get(jobId)?.stop.abort();
      return waits.has(jobId);
    },
    forget: (jobId: string) => waits.delete(jobId),
  };
}

export const videoNodeKey = (nodeId: string, workflowId = 'unscoped') => `${workflowId}:${nodeId}`;
