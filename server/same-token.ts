import { timingSafeEqual } from 'node:crypto';

const SHORTEST_TOKEN = 32;

/** Compares secret tokens. One that is too short to keep anybody out equals none. */
export function isSameToken(given: unknown, token = '') {
  if (typeof given !== 'string' || token.length < SHORTEST_TOKEN) return false;
  const [left, right] = [Buffer.from(given), Buffer.from(token)];
  return left.length === right.length && timingSafeEqual(left, right);
}
