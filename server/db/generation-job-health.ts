/*
 * Sorts unfinished jobs into groups that point to trouble, and returns them with counts, the
 * thresholds used and the time of the check. Each job first gets an age and an idle time measured
 * against one shared clock value. The groups then filter the same list independently, so that one
 * job can appear in several of them. Shared provider tasks arrive already grouped and are only
 * reshaped.
 */
import type { SQLOutputValue } from 'node:sqlite';
import type { GenerationJob } from './generation-job.ts';

export interface HealthThresholds {
  now?: Date | number;
  orphanThresholdMs?: number;
  staleRecoveryThresholdMs?: number;
}

const SUCCESS_STATES = ['complete', 'completed', 'done', 'success', 'succeeded'];

/** Lists jobs that seem to be stuck, without changing them. */
export function healthReport(
  unfinished: GenerationJob[],
  sharedTasks: Record<string, SQLOutputValue>[],
  {
    now = Date.now(),
    orphanThresholdMs = 10 * 60_000,
    staleRecoveryThresholdMs = 24 * 60 * 60_000,
  }: HealthThresholds,
) {
  const checkedAt = new Date(now);
  // A time in the future counts as 0 ms. One that can't be parsed gives NaN, which fails both >=
  // tests below, so that such a job isn't reported for its age.
  const since = (time: string) => Math.max(0, checkedAt.getTime() - Date.parse(time));
  const jobs = unfinished.map((job) => ({
    job,
    ageMs: since(job.startedAt ?? job.createdAt),
    idleMs: since(job.updatedAt),
  }));
  type Aged = (typeof jobs)[number];
  const report = (isMeant: (aged: Aged) => boolean) => jobs.filter(isMeant).map(describe);

  // With the default of 10 minutes, a job that started 11 minutes ago without a provider task is
  // listed, however recently it was updated.
  const orphanedJobs = report(
    ({ job, ageMs }) => !job.providerTaskId && ageMs >= orphanThresholdMs,
  );
  const staleRecoveries = report(
    ({ job, ageMs }) => Boolean(job.providerTaskId) && ageMs >= staleRecoveryThresholdMs,
  );
  const providerSuccessfulButNotAttached = report(
    ({ job }) =>
      SUCCESS_STATES.includes((job.providerState ?? '').toLowerCase()) &&
      !job.resultUrl &&
      job.resultUrls.length === 0,
  );
  // A group without a provider loses the key altogether instead of reporting null.
  const duplicateProviderTaskIds = sharedTasks.map(({ providerId, ...task }) =>
    providerId ? { providerId, ...task } : task,
  );

  return {
    checkedAt: checkedAt.toISOString(),
    thresholds: { orphanThresholdMs, staleRecoveryThresholdMs },
    counts: {
      unfinished: unfinished.length,
      orphaned: orphanedJobs.length,
      duplicateProviderTaskIds: duplicateProviderTaskIds.length,
      staleRecoveries: staleRecoveries.length,
      providerSuccessfulButNotAttached: providerSuccessfulButNotAttached.length,
    },
    orphanedJobs,
    duplicateProviderTaskIds,
    staleRecoveries,
    providerSuccessfulButNotAttached,
  };

  function describe({ job, ageMs, idleMs }: Aged) {
    const { jobId, workflowId, nodeId, providerId, providerTaskId, providerState } = job;
    const { status, startedAt, updatedAt } = job;
    return {
      jobId,
      workflowId,
      nodeId,
      providerId,
      providerTaskId,
      providerState,
      status,
      startedAt,
      updatedAt,
      ageMs,
      idleMs,
    };
  }
}
