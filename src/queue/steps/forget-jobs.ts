import { isLive, type QueueJob } from '../queue-job.ts';

const MAX_FINISHED_JOBS = 100;

/**
 * Removes the oldest finished jobs. Unfinished runs keep all jobs, because later ones need the
 * outcome of earlier ones.
 */
export function forgetOldest(jobs: readonly QueueJob[]) {
  const liveRuns = new Set(jobs.filter(isLive).map(({ runId }) => runId));
  const finished = jobs.filter(({ runId }) => !liveRuns.has(runId));
  const forgotten = new Set(finished.slice(0, Math.max(0, finished.length - MAX_FINISHED_JOBS)));
  return forgotten.size > 0 ? jobs.filter((job) => !forgotten.has(job)) : jobs;
}
