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

/** The ways to cancel jobs: all of them, those of one request, or those of one node. */
export function createCancelling({ canvas, queue, generator, removed }: CancellingOptions) {
  /** Marks the jobs as cancelled before their runs stop, so that no late result counts as theirs. */
  function cancel(jobs: readonly QueueJob[], variationIndex?: number) {
    const running = jobs.filter(({ status }) => status === 'running');
    canvas.notifyOnce(() => {
      queue.handle({ kind: 'cancel', jobIds: jobs.map(({ jobId }) => jobId) });
      for (const { nodeId, jobId } of running)
        generator.handleCancelGeneration(nodeId, variationIndex, jobId);
    });
  }

  return {
    /** Cancels all unfinished runs. When there are none, it cancels jobs that are blocked. */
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
      // While other variations are being made, the job goes on.
      const isWholeNode = variationIndex === undefined || !hasOthers;
      if (isWholeNode && live.length > 0) return cancel(live, variationIndex);
      for (const { jobId } of live) queue.handle({ kind: 'cancel-part', jobId });
      generator.handleCancelGeneration(nodeId, variationIndex);
    },
  };
}
