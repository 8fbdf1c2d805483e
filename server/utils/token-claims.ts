import { fieldsOf } from '../../shared/fields.ts';
import { parseJson } from '../../shared/parse-json.ts';

interface TokenClaims {
  /** The id of the token's user. */
  sub?: unknown;
  email?: unknown;
  /** When the token expires, in seconds since 1970. */
  exp?: unknown;
}

/**
 * Reads a sign-in token without checking its signature. Trust the content only if the service has
 * just accepted the token.
 */
export function readTokenClaims(token = ''): TokenClaims {
  const parts = token.split('.');
  if (parts.length !== 3) return {};
  return fieldsOf(parseJson(Buffer.from(parts[1]!, 'base64url')));
}
