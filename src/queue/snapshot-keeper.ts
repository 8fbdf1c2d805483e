import type { StoreApi } from 'zustand/vanilla';
import type { QueueState } from './queue-job.ts';
import { type QueueStorage, writeSnapshot } from './queue-snapshot.ts';

/** Writes down what has changed in the queue, once its project is saved. */
export function createSnapshotKeeper(store: StoreApi<QueueState>, storage: QueueStorage) {
  let hasChanged = false;

  function keepNow() {
    const queue = store.getState();
    if (hasChanged && queue.workflowId) writeSnapshot(storage, queue.workflowId, queue);
    hasChanged = false;
  }

  return {
    keepNow,

    /** With the next `keepNow`. */
    keepLater() {
      hasChanged = true;
    },

    /** Once for all that one event changes: of a thousand jobs it is a long text. */
    keepSoon() {
      hasChanged = true;
      queueMicrotask(keepNow);
    },
  };
}
