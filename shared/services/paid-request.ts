import { Failure } from '../failure.ts';
import { pause } from '../pause.ts';
import { generationCancelled } from './follow-task.ts';
import type { OrderWatch } from './provider-status.ts';

export type { OrderWatch };

/** Reasons for which a request has not even left. */
const UNREACHABLE = [
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'ENETUNREACH',
  'EHOSTUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
];

/** What `fetch` throws for broken connections, garbled answers and waits that ran out. */
const LOST = ['TypeError', 'SyntaxError', 'TimeoutError', 'AbortError'];
/** A server on the way has passed the request on, and heard no more of it: 520 and 524 are Cloudflare's. */
const LOST_ON_THE_WAY = [502, 504, 520, 524];

const TOO_MANY_REQUESTS = 429;
/** A service may ask an order to come again later; nobody waits longer than this in all. */
export const LONGEST_WAIT_MS = 120_000;

const statusOf = ({ statusCode, httpStatus }: Failure) => statusCode ?? Number(httpStatus);
const isLost = (error: Failure) =>
  LOST.includes(error.name) || LOST_ON_THE_WAY.includes(statusOf(error));

/** `patienceMs` is how long the order may be made to wait in all. */
export interface Sending extends OrderWatch {
  patienceMs?: number;
}

/**
 * Sends the one request of a generation that costs money, and reads its answer. It is never sent
 * again when the answer is lost, because the service may have done the work: the failure then says
 * what that means for the person's money. Only an order that was turned away with a time to come back
 * (`retryAfterMs`) is brought again, since it cost nothing; one that was recalled stays here. This
 * module also runs in a page.
 */
export async function paidRequest<Answer>(
  service: string,
  send: () => Promise<Answer>,
  { patienceMs = LONGEST_WAIT_MS, ...watch }: Sending = {},
): Promise<Answer> {
  if (watch.recall?.aborted) throw generationCancelled();
  for (let waited = 0; ; ) {
    try {
      return await send();
    } catch (error) {
      const askedWait = askedWaitOf(error as Failure);
      if (!askedWait || waited + askedWait > patienceMs) {
        throw isLost(error as Failure) ? connectionFailure(service, error) : error;
      }
      waited += askedWait;
      await waitForTurn(service, askedWait, watch);
    }
  }
}

/** Waits where the person sees it, and ends when they give up. */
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

/** Whether a request has not even left this computer, or found nobody. */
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
    : new Failure(`The connection to ${service} broke before it answered. ${MAY_HAVE_COST}`, {
        code: 'SERVICE_ANSWER_LOST',
        statusCode: 502,
        cause,
      });
}

/** What a person should know of a request that nobody can ask about any more. */
export const MAY_HAVE_COST =
  'This run may have been charged without a result, so look at your usage there before you run it again.';
