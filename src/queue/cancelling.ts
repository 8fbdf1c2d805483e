import type { Canvas } from '../document/store.ts';
import type { NodeGenerator } from './node-generator.ts';
import { isLive, type QueueJob } from './queue-job.ts';
import type { QueueStore } from './queue-store.ts';
import type { RemovedNodes } from './removed-nodes.ts';

interface CancellingOptions {
  canvas: Canvas;
  queue: QueueStore;
  generator: NodeGenerator;
  removed: RemovedNodes;
}

/** How jobs are given up: all, those of one request, or those of one node. */
export function createCancelling({ canvas, queue, generator, removed }: CancellingOptions) {
  /** The queue forgets the jobs first, so that a result that comes back is not taken for theirs. */
  function cancel(jobs: readonly QueueJob[], variationIndex?: number) {
    const running = jobs.filter(({ status }) => status === 'running');
    canvas.notifyOnce(() => {
      queue.handle({ kind: 'cancel', jobIds: jobs.map(({ jobId }) => jobId) });
      for (const { nodeId, jobId } of running) generator.cancel(nodeId, variationIndex, jobId);
    });
  }

  return {
    /** Ends every run that is under way; without one, whatever else is left over. */
    cancelQueue() {
      removed.cancelWaiting();
      const { jobs } = queue.store.getState();
      const liveRuns = new Set(jobs.filter(isLive).map(({ runId }) => runId));
      cancel(jobs.filter(({ runId }) => liveRuns.size === 0 || liveRuns.has(runId)));
    },

    cancelQueueRun(runId: string) {
      removed.cancelWaiting(runId);
      cancel(queue.store.getState().jobs.filter((job) => job.runId === runId));
    },

    cancelQueueNode(nodeId: string, variationIndex?: number) {
      const live = queue.store
        .getState()
        .jobs.filter((job) => job.nodeId === nodeId && isLive(job));
      const variations = canvas.getNode(nodeId)?.imageVariations ?? [];
      const hasOthers = variations.some(
        ({ status }, index) => index !== variationIndex && status !== 'failed',
      );
      // With others left, what becomes of them decides about the job.
      const isWholeNode = variationIndex === undefined || !hasOthers;
      if (isWholeNode && live.length > 0) return cancel(live, variationIndex);
      for (const { jobId } of live) queue.handle({ kind: 'cancel-part', jobId });
      generator.cancel(nodeId, variationIndex);
    },
  };
}
