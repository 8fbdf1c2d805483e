import { Failure } from '../../../../shared/failure.ts';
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
 * Sends a request to the account service. An answer that isn't a JSON object becomes an empty one.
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
  return { response, body: objectOf(await response.text()) };
}

function objectOf(text: string): Record<string, unknown> {
  try {
    const value = JSON.parse(text);
    return value && typeof value === 'object' ? value : {};
  } catch {
    return {};
  }
}
