import type { QueueState } from '../queue-job.ts';
import type { RemovedJob } from './queue-event.ts';

/** Puts the jobs of nodes that undo has brought back into their old places in the queue. */
export function returnJobs(queue: QueueState, removed: readonly RemovedJob[]): QueueState {
  const runs = new Map(queue.runs.map((run) => [run.runId, run]));
  for (const { run } of removed) if (!runs.has(run.runId)) runs.set(run.runId, run);
  const jobs = [...queue.jobs, ...removed.map(({ job }) => job)];
  return { ...queue, jobs: jobs.toSorted((a, b) => a.order - b.order), runs: [...runs.values()] };
}
