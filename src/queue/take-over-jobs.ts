import type { Canvas } from '../document/store.ts';
import type { Launcher } from './launcher.ts';
import { isLive, type QueueJob } from './queue-job.ts';
import { readSnapshot } from './queue-snapshot.ts';
import type { QueueStore } from './queue-store.ts';
import { restoreQueue } from './restore-queue.ts';

interface TakeOverOptions {
  canvas: Canvas;
  queue: QueueStore;
  launcher: Launcher;
}

/**
 * Adds the jobs that a closed tab has left to the open queue, which goes on with them. They keep their ids,
 * so that nothing is ordered again. A node that this queue generates, or has generated since, needs no
 * second job, and one that was deleted needs none at all. False if the jobs belong to another project.
 */
export function takeOverJobs(left: string, { canvas, queue, launcher }: TakeOverOptions) {
  const state = queue.store.getState();
  const snapshot = readSnapshot({ getItem: () => left }, state.workflowId ?? '');
  if (!snapshot) return false;
  const restored = restoreQueue(snapshot, canvas.getState().nodes, new Date().toISOString());
  const known = new Set(state.jobs.map(({ jobId }) => jobId));
  const own = Map.groupBy(state.jobs, ({ nodeId }) => nodeId);
  const isReplaced = ({ nodeId, updatedAt = '' }: QueueJob) =>
    own.get(nodeId)?.some((job) => isLive(job) || (job.updatedAt ?? '') > updatedAt);
  const added = restored.state.jobs.filter(
    (job) => !known.has(job.jobId) && !(isLive(job) && isReplaced(job)),
  );
  const live = added.filter(isLive);
  launcher.resume(live.map(({ jobId }) => jobId));
  const jobs = [...state.jobs, ...added].toSorted((a, b) => a.order - b.order);
  const patches = live.map(({ nodeId }) => [nodeId, restored.patches.get(nodeId) ?? {}] as const);
  queue.install({ jobs, runs: [...state.runs, ...restored.state.runs] }, new Map(patches));
  queue.refresh();
  return true;
}
