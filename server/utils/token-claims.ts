export interface TokenClaims {
  /** Whose token it is. */
  sub?: unknown;
  email?: unknown;
  /** In seconds since 1970. */
  exp?: unknown;
}

/** What a sign-in token says, unchecked: believe it only of a token that its service has just taken. */
export function readTokenClaims(token = ''): TokenClaims {
  const parts = token.split('.');
  if (parts.length !== 3) return {};
  try {
    return JSON.parse(Buffer.from(parts[1]!, 'base64url').toString('utf8')) ?? {};
  } catch {
    return {};
  }
}
