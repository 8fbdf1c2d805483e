/** The sentence for people when the account service refuses a request. */
export function accountRefusal(status: number, reason = '') {
  if (status === 401) return 'Your sign-in has expired. Sign in again.';
  if (status === 429) return 'The account service is busy. Wait a minute and try again.';
  return reason || `The account service is out of order (HTTP ${status}). Try again later.`;
}
