import type { WorkflowNode } from '../../shared/workflow-node.ts';
import type { Canvas, CanvasState } from '../document/store.ts';
import type { Launcher } from './launcher.ts';
import { EMPTY_QUEUE, isLive } from './queue-job.ts';
import { logQueue } from './queue-log.ts';
import { type QueueStorage, readSnapshot, removeSnapshot } from './queue-snapshot.ts';
import type { QueueStore } from './queue-store.ts';
import { findRemovedNodes, type RemovedNodes } from './removed-nodes.ts';
import { restoreQueue } from './restore-queue.ts';

interface FollowOptions {
  canvas: Canvas;
  queue: QueueStore;
  launcher: Launcher;
  removed: RemovedNodes;
  storage: QueueStorage;
}

/** Loads the queue of each project that opens, and removes the jobs of deleted nodes. */
export function followCanvas({ canvas, queue, launcher, removed, storage }: FollowOptions) {
  const { store, snapshot } = queue;
  let { openings } = canvas.getState();

  /** Empties the queue for another project. The jobs of the previous project stay in its snapshot. */
  function openProject({ workflowId }: CanvasState) {
    snapshot.saveNow();
    launcher.reset();
    removed.clear();
    store.setState({ ...EMPTY_QUEUE, workflowId }, true);
  }

  function restore() {
    const { nodes, workflowId } = canvas.getState();
    const kept = workflowId ? readSnapshot(storage, workflowId) : undefined;
    const { state, patches } = restoreQueue(kept, nodes, new Date().toISOString());
    launcher.resume(state.jobs.filter(isLive).map(({ jobId }) => jobId));
    if (state.jobs.length > 0) logQueue('recovery:queue-hydrated', { jobs: state.jobs.length });
    if (kept || patches.size > 0) queue.install(state, patches);
    queue.refresh();
    // Not earlier: what is queued is generated as it was ordered.
    canvas.settle();
  }

  /** Moves the snapshot when the project gets an id, by its first save or by "Save as". */
  function renameProject(workflowId: string | undefined) {
    const before = store.getState().workflowId;
    if (before) removeSnapshot(storage, before);
    store.setState({ workflowId });
    snapshot.saveSoon();
  }

  function followNodes(nodes: readonly WorkflowNode[], before: readonly WorkflowNode[]) {
    const gone = findRemovedNodes(before, nodes);
    if (gone.length > 0) removed.remember(gone, store.getState());
    const returned = removed.takeReturnedJobs(nodes, store.getState());
    if (returned.length > 0) queue.handle({ kind: 'return', jobs: returned });
    queue.refresh();
  }

  return canvas.subscribe((state, before) => {
    if (state.openings !== openings) {
      openings = state.openings;
      openProject(state);
      // Right after a canvas opens, its unsaved draft is restored. The queue needs those nodes.
      queueMicrotask(() => state.openings === openings && restore());
      return;
    }
    if (state.workflowId !== store.getState().workflowId) renameProject(state.workflowId);
    if (state.nodes !== before.nodes) followNodes(state.nodes, before.nodes);
  });
}
