import { isLive, type QueueJob } from '../queue-job.ts';

const MAX_FINISHED_JOBS = 100;

/** Runs that are under way keep all their jobs: later ones look at what became of the earlier. */
export function forgetOldest(jobs: readonly QueueJob[]) {
  const liveRuns = new Set(jobs.filter(isLive).map(({ runId }) => runId));
  const finished = jobs.filter(({ runId }) => !liveRuns.has(runId));
  const forgotten = new Set(finished.slice(0, Math.max(0, finished.length - MAX_FINISHED_JOBS)));
  return forgotten.size > 0 ? jobs.filter((job) => !forgotten.has(job)) : jobs;
}
