/*
 * Holds the time rules for offers and remembers when each account last saw or put off one. The age
 * and pause checks are pure and take the present time as an argument. Reading and writing share
 * one key format, and both report failing storage by their result instead of throwing.
 */
import type { RecordStorage } from '../progress/tutorial-record.ts';

const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

/** How long an account counts as new. */
export const NEW_ACCOUNT_MS = 3 * DAY_MS;
/** How long a card stays hidden after it was put off. */
export const PUT_OFF_MS = 6 * HOUR_MS;

export const TUTORIALS_NOTICE_POLICY = { cooldownMs: DAY_MS, maxAccountAgeMs: 7 * DAY_MS };

/**
 * Both limits are inclusive: with three days, an age of 259,200,000 ms still counts. A creation
 * time in the future gives a negative age and is refused. An unreadable one gives NaN, which fails
 * both comparisons.
 */
export function isAccountWithinAge(createdAt: string | undefined, now: number, largestMs: number) {
  const age = now - Date.parse(createdAt ?? '');
  return age >= 0 && age <= largestMs;
}

interface TimedNotice {
  accountCreatedAt: string | undefined;
  lastShownAt: number | null;
  now: number;
  policy: typeof TUTORIALS_NOTICE_POLICY;
}

export const shouldShowTimedNotice = ({
  accountCreatedAt,
  lastShownAt,
  now,
  policy: { cooldownMs, maxAccountAgeMs },
}: TimedNotice) =>
  isAccountWithinAge(accountCreatedAt, now, maxAccountAgeMs) &&
  (lastShownAt === null || now - lastShownAt >= cooldownMs);

/**
 * Spaces around the parts don't matter, and a blank account or notice has no key, so nothing is
 * read or written for it.
 */
const keyOf = (accountId: string, notice: string) =>
  accountId.trim() && notice.trim()
    ? `morlavex.toast-impressions.v1.${[accountId, notice].map((part) => encodeURIComponent(part.trim())).join('.')}`
    : undefined;

const isTime = (value: number) => Number.isFinite(value) && value > 0;

/** The time at which the account last saw the notice, in milliseconds since 1970. */
export function readToastImpression(storage: RecordStorage, accountId: string, notice: string) {
  const key = keyOf(accountId, notice);
  if (!key) return null;
  try {
    // A missing entry is null, which Number turns into 0, and isTime refuses 0 just like text that
    // isn't a number.
    const shownAt = Number(storage.getItem(key));
    return isTime(shownAt) ? shownAt : null;
  } catch {
    return null;
  }
}

export function writeToastImpression(
  storage: RecordStorage,
  accountId: string,
  notice: string,
  at: number,
) {
  const key = keyOf(accountId, notice);
  if (!key || !isTime(at)) return false;
  try {
    storage.setItem(key, String(at));
    return true;
  } catch {
    return false;
  }
}
