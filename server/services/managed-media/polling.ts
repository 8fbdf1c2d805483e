import { Failure } from '../../../shared/failure.ts';
import type { PollOptions } from './options.ts';

export const DEFAULT_VIDEO_POLL_INTERVAL_MS = 8000;
export const DEFAULT_VIDEO_POLL_MAX_INTERVAL_MS = 30_000;
export const DEFAULT_VIDEO_TIMEOUT_MS = 15 * 60_000;
const GROWTH = 1.25;

/** Status requests count against the key's request rate, so they become rarer. */
export function nextManagedVideoPollDelay(
  currentMs: number,
  firstMs: number,
  capMs: number,
  retryAfterMs = 0,
) {
  const grown = Math.max(currentMs * GROWTH, firstMs);
  return Math.max(Math.min(grown, capMs || DEFAULT_VIDEO_POLL_MAX_INTERVAL_MS), retryAfterMs);
}

export const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

/** The waiting for one task, up to its deadline. */
export function createPatience(
  {
    videoPollIntervalMs = DEFAULT_VIDEO_POLL_INTERVAL_MS,
    videoPollMaxIntervalMs = DEFAULT_VIDEO_POLL_MAX_INTERVAL_MS,
    videoTimeoutMs = DEFAULT_VIDEO_TIMEOUT_MS,
    sleep = pause,
  }: PollOptions,
  timeoutMessage: string,
) {
  const firstMs = Math.max(0, videoPollIntervalMs);
  const deadline = Date.now() + videoTimeoutMs;
  let waitMs = firstMs;

  const grow = (retryAfterMs?: number) => {
    waitMs = nextManagedVideoPollDelay(waitMs, firstMs, videoPollMaxIntervalMs, retryAfterMs);
  };

  async function wait() {
    const leftMs = deadline - Date.now();
    if (leftMs <= 0) throw new Failure(timeoutMessage, { code: 'GENERATION_TIMEOUT' });
    await sleep(Math.min(waitMs, leftMs));
  }

  return {
    wait,
    /** Asks for something of a paid task until it is answered: one lost answer loses no clip. */
    async insist<Result>(ask: () => Promise<Result>): Promise<Result> {
      for (;;) {
        try {
          const answer = await ask();
          grow();
          return answer;
        } catch (error) {
          if (!mayPass(error) || Date.now() >= deadline) throw error;
          grow((error as Failure).retryAfterMs as number | undefined);
          await wait();
        }
      }
    },
  };
}

/** A failure without a status is the connection's; 401 ends with the next sign-in. */
function mayPass(error: unknown) {
  const { statusCode = 500, taskEnded } = error as { statusCode?: number; taskEnded?: boolean };
  return !taskEnded && (statusCode >= 500 || [401, 408, 429].includes(statusCode));
}

/** The gateway's last word on a task: asking again would change nothing. */
export const taskEnded = (message: string, fields: { code?: string; statusCode?: number } = {}) =>
  new Failure(message, { ...fields, taskEnded: true });
