import { createStore } from 'zustand/vanilla';
import type { NodePatch } from '../../shared/workflow-node.ts';
import type { Canvas } from '../document/store.ts';
import { patchNodes } from './patch-nodes.ts';
import type { QueueAddition } from './plan-request.ts';
import { createPlannedInputs } from './planned-inputs.ts';
import { EMPTY_QUEUE, type QueueJob, type QueueState } from './queue-job.ts';
import { createStepLog } from './queue-log.ts';
import type { QueueStorage } from './queue-snapshot.ts';
import { createSnapshotKeeper } from './snapshot-keeper.ts';
import { advanceQueue } from './steps/advance-queue.ts';
import type { QueueEvent } from './steps/queue-event.ts';

interface QueueStoreOptions {
  canvas: Canvas;
  storage: QueueStorage;
  isPromptBeingImproved(nodeId: string): boolean;
  /** Called after each change. Jobs may have the status "running" now. */
  onStep(): void;
}

export type QueueStore = ReturnType<typeof createQueueStore>;

/** The jobs and runs. They change only through events, which also update the nodes and the snapshot. */
export function createQueueStore(options: QueueStoreOptions) {
  const { canvas, storage, isPromptBeingImproved, onStep } = options;
  const store = createStore<QueueState>(() => ({
    ...EMPTY_QUEUE,
    workflowId: canvas.getState().workflowId,
  }));
  const snapshot = createSnapshotKeeper(store, storage);
  const logStep = createStepLog(canvas.getNode);
  const planned = createPlannedInputs();
  const nodesFor = (job: QueueJob) => planned.nodesFor(job, canvas.getNodeIndex());
  let isAdding = false;
  let isClosed = false;

  function install(state: QueueState, patches: ReadonlyMap<string, NodePatch>) {
    const before = store.getState();
    if (state !== before) {
      planned.follow(state.jobs, canvas.getNodeIndex());
      store.setState({ ...state, workflowId: before.workflowId }, true);
      if (isAdding) snapshot.markChanged();
      else snapshot.saveSoon();
    }
    patchNodes(canvas, patches);
    onStep();
  }

  function handle(event: QueueEvent) {
    if (isClosed) return;
    const before = store.getState();
    const step = advanceQueue(before, event, {
      nodes: canvas.getState().nodes,
      now: new Date().toISOString(),
      isPromptBeingImproved,
      nodesFor,
    });
    logStep(before, step);
    install(step.state, step.patches);
  }

  return {
    store,
    snapshot,
    install,
    handle,
    /** The nodes with which the job is ordered. */
    nodesFor,

    /** Adds jobs without starting or saving them. The caller does both afterwards. */
    add(addition: QueueAddition) {
      isAdding = true;
      handle({ kind: 'add', ...addition });
      isAdding = false;
    },

    /** Updates the queue after a change of the canvas or of a prompt improvement. */
    refresh() {
      if (!isAdding && store.getState().jobs.length > 0) handle({ kind: 'refresh' });
    },

    close() {
      snapshot.saveNow();
      isClosed = true;
    },
  };
}
