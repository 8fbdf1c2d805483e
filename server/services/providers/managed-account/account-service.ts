import { Failure } from '../../../../shared/failure.ts';
import { asObject } from '../../../../shared/fields.ts';
import { parseJson } from '../../../../shared/parse-json.ts';
import { isRefusedOnTheWay } from '../../../../shared/services/account-refusal.ts';
import { buildAuthHeaders } from '../../../../shared/services/auth-headers.ts';

/** The sign-in data for requests to the account service. */
export interface SignInContext {
  idToken?: string;
  timezone?: string;
  backendBaseUrl?: string;
}

export const reauthenticationRequired = (message: string, statusCode?: number) =>
  new Failure(message, { code: 'REAUTHENTICATION_REQUIRED', ...(statusCode && { statusCode }) });

/**
 * Sends a request to the account service. An answer that isn't a JSON object becomes an empty one. Throws when
 * the request didn't get there.
 */
export async function askAccountService(
  { idToken, timezone, backendBaseUrl }: Required<SignInContext>,
  path: string,
  { headers, ...request }: RequestInit & { headers?: Record<string, string> },
) {
  const response = await fetch(`${backendBaseUrl}${path}`, {
    ...request,
    headers: buildAuthHeaders(idToken, headers, timezone),
  });
  const body = asObject(parseJson(await response.text()));
  if (isRefusedOnTheWay(response.status, body)) {
    throw new Error(`HTTP ${response.status} from somebody on the way`);
  }
  return { response, body: body ?? {} };
}
