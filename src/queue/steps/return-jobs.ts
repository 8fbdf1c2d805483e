import type { QueueState } from '../queue-job.ts';
import type { RemovedJob } from './queue-event.ts';

/** The queue with the jobs of nodes that undo has brought back, each where it was. */
export function returnJobs(queue: QueueState, removed: readonly RemovedJob[]): QueueState {
  const runs = new Map(queue.runs.map((run) => [run.runId, run]));
  for (const { run } of removed) if (!runs.has(run.runId)) runs.set(run.runId, run);
  const jobs = [...queue.jobs, ...removed.map(({ job }) => job)];
  return { ...queue, jobs: jobs.toSorted((a, b) => a.order - b.order), runs: [...runs.values()] };
}
