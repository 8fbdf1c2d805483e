import type { Canvas } from '../document/store.ts';
import { createCancelling } from './cancelling.ts';
import { followCanvas } from './follow-canvas.ts';
import { createLauncher, type Launcher } from './launcher.ts';
import type { NodeGenerator } from './node-generator.ts';
import type { QueueStorage } from './queue-snapshot.ts';
import { createQueueStore } from './queue-store.ts';
import { createRemovedNodes } from './removed-nodes.ts';
import { createRequests } from './requests.ts';

interface PromptImprovements {
  isRunning(nodeId: string): boolean;
  subscribe(listener: () => void): () => void;
}

export type Queue = ReturnType<typeof createQueue>;

/**
 * Creates the generation queue of a window. Each project has its own jobs: they are saved when
 * another project opens, and continue when theirs is opened again.
 */
export function createQueue(
  canvas: Canvas,
  generator: NodeGenerator,
  improvements: PromptImprovements,
  storage: QueueStorage,
  afterDrawing: (work: () => void) => void = setTimeout,
) {
  const queue = createQueueStore({
    canvas,
    storage,
    isPromptBeingImproved: improvements.isRunning,
    onStep: () => launcher.launch(),
  });
  const launcher: Launcher = createLauncher({ canvas, queue, generator, afterDrawing });
  const removed = createRemovedNodes(canvas, generator);
  const unsubscribe = [
    followCanvas({ canvas, queue, launcher, removed, storage }),
    improvements.subscribe(queue.refresh),
  ];

  const wasSent = (jobId: string) =>
    queue.store.getState().jobs.some((job) => job.jobId === jobId && job.isSent);

  return {
    /** The jobs and runs. */
    store: queue.store,

    ...createRequests(canvas, queue, afterDrawing),
    ...createCancelling({ canvas, queue, generator, removed }),

    noteLateResult: (jobId: string) => queue.handle({ kind: 'late', jobId }),

    noteSent(jobId: string) {
      if (!wasSent(jobId)) queue.handle({ kind: 'sent', jobId });
    },
    wasSent,

    /** Marks all finished jobs as seen by the person. */
    markRead: () => queue.handle({ kind: 'read' }),

    /** Saves the queue and stops it. Generations that are still running no longer change it. */
    close() {
      queue.close();
      launcher.close();
      for (const stop of unsubscribe) stop();
    },
  };
}
