import { sanitizeUntrustedErrorMessage } from '../../../shared/browser-safe-error.ts';
import { type Failure, messageOf } from '../../../shared/failure.ts';
import { connectionAdvice } from '../../../shared/failure-text.ts';
import { isObject } from '../../../shared/fields.ts';
import { findRefusal } from '../../../shared/services/refusals.ts';
import { extractProviderErrorMessage } from './failures.ts';

/** What a failed check says of the key. */
interface KeyVerdict {
  /** The service knows the key: only its account or its rights lack something. */
  isRight: boolean;
  /** The service says that the key is wrong. */
  isRefused: boolean;
  /** The reason with the step that helps, short enough for the line below the key's field. */
  reason?: string;
}

const right = (reason?: string): KeyVerdict => ({ isRight: true, isRefused: false, reason });
const refused = (reason?: string): KeyVerdict => ({ isRight: false, isRefused: true, reason });
/** Nothing is known of the key. */
const unchecked = (reason: string): KeyVerdict => ({ isRight: false, isRefused: false, reason });

const KEY_REFUSED = ['key_refused', 'key-ended'];
/** Services look at these before they look at the key. */
const BEFORE_THE_KEY = ['clock', 'not_served_here', 'account-closed', 'rate_limited'];
const ABOUT_MONEY = [
  'credit_missing',
  'billing_missing',
  'budget_reached',
  'key_limit_reached',
  'day_limit_reached',
];

/** Judges a key by the error of `checkKeys`. */
export function judgeKey(error: unknown, service: string): KeyVerdict {
  const { name, cause, providerError, isBrokenKey, ...failure } = error as Failure;
  const { statusCode = 0, httpStatus = statusCode } = failure;
  if (isBrokenKey) return refused(messageOf(error));
  if (name === 'TimeoutError' || (name === 'TypeError' && cause !== undefined)) {
    return unchecked(connectionAdvice(error) ?? `${service} can't be reached. Are you online?`);
  }
  if (!statusCode) return unchecked(messageOf(error));

  // All these services answer in JSON.
  const isPage = !isObject(providerError);
  if (isPage && Number(httpStatus) < 400) {
    return unchecked(
      `Your network answered instead of ${service}. Open a web page to sign in to it.`,
    );
  }
  const refusal = findRefusal({ statusCode, providerError });
  const code = refusal?.code ?? '';
  if (!ABOUT_MONEY.includes(code)) {
    if ([408, 429].includes(statusCode)) {
      return unchecked(`${service} is busy. Try again in a minute.`);
    }
    if (statusCode >= 500) return unchecked(`${service} is out of order. Try again later.`);
  }
  if (isPage) return unchecked('A VPN or a proxy on the way refused this. Try again without it.');
  // Such a key may not be asked for this, but still make pictures.
  if (code === 'key_restricted') return right();
  const reason = (refusal?.keySentence ?? refusal?.sentence)?.replaceAll('{service}', service);
  if (reason) {
    if (KEY_REFUSED.includes(code)) return refused(reason);
    return BEFORE_THE_KEY.includes(code) ? unchecked(reason) : right(reason);
  }
  const said = quote(providerError);
  // Somebody unknown gets 401. With 403 the service knows the key, which may just not do this.
  if (statusCode === 403) return right(said && `${service} says: ${said}`);
  return unchecked(said ?? `${service} couldn't check this key. Try again later.`);
}

/** Numbers and codes that may be somebody's account or project. */
const IDS = /\d{5}|\b[a-z]+[_-](?=\w*\d)\w{3,}|(?=\w*\d)(?=\w*[a-z])\w{10}/i;

/** The service's own words, if they contain nothing personal. */
function quote(answer: unknown) {
  const said = extractProviderErrorMessage(answer);
  const safe = sanitizeUntrustedErrorMessage(said, { fallback: '', managed: false });
  return safe && !IDS.test(safe) && !/permission|forbidden|not allowed|denied/i.test(safe)
    ? safe
    : undefined;
}
