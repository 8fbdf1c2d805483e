import { isLive, type QueueJob, type QueueRun, type QueueState } from './queue-job.ts';

const KEY = 'morlavex.queue.runtime.v1';
const VERSION = 1;

/** The saved queue of a project, from which it continues when the project is opened again. */
export interface DurableQueueSnapshot {
  version: typeof VERSION;
  workflowId: string;
  updatedAt: string;
  queue: readonly QueueJob[];
  queueRuns: readonly QueueRun[];
}

export type QueueStorage = Pick<Storage, 'getItem' | 'setItem' | 'removeItem'>;

const keyOf = (workflowId: string) => `${KEY}:${workflowId}`;

export function writeSnapshot(storage: QueueStorage, workflowId: string, queue: QueueState) {
  try {
    if (queue.jobs.length === 0) storage.removeItem(keyOf(workflowId));
    else storage.setItem(keyOf(workflowId), textOf(workflowId, queue));
  } catch (error) {
    console.warn('[Queue Debug] failed to persist durable queue snapshot:', error);
  }
}

/** The snapshot as JSON with one job per line, because the shell stores only the changed lines. */
function textOf(workflowId: string, { jobs, runs }: QueueState) {
  const snapshot: Omit<DurableQueueSnapshot, 'queue'> = {
    version: VERSION,
    workflowId,
    updatedAt: new Date().toISOString(),
    queueRuns: runs,
  };
  const head = JSON.stringify(snapshot).slice(0, -1);
  return `${head},"queue":[\n${jobs.map(lineOf).join(',\n')}\n]}`;
}

const lines = new WeakMap<QueueJob, string>();

function lineOf(job: QueueJob) {
  let line = lines.get(job);
  if (!line) {
    // Finished jobs need neither, and there are many of them.
    const kept = isLive(job) ? job : { ...job, inputSignature: '', settings: undefined };
    line = JSON.stringify(kept);
    lines.set(job, line);
  }
  return line;
}

export const removeSnapshot = (storage: QueueStorage, workflowId: string) =>
  writeSnapshot(storage, workflowId, { jobs: [], runs: [] });

export function readSnapshot(storage: Pick<QueueStorage, 'getItem'>, workflowId: string) {
  try {
    const snapshot = JSON.parse(storage.getItem(keyOf(workflowId)) ?? 'null');
    const counts =
      snapshot?.version === VERSION &&
      snapshot.workflowId === workflowId &&
      Array.isArray(snapshot.queue);
    return counts ? (snapshot as DurableQueueSnapshot) : undefined;
  } catch {
    return undefined;
  }
}
