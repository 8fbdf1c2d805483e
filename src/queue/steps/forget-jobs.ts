import { isLive, type QueueJob } from '../queue-job.ts';

const MAX_FINISHED_JOBS = 100;

const oldestOf = (jobs: readonly QueueJob[]) =>
  jobs.slice(0, Math.max(0, jobs.length - MAX_FINISHED_JOBS));

/**
 * Removes the oldest finished jobs. Unfinished runs keep all jobs, because later ones need the
 * outcome of earlier ones. Jobs that may still bring a paid result are counted apart, so that many
 * others don't push them out.
 */
export function forgetOldest(jobs: readonly QueueJob[]) {
  const liveRuns = new Set(jobs.filter(isLive).map(({ runId }) => runId));
  const finished = jobs.filter(({ runId }) => !liveRuns.has(runId));
  const { awaited = [], settled = [] } = Object.groupBy(finished, ({ mayStillCome }) =>
    mayStillCome ? 'awaited' : 'settled',
  );
  const forgotten = new Set([...oldestOf(awaited), ...oldestOf(settled)]);
  return forgotten.size > 0 ? jobs.filter((job) => !forgotten.has(job)) : jobs;
}
