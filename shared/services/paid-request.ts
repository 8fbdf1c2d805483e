import { cutText } from '../cut-text.ts';
import { Failure, messageOf } from '../failure.ts';
import { connectionAdvice, joinSentences } from '../failure-text.ts';
import { fieldsOf, textOf } from '../fields.ts';
import { pause } from '../pause.ts';
import { MAY_HAVE_BEEN_CHARGED } from './charge-warning.ts';
import { generationCancelled } from './follow-task.ts';
import type { OrderWatch } from './provider-status.ts';

export { MAY_HAVE_BEEN_CHARGED } from './charge-warning.ts';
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

/** The code of errors after which nobody knows whether the order was carried out. */
export const ANSWER_LOST = 'SERVICE_ANSWER_LOST';

const TOO_MANY_REQUESTS = 429;
/** The longest time, in all, that a request waits for a service that asks to try again later. */
export const LONGEST_WAIT_MS = 120_000;

const statusOf = ({ statusCode, httpStatus }: Failure) => statusCode ?? Number(httpStatus);
const isLost = (error: Failure) =>
  LOST.includes(error.name) || LOST_ON_THE_WAY.includes(statusOf(error));

export interface PaidRequestOptions extends OrderWatch {
  /** The longest time that the request may wait in all. */
  maxWaitMs?: number;
  /** Whether an error of the service itself (status 500 and above) is sure to cost nothing. */
  isFreeOnError?: boolean;
}

/**
 * Sends the request that orders a generation and costs money. If the answer is lost or the service
 * itself fails, the request is not repeated, because the work may have been done: the error then
 * says that it may have been charged. It is repeated only when the service refused it and named a time
 * to try again (`retryAfterMs`), since a refusal costs nothing. A cancelled order is not sent. Also
 * runs in the page.
 */
export async function paidRequest<Answer>(
  service: string,
  send: () => Promise<Answer>,
  { maxWaitMs = LONGEST_WAIT_MS, isFreeOnError = false, ...watch }: PaidRequestOptions = {},
): Promise<Answer> {
  if (watch.cancelSignal?.aborted) throw generationCancelled();
  for (let waited = 0; ; ) {
    try {
      return await send();
    } catch (error) {
      const askedWait = askedWaitOf(error as Failure);
      if (!askedWait || waited + askedWait > maxWaitMs) {
        if (isLost(error as Failure)) throw connectionFailure(service, error);
        const hasServiceFailed = statusOf(error as Failure) >= 500;
        throw hasServiceFailed && !isFreeOnError
          ? serviceFailure(service, error as Failure)
          : error;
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
  { onStatus, cancelSignal }: OrderWatch,
  sleep: (ms: number, signal?: AbortSignal) => Promise<unknown> = pause,
) {
  onStatus?.({
    phase: 'queued',
    label: `${service} is busy`,
    detail: `Trying again in ${Math.ceil(ms / 1000)} s`,
  });
  await sleep(ms, cancelSignal);
  if (cancelSignal?.aborted) throw generationCancelled();
  onStatus?.({ phase: 'running', label: `Waiting on ${service}`, detail: 'Sent again' });
}

const askedWaitOf = (error: Failure) =>
  statusOf(error) === TOO_MANY_REQUESTS ? Number(error.retryAfterMs) || 0 : 0;

/** Whether the request never reached the service, so that it can't have cost anything. */
export function wasUnreachable(error: unknown) {
  const { code = '' } = ((error as Error | undefined)?.cause ?? {}) as { code?: string };
  return UNREACHABLE.includes(code) || connectionAdvice(error) !== undefined;
}

function connectionFailure(service: string, cause: unknown) {
  return wasUnreachable(cause)
    ? new Failure(
        `Couldn't reach ${service}, so nothing was ordered. ${connectionAdvice(cause) ?? 'Check your connection and try again.'}`,
        { code: 'SERVICE_UNREACHABLE', statusCode: 503, cause },
      )
    : new Failure(
        `The connection to ${service} broke before it answered. ${MAY_HAVE_BEEN_CHARGED}`,
        {
          code: ANSWER_LOST,
          statusCode: 502,
          cause,
        },
      );
}

/** Longer texts would not be shown at all. */
const LONGEST_REASON = 180;

/** Completes the error of a service that failed after it had received the order. */
function serviceFailure(service: string, cause: Failure) {
  const { providerError } = cause;
  const said = textOf(fieldsOf(fieldsOf(providerError).error).message) || messageOf(cause);
  const reason = said.length > LONGEST_REASON ? `${cutText(said, LONGEST_REASON)}…` : said;
  const named = reason.includes(service) ? reason : `${service} failed: ${reason}`;
  return Object.assign(cause, {
    message: joinSentences(named, MAY_HAVE_BEEN_CHARGED),
    code: ANSWER_LOST,
    statusCode: statusOf(cause),
  });
}

/** The reason given for an order that was sent, and that no record knows any more. */
export const ORDER_FORGOTTEN = `The record of this order is lost. Perhaps an older copy of your library was put back. The order had already reached its service. ${MAY_HAVE_BEEN_CHARGED}`;
