import { Failure, messageOf } from '../failure.ts';
import { followTask } from '../services/follow-task.ts';
import type { PollOptions } from './options.ts';

export const DEFAULT_VIDEO_POLL_INTERVAL_MS = 8000;
export const DEFAULT_VIDEO_POLL_MAX_INTERVAL_MS = 30_000;
export const DEFAULT_VIDEO_TIMEOUT_MS = 15 * 60_000;
/** The code of the error after which a task may still finish. Its cause is the last trouble, if any. */
export const GENERATION_TIMEOUT = 'GENERATION_TIMEOUT';
const GROWTH = 1.25;

/** The pause before the next status request. It grows, because the key's request rate is limited. */
export function nextManagedVideoPollDelay(
  currentMs: number,
  firstMs: number,
  capMs: number,
  retryAfterMs = 0,
) {
  const grown = Math.max(currentMs * GROWTH, firstMs);
  return Math.max(Math.min(grown, capMs || DEFAULT_VIDEO_POLL_MAX_INTERVAL_MS), retryAfterMs);
}

/** Calls `ask` until it returns the result of a paid task. It returns undefined until then. */
export async function pollUntilReady<Result>(
  {
    videoPollIntervalMs: firstMs = DEFAULT_VIDEO_POLL_INTERVAL_MS,
    videoPollMaxIntervalMs: capMs = DEFAULT_VIDEO_POLL_MAX_INTERVAL_MS,
    videoTimeoutMs: limitMs = DEFAULT_VIDEO_TIMEOUT_MS,
    sleep,
  }: PollOptions,
  /** The message after a timeout. By default, that of the last error. */
  timeoutMessage: string | undefined,
  ask: () => Promise<Result | undefined>,
): Promise<Result> {
  let waitMs = 0;
  const read = async () => {
    const result = await ask();
    return { status: result === undefined ? ('pending' as const) : ('success' as const), result };
  };
  const { result } = await followTask(read, {
    service: 'the model service',
    limitMs,
    sleep,
    pauseMs() {
      waitMs = nextManagedVideoPollDelay(waitMs, Math.max(0, firstMs), capMs);
      return waitMs;
    },
    describeTimeout: (cause) =>
      new Failure(timeoutMessage ?? messageOf(cause), { code: GENERATION_TIMEOUT, cause }),
  });
  return result as Result;
}
