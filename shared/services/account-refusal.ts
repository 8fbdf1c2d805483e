import { isObject } from '../fields.ts';
import { unlessPage } from './http.ts';

/**
 * Whether somebody on the way has refused the request, such as a company's proxy, and not the account service,
 * which always says why in JSON. It must not end anybody's session.
 */
export const isRefusedOnTheWay = (status: number, body: unknown) =>
  (status === 401 || status === 403) && !isObject(body);

/** The sentence for people when the account service refuses a request. */
export function accountRefusal(status: number, reason = '') {
  if (status === 401) return 'Your sign-in has expired. Sign in again.';
  if (status === 413) return 'This is too large to be sent. Make it shorter, or attach less.';
  if (status === 429) return 'The account service is busy. Wait a minute and try again.';
  // Except for maintenance, the words of a failed server are meant for those who run it.
  const said = (status < 500 || status === 503) && unlessPage(reason);
  return said || 'The account service is out of order. Try again later.';
}
