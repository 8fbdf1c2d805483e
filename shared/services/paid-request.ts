import { Failure } from '../failure.ts';
import { pause } from '../pause.ts';
import { generationCancelled } from './follow-task.ts';
import type { OrderWatch } from './provider-status.ts';

export type { OrderWatch };

/** Error codes of requests that never reached the service. */
const UNREACHABLE = [
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
];

/**
 * The names of errors after which it is unknown whether the service received the request: broken
 * connections, unreadable answers and timeouts.
 */
const LOST = ['TypeError', 'SyntaxError', 'TimeoutError', 'AbortError'];
/**
 * HTTP statuses of a proxy that passed the request on but got no answer. 520 and 524 are
 * Cloudflare's.
 */
const LOST_ON_THE_WAY = [502, 504, 520, 524];

const TOO_MANY_REQUESTS = 429;
/** The longest time, in all, that a request waits for a service that asks to try again later. */
export const LONGEST_WAIT_MS = 120_000;

const statusOf = ({ statusCode, httpStatus }: Failure) => statusCode ?? Number(httpStatus);
const isLost = (error: Failure) =>
  LOST.includes(error.name) || LOST_ON_THE_WAY.includes(statusOf(error));

/** `maxWaitMs` is the longest time that the request may wait in all. */
export interface PaidRequestOptions extends OrderWatch {
  maxWaitMs?: number;
}

/**
 * Sends the request that orders a generation and costs money. If the answer is lost, the request is
 * not repeated, because the service may have done the work: the error then says that it may have
 * been charged. It is repeated only when the service refused it and named a time to try again
 * (`retryAfterMs`), since a refusal costs nothing. A cancelled order is not sent. Also runs in the
 * page.
 */
export async function paidRequest<Answer>(
  service: string,
  send: () => Promise<Answer>,
  { maxWaitMs = LONGEST_WAIT_MS, ...watch }: PaidRequestOptions = {},
): Promise<Answer> {
  if (watch.recall?.aborted) throw generationCancelled();
  for (let waited = 0; ; ) {
    try {
      return await send();
    } catch (error) {
      const askedWait = askedWaitOf(error as Failure);
      if (!askedWait || waited + askedWait > maxWaitMs) {
        throw isLost(error as Failure) ? connectionFailure(service, error) : error;
      }
      waited += askedWait;
      await waitForTurn(service, askedWait, watch);
    }
  }
}

/** Waits before the next attempt, shows that to the person, and throws when they cancel. */
export async function waitForTurn(
  service: string,
  ms: number,
  { onStatus, recall }: OrderWatch,
  sleep: (ms: number, signal?: AbortSignal) => Promise<unknown> = pause,
) {
  onStatus?.({
    phase: 'queued',
    label: `${service} is busy`,
    detail: `Trying again in ${Math.ceil(ms / 1000)} s`,
  });
  await sleep(ms, recall);
  if (recall?.aborted) throw generationCancelled();
  onStatus?.({ phase: 'running', label: `Waiting on ${service}`, detail: 'Sent again' });
}

const askedWaitOf = (error: Failure) =>
  statusOf(error) === TOO_MANY_REQUESTS ? Number(error.retryAfterMs) || 0 : 0;

/** Whether the request never reached the service, so that it can't have cost anything. */
export function wasUnreachable(error: unknown) {
  const { code = '' } = ((error as Error | undefined)?.cause ?? {}) as { code?: string };
  return UNREACHABLE.includes(code);
}

function connectionFailure(service: string, cause: unknown) {
  return wasUnreachable(cause)
    ? new Failure(
        `Couldn't reach ${service}, so nothing was ordered. Check your connection and try again.`,
        { code: 'SERVICE_UNREACHABLE', statusCode: 503, cause },
      )
    : new Failure(
        `The connection to ${service} broke before it answered. ${MAY_HAVE_BEEN_CHARGED}`,
        {
          code: 'SERVICE_ANSWER_LOST',
          statusCode: 502,
          cause,
        },
      );
}

/** The warning for a request whose result can't be found out any more. */
export const MAY_HAVE_BEEN_CHARGED =
  'This run may have been charged without a result, so look at your usage there before you run it again.';
