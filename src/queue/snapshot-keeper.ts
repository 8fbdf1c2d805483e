import type { StoreApi } from 'zustand/vanilla';
import type { QueueState } from './queue-job.ts';
import { type QueueStorage, writeSnapshot } from './queue-snapshot.ts';

/** Saves the queue after changes. The queue of a project that was never saved isn't stored. */
export function createSnapshotKeeper(store: StoreApi<QueueState>, storage: QueueStorage) {
  let hasChanged = false;

  function saveNow() {
    const queue = store.getState();
    if (hasChanged && queue.workflowId) writeSnapshot(storage, queue.workflowId, queue);
    hasChanged = false;
  }

  return {
    saveNow,

    /** Leaves the change to the next call of `saveNow`. */
    markChanged() {
      hasChanged = true;
    },

    /** Saves once after all changes of the current event, because a long queue takes long to write. */
    saveSoon() {
      hasChanged = true;
      queueMicrotask(saveNow);
    },
  };
}
