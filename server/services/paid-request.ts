import { Failure } from '../../shared/failure.ts';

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
/** A server on the way has passed the request on, and heard no more of it. */
const LOST_ON_THE_WAY = [502, 504];

const isLost = ({ name, statusCode, httpStatus }: Failure) =>
  LOST.includes(name) || LOST_ON_THE_WAY.includes(statusCode ?? Number(httpStatus));

/**
 * Sends the one request of a generation that costs money, and reads its answer. It is never sent
 * again when the answer is lost, because the service may have done the work: the failure then says
 * what that means for the person's money. This module also runs in a page.
 */
export async function paidRequest<Answer>(service: string, send: () => Promise<Answer>) {
  try {
    return await send();
  } catch (error) {
    throw isLost(error as Failure) ? connectionFailure(service, error) : error;
  }
}

function connectionFailure(service: string, cause: unknown) {
  const { code = '' } = ((cause as Error | undefined)?.cause ?? {}) as { code?: string };
  return UNREACHABLE.includes(code)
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
