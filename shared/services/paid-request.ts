import { cutText } from '../cut-text.ts';
import { Failure, messageOf } from '../failure.ts';
import { connectionAdvice, joinSentences } from '../failure-text.ts';
import { fieldsOf, textOf } from '../fields.ts';
import { pause } from '../pause.ts';
import { delayIn, plainWordsOf } from './answer-words.ts';
import { MAY_HAVE_BEEN_CHARGED, NOTHING_CHARGED } from './charge-warning.ts';
import { generationCancelled } from './follow-task.ts';
import type { OrderWatch, Upload } from './provider-status.ts';
import { findRefusal, longLimit, SERVICE_UNAVAILABLE } from './refusals.ts';
import { shortReason } from './short-reason.ts';
import { watchUpload } from './watch-upload.ts';

export { MAY_HAVE_BEEN_CHARGED } from './charge-warning.ts';
export type { OrderWatch, Upload };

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
/** HTTP statuses of a proxy that passed the request on but got no answer. Some services use them, too. */
const LOST_ON_THE_WAY = [502, 504];
/** The same, of Cloudflare, which no service uses for its own answers. */
const LOST_AT_CLOUDFLARE = [520, 524];

/** The code of errors after which nobody knows whether the order was carried out. */
export const ANSWER_LOST = 'SERVICE_ANSWER_LOST';

/** The details of errors for a service that was never reached, so that nothing was ordered. */
export const NEVER_REACHED = { code: 'SERVICE_UNREACHABLE', statusCode: 503 };

/** The longest time, in all, that a request waits for a service that asks to try again later. */
export const LONGEST_WAIT_MS = 10 * 60_000;

const statusOf = ({ statusCode, httpStatus }: Failure) => statusCode ?? Number(httpStatus);
const isLost = (error: Failure) =>
  [...LOST, ...LOST_AT_CLOUDFLARE].some((one) => one === error.name || one === statusOf(error)) ||
  (LOST_ON_THE_WAY.includes(statusOf(error)) && !isRefusedForFree(error));

export interface PaidRequestOptions extends OrderWatch {
  /** The longest time that the request may wait in all. */
  maxWaitMs?: number;
  /** Whether an error of the service itself (status 500 and above) is sure to cost nothing. */
  isFreeOnError?: boolean;
  /** Whether the service carries out an order only once, however often it is sent. */
  isDoneOnce?: boolean;
}

/** How many orders wait at each service that has refused them for a moment. */
const waiting = new Map<string, number>();

/** The longest time between two of them. If all came back at once, most would be refused again. */
const PACE_MS = 12_000;

/**
 * Sends the request that orders a generation and costs money. If the answer is lost or the service
 * itself fails, the request is not repeated, because the work may have been done: the error then
 * says that it may have been charged. It is repeated only when the service refused it for a reason that
 * passes, and named the time to wait, since a refusal costs nothing. It then comes after those that wait
 * already, and waits longer each time. A cancelled order is not sent, and `send` ends its upload. What is needed
 * of the answer is read with `requireOrdered`. Also runs in the page.
 */
export async function paidRequest<Answer>(
  service: string,
  send: (upload: Upload) => Promise<Answer>,
  {
    maxWaitMs = LONGEST_WAIT_MS,
    isFreeOnError = false,
    isDoneOnce = false,
    ...watch
  }: PaidRequestOptions = {},
): Promise<Answer> {
  if (watch.cancelSignal?.aborted) throw generationCancelled();
  let waitedMs = 0;
  /** The failure after which the service may have carried out the order. */
  let unclear: Failure | undefined;
  // Whatever ends the later attempts, the result of the first one may have to be paid, and is fetched.
  const endOf = (error: Failure) => finalFailure(service, unclear ?? error, isFreeOnError);
  for (let tries = 1; ; tries += 1) {
    try {
      return await send(uploadTo(service, { ...watch, isOrdered: unclear !== undefined }));
    } catch (thrown) {
      const error = thrown as Failure;
      if (mayHaveBeenDone(error)) unclear ??= error;
      const askedMs = unclear && !isDoneOnce ? 0 : askedWaitOf(error);
      if (askedMs > LONGEST_WAIT_MS && !unclear && !isFreeOnError) {
        throw longLimit(service, askedMs, error);
      }
      const ownMs = askedMs * tries;
      waitedMs += ownMs;
      if (!askedMs || waitedMs > maxWaitMs) throw endOf(error);
      const before = waiting.get(service) ?? 0;
      waiting.set(service, before + 1);
      const turnMs = ownMs + before * Math.min(ownMs, PACE_MS);
      await waitForTurn(service, turnMs, { ...watch, isOrdered: unclear !== undefined })
        .catch((cancelled) => {
          throw endOf(cancelled);
        })
        .finally(() => waiting.set(service, waiting.get(service)! - 1));
    }
  }
}

interface Attempt extends OrderWatch {
  /** Whether the service may have carried out the order after an earlier attempt. */
  isOrdered?: boolean;
}

const uploadTo = (
  service: string,
  { onStatus, cancelSignal, isOrdered = false }: Attempt,
): Upload => ({
  cancelSignal,
  onSlow: () =>
    onStatus?.({
      phase: 'uploading',
      isOrdered,
      label: 'Uploading',
      detail: `Sending files to ${service}`,
    }),
  onSent: () =>
    onStatus?.({
      phase: 'running',
      isOrdered: true,
      label: `Waiting on ${service}`,
      detail: 'All files are sent',
    }),
});

/**
 * Uploads the inputs of an order to a service that takes them beforehand. Meanwhile the person sees that, and can
 * cancel without a question, since nothing is ordered yet.
 */
export async function uploadInputs<Inputs>(
  service: string,
  watch: OrderWatch,
  upload: () => Promise<Inputs>,
) {
  // Without inputs, this ends before the timer, and nothing is told.
  const watched = watchUpload(uploadTo(service, watch), () => {}, 0);
  try {
    const inputs = await upload();
    watched.end();
    return inputs;
  } finally {
    watched.stop();
  }
}

/** Waits before the next attempt, shows that to the person, and throws when they cancel. */
export async function waitForTurn(
  service: string,
  ms: number,
  { onStatus, cancelSignal, isOrdered = false }: Attempt,
  sleep: (ms: number, signal?: AbortSignal) => Promise<unknown> = pause,
) {
  onStatus?.({
    phase: 'queued',
    isOrdered,
    label: `${service} is busy`,
    detail: `Trying again in ${Math.ceil(ms / 1000)} s`,
  });
  await sleep(ms, cancelSignal);
  if (cancelSignal?.aborted) throw generationCancelled();
  const label = `Waiting on ${service}`;
  onStatus?.({ phase: 'running', isOrdered: true, label, detail: 'Sent again' });
}

/** Whether the service may have carried out the order before it failed. */
const mayHaveBeenDone = (error: Failure) => !(statusOf(error) < 500) && !isRefusedForFree(error);

/** The time after which the order may be sent again, or 0 when waiting doesn't help. */
const askedWaitOf = (error: Failure) =>
  findRefusal(error)?.passes
    ? Number(error.retryAfterMs) || delayIn([error.message, error.providerError])
    : 0;

/** The words of a service that has no room for an order, and so hasn't begun it. */
const NO_ROOM =
  /overload|high demand|at capacity|maintenance|slow down|too many requests|rate limit/;

/** Whether the service itself has answered, and charges nothing for what it answered. */
const isRefusedForFree = (error: Failure) =>
  error.isFree === true ||
  (statusOf(error) === 503 && NO_ROOM.test(plainWordsOf(error.providerError)));

function finalFailure(service: string, error: Failure, isFreeOnError: boolean) {
  if (isLost(error)) return connectionFailure(service, error);
  if (!(statusOf(error) >= 500) || isFreeOnError) return error;
  if (!isRefusedForFree(error)) {
    return Object.assign(error, {
      message: joinSentences(describeFailed(service, error), MAY_HAVE_BEEN_CHARGED),
      code: ANSWER_LOST,
      statusCode: statusOf(error),
    });
  }
  // Some services tell with such a status what the person has to change.
  if ((findRefusal(error)?.code ?? SERVICE_UNAVAILABLE) !== SERVICE_UNAVAILABLE) return error;
  return Object.assign(error, {
    message: joinSentences(describeFailed(service, error), NOTHING_CHARGED),
    statusCode: statusOf(error),
  });
}

/**
 * What an accepted order has to bring: the id of its task, or its results. Nothing can be fetched without that, but
 * the order was carried out, so the error says that it may have been charged.
 */
export function requireOrdered<Ordered>(ordered: Ordered | undefined, missing: string): Ordered {
  if (ordered) return ordered;
  throw new Failure(joinSentences(missing, MAY_HAVE_BEEN_CHARGED), { statusCode: 502 });
}

/** Whether the request never reached the service, so that it can't have cost anything. */
export function wasUnreachable(error: unknown) {
  const { code = '' } = ((error as Error | undefined)?.cause ?? {}) as { code?: string };
  return UNREACHABLE.includes(code) || connectionAdvice(error) !== undefined;
}

function connectionFailure(service: string, cause: unknown) {
  return wasUnreachable(cause)
    ? new Failure(
        `Couldn't reach ${service}, so nothing was ordered. ${connectionAdvice(cause) ?? 'Check your connection and try again.'}`,
        { ...NEVER_REACHED, cause },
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

/** The longest reason that is told. Of a longer error, the warning at its end would be cut off. */
const LONGEST_REASON = 400;

/** The sentence about a service that failed after it had received the order. */
function describeFailed(service: string, cause: Failure) {
  const { error } = fieldsOf(cause.providerError);
  const said = shortReason(textOf(fieldsOf(error).message) || messageOf(cause));
  const reason = cutText(said, LONGEST_REASON);
  return reason.includes(service) ? reason : `${service} failed: ${reason}`;
}

/** The reason given for an order that was sent, and that no record knows any more. */
export const ORDER_FORGOTTEN = `The record of this order is lost. Perhaps an older copy of your library was put back. The order had already reached its service. ${MAY_HAVE_BEEN_CHARGED}`;
