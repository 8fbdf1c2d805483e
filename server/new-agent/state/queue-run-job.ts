/*
 * Works out what to tell about one node of a queue run from two sources: the job in the window's
 * queue and the generation attempts in the database. findQueueJob picks the queue's entry and
 * describeJob combines it with the attempts into a status, results and an error. Attempts outweigh
 * the queue's status, unless the queue has cancelled or blocked the job.
 */
import { sentenceOf } from '../../../shared/failure-text.ts';
import { tellGenerationError } from '../../../shared/generation-error.ts';
import { orderIdOf, variationNumber } from '../../../shared/variation-jobs.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import type { LedgerJob } from './workflow-agent-state-types.ts';

/**
 * The list serves both the type and the check at runtime that turns an unknown status into
 * "queued".
 */
const JOB_STATUSES = ['queued', 'running', 'succeeded', 'failed', 'blocked', 'cancelled'] as const;
export type JobStatus = (typeof JOB_STATUSES)[number];

/** The state of one node in a queue run. */
export interface QueueRunJob {
  jobId: string;
  nodeId: string;
  status: JobStatus;
  expectedGenerationCount?: number;
  /** Set when fewer generations were started than the queue had planned. */
  incompleteAttempts?: true;
  held?: true;
  generationJobIds?: string[];
  resultUrls?: string[];
  /**
   * Set together with resultsTruncated: the number before the list was cut. For 20 results, 16 are
   * listed and this is 20.
   */
  resultCount?: number;
  resultsTruncated?: true;
  error?: string;
}

const MOST_RESULTS = 16;

/** The node's own job in the window's queue, not one of its parallel requests. */
export function findQueueJob(queued: LedgerJob[], queueRunId: string, nodeId: string): LedgerJob {
  // Goes from the exact id to an entry that isn't a variation, then to any entry of the node. A
  // node without one gets a queued placeholder, so callers can rely on a job.
  const jobId = `${queueRunId}:${nodeId}`;
  const own = queued.filter((job) => job.nodeId === nodeId);
  return (
    own.find((job) => job.jobId === jobId) ??
    own.find((job) => variationNumber(job.jobId) === undefined) ??
    own[0] ?? { jobId, runId: queueRunId, nodeId, status: 'queued' }
  );
}

export function describeJob(job: LedgerJob, attempts: GenerationJob[]): QueueRunJob {
  const jobId = orderIdOf(job.jobId);
  const runtimeStatus = readStatus(job.queueRuntimeStatus ?? '');
  // A stop in the window outweighs a status that a generation has written since.
  const queueStatus = isStopped(runtimeStatus) ? runtimeStatus : readStatus(job.status);
  const expected = [1, 2, 4].find((count) => count === job.expectedGenerationCount);
  // Results that arrive after the queue has cancelled a job are ignored.
  const counting = isStopped(queueStatus) ? [] : attempts;
  // With 4 expected and 2 attempts, the job is incomplete. Without a valid count, an attempt under
  // another id than the job's own is taken as a sign that more may follow.
  const isIncomplete =
    counting.length > 0 &&
    (expected ? attempts.length < expected : attempts.some((attempt) => attempt.jobId !== jobId));

  let status = counting.length ? combinedStatus(counting) : queueStatus;
  // Missing attempts may still come while the window works on the job. Once it has ended there,
  // they won't, so the job has failed even if each attempt succeeded.
  if (isIncomplete) status = isEnded(runtimeStatus) ? 'failed' : 'running';
  const known = JOB_STATUSES.find((name) => name === status) ?? 'queued';
  // The job's own results count only when there are no attempts. After a cancellation with
  // attempts, this is empty and no results are told.
  const brought = attempts.length
    ? counting.filter((attempt) => attempt.status === 'succeeded')
    : [job];
  const results = isEnded(known) ? resultsOf(brought) : [];
  const failure = errorOf(job, attempts, isIncomplete);
  return {
    jobId,
    nodeId: job.nodeId,
    status: known,
    ...(expected && { expectedGenerationCount: expected }),
    ...(isIncomplete && { incompleteAttempts: true }),
    ...(job.held && known === 'queued' && { held: true }),
    ...(attempts.length && { generationJobIds: sorted(attempts.map((attempt) => attempt.jobId)) }),
    ...(results.length && { resultUrls: results.slice(0, MOST_RESULTS) }),
    ...(results.length > MOST_RESULTS && { resultCount: results.length, resultsTruncated: true }),
    ...((known === 'failed' || known === 'blocked') && {
      error: results.length && !isIncomplete ? `Some were made. The others: ${failure}` : failure,
    }),
    ...(known === 'succeeded' && lossOf(job, counting)),
  };
}

const READ_AS: Record<string, string> = {
  done: 'succeeded',
  success: 'succeeded',
  error: 'failed',
};
const readStatus = (status: string) => READ_AS[status] ?? status;

const isStopped = (status: string) => status === 'cancelled' || status === 'blocked';
/**
 * "blocked" isn't included, so a blocked job tells no results.
 */
const isEnded = (status: string) => ['succeeded', 'failed', 'cancelled'].includes(status);

/**
 * The first status in this order that any attempt has wins, so "succeeded" needs all of them. Two
 * successes and two failures give "failed", though the two results are still listed.
 */
const combinedStatus = (attempts: GenerationJob[]) =>
  (['running', 'queued', 'failed', 'cancelled'] as const).find((status) =>
    attempts.some((attempt) => attempt.status === status),
  ) ?? 'succeeded';

/**
 * Accepts a single file name directly in one of the three folders: no subfolder, query, fragment
 * or backslash.
 */
const LIBRARY_MEDIA = /^\/library\/(?:images|videos|audios)\/[^/?#\\]+$/;

function resultsOf(made: Pick<LedgerJob, 'resultUrl' | 'resultUrls'>[]) {
  // A result may be in both the list and the single field, so duplicates are removed before
  // counting.
  const urls = made.flatMap(({ resultUrl, resultUrls = [] }) => [...resultUrls, resultUrl]);
  return [...new Set(urls)].filter(
    (url): url is string =>
      typeof url === 'string' && url.length <= 4096 && LIBRARY_MEDIA.test(url),
  );
}

function errorOf(job: LedgerJob, attempts: GenerationJob[], isIncomplete: boolean) {
  if (isIncomplete) return 'One or more expected generation attempts did not complete.';
  // Only the first failed attempt is told. The message is put after the stored failure details, so
  // that it wins over a message in them.
  const failed = attempts.find(({ status }) => status === 'failed');
  const { providerId, model: modelId } = failed ?? {};
  const message = failed?.errorMessage || failed?.detail;
  return message
    ? tellGenerationError({ ...failed?.metadata?.failure, message, providerId, modelId })
    : // The window has worded it already.
      sentenceOf(job.errorMessage || job.detail, 'Generation failed. Check Morlavex for details.');
}

/** A single request may bring fewer pictures than were ordered with it. */
function lossOf({ errorMessage }: LedgerJob, attempts: GenerationJob[]) {
  // Only used for succeeded jobs, where the queue's own message comes before the attempts'.
  const missing = attempts.map(({ metadata }) => metadata?.missingResults).find(Boolean);
  const reason = errorMessage ?? missing;
  return reason ? { error: sentenceOf(reason) } : undefined;
}

/** The values without duplicates, in alphabetical order. */
export const sorted = (values: readonly string[]) => [...new Set(values)].sort();
