import { FetchProvider } from '@firebase/auth/internal';
import { asObject, type Fields, filledTextOf, listOf, textOf } from '../../shared/fields.ts';

/** The answers of the token host that say that a session has ended, or that its account is gone. */
const SESSION_ENDED = new Set([
  'TOKEN_EXPIRED',
  'USER_DISABLED',
  'USER_NOT_FOUND',
  'INVALID_REFRESH_TOKEN',
  'PROJECT_NUMBER_MISMATCH',
]);

interface Answer {
  response: Response;
  body: Fields | undefined;
}

/**
 * Keeps people signed in whatever answers in place of the sign-in service. Its library signs out after every
 * answer that it doesn't expect, except for a lost connection. So an answer counts as one unless it is good,
 * or a clear refusal of the token host that was said twice.
 */
export function surviveBadAnswers() {
  FetchProvider.initialize(async (address, request) => {
    const { pathname } = new URL(String(address));
    if (pathname.endsWith('/v1/accounts:lookup')) {
      return unlessUseless(await ask(address, request), isAccount);
    }
    if (pathname.endsWith('/v1/token')) {
      const answer = await ask(address, request);
      if (!isRefusal(answer)) return unlessUseless(answer, isToken);
      return unlessUseless(await ask(address, request), isToken, isRefusal);
    }
    return fetch(address, request);
  });
}

async function ask(...request: Parameters<typeof fetch>): Promise<Answer> {
  const response = await fetch(...request);
  return { response, body: asObject(await response.clone().json()) };
}

function unlessUseless(answer: Answer, ...accepted: ((answer: Answer) => boolean)[]) {
  if (accepted.some((accept) => accept(answer))) return answer.response;
  // The library takes every error of a request for a lost connection.
  throw new Error(`The sign-in service gave no usable answer (${answer.response.status})`);
}

const isAccount = ({ response, body }: Answer) =>
  response.ok && Boolean(filledTextOf(listOf<Fields>(body?.users)[0]?.localId));

const isToken = ({ response, body }: Answer) =>
  response.ok && Boolean(filledTextOf(body?.access_token) && filledTextOf(body?.refresh_token));

function isRefusal({ response, body }: Answer) {
  const [code = ''] = textOf(asObject(body?.error)?.message).split(' : ', 1);
  return !response.ok && SESSION_ENDED.has(code);
}
