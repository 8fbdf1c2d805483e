import { createHmac, timingSafeEqual } from 'node:crypto';

export const TOKEN_LIFETIME_SECONDS = 3600;

export interface Claims {
  sub: string;
  /** What the token is for. A token of one kind is never accepted as another. */
  use: 'id' | 'refresh' | 'custom';
  /** The account's session number when the token was signed. */
  session: number;
  iat: number;
  exp?: number;
  [claim: string]: unknown;
}

export function signToken(claims: Claims, secret: string) {
  const content = `${encode({ alg: 'HS256', typ: 'JWT' })}.${encode(claims)}`;
  return `${content}.${signature(content, secret)}`;
}

/** The claims of a token with a valid signature, even if it has expired, or nothing. */
export function readToken(token: string, use: Claims['use'], secret: string): Claims | undefined {
  const [header, payload, given = ''] = token.split('.');
  const expected = Buffer.from(signature(`${header}.${payload}`, secret));
  const actual = Buffer.from(given);
  if (actual.length !== expected.length || !timingSafeEqual(actual, expected)) return;
  const claims: Claims = JSON.parse(Buffer.from(payload ?? '', 'base64url').toString('utf8'));
  return claims.use === use ? claims : undefined;
}

export const nowInSeconds = () => Math.floor(Date.now() / 1000);
export const hasExpired = ({ exp }: Claims) => exp !== undefined && exp <= nowInSeconds();

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
const signature = (content: string, secret: string) =>
  createHmac('sha256', secret).update(content).digest('base64url');
