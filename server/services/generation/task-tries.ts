import { countWithNoun } from '../../../shared/count.ts';
import type { Failure } from '../../../shared/failure.ts';
import {
  LONGEST_TASK_MS,
  LOOKS_FOR_RESULT,
  lacksResult,
  saysNothingIsThere,
} from '../../../shared/services/follow-task.ts';
import type { GenerationJob } from '../../db/generation-jobs.ts';
import { jobStartedAt } from './job-status.ts';

interface Tries {
  lastAt: number;
  nextAt: number;
  /** The number of failures in a row. */
  failures: number;
  /** The number of times in a row that the service itself said that it has no result. */
  refusals: number;
}

/**
 * The pauses after a failure, which double with each further one. To ask for a task costs little;
 * to fetch its results again may take a whole video each time.
 */
const PAUSES = {
  question: { first: 2000, longest: 5 * 60_000 },
  delivery: { first: 30_000, longest: 10 * 60_000 },
};

/** How often missing results are fetched again before the others are delivered without them. */
export const TRIES_FOR_MISSING = 4;

/**
 * Remembers how the last tries to get a job's results went, and when the next one is due, whoever
 * asks. A restart forgets it, so that people can try again at once.
 */
export function createTaskTries() {
  const tries = new Map<string, Tries>();

  return {
    isDue(job: GenerationJob) {
      const { lastAt, nextAt } = tries.get(job.jobId) ?? { lastAt: 0, nextAt: 0 };
      // After a try in the future, the clock was set back.
      return (nextAt <= Date.now() || lastAt > Date.now()) && restMs(job) <= 0;
    },
    lastAt: (jobId: string) => tries.get(jobId)?.lastAt ?? 0,

    noteAnswer: (jobId: string) =>
      tries.set(jobId, { lastAt: Date.now(), nextAt: 0, failures: 0, refusals: 0 }),

    /** Returns the number of failures in a row, and whether the service has nothing to deliver. */
    noteFailure(job: GenerationJob, step: keyof typeof PAUSES, error: unknown) {
      const { failures, refusals } = tries.get(job.jobId) ?? { failures: 0, refusals: 0 };
      const { first, longest } = PAUSES[step];
      const lastAt = Date.now();
      const now = {
        lastAt,
        nextAt: lastAt + Math.min(longest, first * 2 ** failures),
        failures: failures + 1,
        refusals: hasNothing(error, step) ? refusals + 1 : 0,
      };
      tries.set(job.jobId, now);
      // A service may not know a new task yet. One that is finished gets no result any more.
      const isOver = lacksResult(error) || lastAt - Date.parse(jobStartedAt(job)) > LONGEST_TASK_MS;
      return {
        failures: now.failures,
        isRefused: isOver && now.refusals >= LOOKS_FOR_RESULT,
      };
    },

    /** Forgets the jobs that have ended. */
    keepOnly(jobIds: ReadonlySet<string>) {
      for (const jobId of tries.keys()) if (!jobIds.has(jobId)) tries.delete(jobId);
    },
  };
}

/**
 * Whether the service itself has nothing to deliver. The hosts of results answer 403 for addresses that have
 * expired, too.
 */
const hasNothing = (error: unknown, step: keyof typeof PAUSES) =>
  saysNothingIsThere(error) || (step === 'delivery' && isAddressRefused(error));

const isAddressRefused = (error: unknown) => {
  const { statusCode, cause } = error as Failure;
  return (statusCode ?? (cause as Failure | undefined)?.statusCode) === 403;
};

/**
 * How many processes may end while they fetch a result before the next one lets it rest. A result that
 * ends each of them would otherwise make Morlavex useless.
 */
const ENDS_BEFORE_REST = 3;
const FIRST_REST_MS = 10 * 60_000;

const deliveriesOf = ({ metadata }: GenerationJob) => metadata.deliveries ?? 0;

/**
 * The job's metadata with one more delivery that has begun. The count is cleared when the delivery ends in
 * any way but with the process.
 */
export const countDelivery = (job: GenerationJob) => ({
  ...job.metadata,
  deliveries: deliveriesOf(job) + 1,
});

/** How much longer this process has to run before it fetches the job's result. */
function restMs(job: GenerationJob) {
  const tooMany = deliveriesOf(job) - ENDS_BEFORE_REST;
  return tooMany < 0 ? 0 : FIRST_REST_MS * 2 ** tooMany - process.uptime() * 1000;
}

/** What to tell about a job whose result rests; undefined for all others. */
export function describeRest(job: GenerationJob) {
  const minutes = Math.ceil(restMs(job) / 60_000);
  if (minutes <= 0) return undefined;
  return {
    label: 'Provider result awaiting attachment',
    detail: `Morlavex stopped ${deliveriesOf(job)} times while it fetched this result. It tries again in ${countWithNoun(minutes, 'minute', 'minutes')}.`,
  };
}

/** A longer pause between two answers means that the computer slept or Morlavex was closed. */
const LONGEST_GAP_MS = 10 * 60_000;

/** The job's metadata after one more answer that its task isn't finished. */
export function notePending({ metadata }: GenerationJob) {
  const now = Date.now();
  const { pendingMs = 0, pendingAt = now } = metadata;
  const gap = Math.max(0, now - pendingAt);
  const waited = {
    pendingMs: pendingMs + (gap > LONGEST_GAP_MS ? 0 : gap),
    pendingAt: now,
  };
  return { metadata: { ...metadata, ...waited }, isTooLong: waited.pendingMs > LONGEST_TASK_MS };
}
