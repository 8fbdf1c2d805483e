/*
 * Books and gives back single uses of the monthly allowance by POST requests under one path of the
 * account service. A use is reserved before the paid edit goes out, and the id from that answer is
 * what a later release needs. The two calls treat trouble differently: a reservation that isn't
 * confirmed throws, so that the edit stops, while a release only tells its caller whether it
 * worked.
 */
import { fieldsOf, filledTextOf } from '../../fields.ts';
import { createReveSourceError, REVE_ERROR_CODES } from '../../reve-errors.ts';
import { buildAuthHeaders } from '../../services/auth-headers.ts';
import { parseJsonOrText, responseErrorCode, responseErrorMessage } from '../../services/http.ts';

/** The account whose monthly allowance is used. */
export interface UsageAccount {
  idToken: string;
  timezone?: string;
  cloudBaseUrl: string;
}

const RESERVATIONS = '/managed/usage/reservations';

const post = ({ idToken, timezone, cloudBaseUrl }: UsageAccount, path: string, body: object) =>
  fetch(`${cloudBaseUrl}${RESERVATIONS}${path}`, {
    method: 'POST',
    headers: buildAuthHeaders(idToken, { 'Content-Type': 'application/json' }, timezone),
    body: JSON.stringify(body),
  });

/** Reserves one use of the monthly allowance, before the edit is sent. */
export async function reserveManagedUsage(
  account: UsageAccount,
  { model, requestId }: { model: string; requestId: string },
): Promise<{ reservationId: string }> {
  const usage = { requestId, feature: 'image-tools', provider: 'fal', model, units: 1 };
  const response = await post(account, '', usage);
  const answer = await parseJsonOrText(response);
  const { resetAt, limit, reservationId } = fieldsOf(answer);
  const { status } = response;
  if (!response.ok) {
    // A code in the service's own answer wins. Without one, a 429 is told as the used-up monthly
    // limit and a 500, for example, as a general failure.
    const code = status === 429 ? REVE_ERROR_CODES.MONTHLY_LIMIT_REACHED : REVE_ERROR_CODES.FAILED;
    throw createReveSourceError(
      responseErrorCode(answer) ?? code,
      responseErrorMessage(answer, `HTTP ${status}`),
      { statusCode: status, payload: answer, resetAt, limit },
    );
  }
  const id = filledTextOf(reservationId);
  if (id) return { reservationId: id };
  // A network's own sign-in page also answers with status 200.
  throw createReveSourceError(REVE_ERROR_CODES.NETWORK_ERROR, 'The reservation has no id');
}

/** Releases a reservation. Returns whether that worked and never throws. */
export async function releaseManagedUsage(account: UsageAccount, reservationId: string) {
  try {
    const response = await post(account, `/${encodeURIComponent(reservationId)}/release`, {});
    // The answer's content isn't needed, and an unread body could keep the connection occupied.
    await response.body?.cancel();
    // A 404 counts as released, because then there is no reservation left to give back.
    return response.ok || response.status === 404;
  } catch {
    return false;
  }
}
