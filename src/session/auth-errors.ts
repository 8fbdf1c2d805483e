import type { AuthErrorAnswer } from '../../shared/envelope.ts';
import { Failure } from '../../shared/failure.ts';

/** Returns the shell's answer, or throws if it describes a rejected account request. */
export function unwrapAuthError<Value>(answer: Value): Exclude<Value, AuthErrorAnswer> {
  const refusal = (answer as Partial<AuthErrorAnswer> | null | undefined)?.__authError;
  if (!refusal) return answer as Exclude<Value, AuthErrorAnswer>;
  const { message, statusCode, code } = refusal;
  throw new Failure(message || 'Authentication failed', { statusCode, code });
}

const REJECTED_ACCOUNT = new Set([
  'auth/user-disabled',
  'auth/user-token-expired',
  'auth/invalid-user-token',
  'auth/invalid-refresh-token',
  'auth/project-number-mismatch',
  'auth/user-not-found',
]);

/** Whether the account itself was rejected. Otherwise the service could not be reached. */
export function isAuthSessionError(error: unknown) {
  const { status, statusCode, code, message } = (error ?? {}) as Record<string, unknown>;
  return (
    [status, statusCode].some((value) => value === 401 || value === 403) ||
    REJECTED_ACCOUNT.has(String(code)) ||
    /\[AUTH_HTTP_40[13]\]/.test(String(message))
  );
}
