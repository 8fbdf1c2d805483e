import type { Canvas } from '../document/store.ts';
import { createCancelling } from './cancelling.ts';
import { followCanvas } from './follow-canvas.ts';
import { createLauncher, type Launcher } from './launcher.ts';
import type { NodeGenerator } from './node-generator.ts';
import type { QueueStorage } from './queue-snapshot.ts';
import { createQueueStore } from './queue-store.ts';
import { createRemovedNodes } from './removed-nodes.ts';
import { createRequests } from './requests.ts';

export interface PromptImprovements {
  isRunning(nodeId: string): boolean;
  subscribe(listener: () => void): () => void;
}

export type Queue = ReturnType<typeof createQueue>;

/**
 * The generation queue of the open canvas. It belongs to one project: while another is open it
 * waits in its snapshot, and goes on from there.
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
    improvements.subscribe(queue.look),
  ];

  const wasSent = (jobId: string) =>
    queue.store.getState().jobs.some((job) => job.jobId === jobId && job.isSent);

  return {
    /** To follow the jobs and runs. Within one project, a job that is gone was removed. */
    store: queue.store,

    ...createRequests(canvas, queue, afterDrawing),
    ...createCancelling({ canvas, queue, generator, removed }),

    noteLateResult: (jobId: string) => queue.handle({ kind: 'late', jobId }),

    noteSent(jobId: string) {
      if (!wasSent(jobId)) queue.handle({ kind: 'sent', jobId });
    },
    wasSent,

    /** The person has seen the history. */
    markRead: () => queue.handle({ kind: 'read' }),

    /** Whatever is still being made then no longer counts for it, nor changes what it has written. */
    close() {
      queue.close();
      launcher.close();
      for (const stop of unsubscribe) stop();
    },
  };
}
