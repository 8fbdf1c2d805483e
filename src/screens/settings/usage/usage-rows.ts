/*
 * Turns the loosely typed usage of an account record into three rows ready for display, and
 * formats their percentages and times. The fields come unchecked from the account service, so each
 * number passes through countOf, percentOf or numberOf, and times stay unknown until
 * formatUsageResetTime reads them. Missing figures lead to null or "Unavailable" instead of an
 * error.
 */
import { clamp } from '../../../../shared/clamp.ts';
import { type Fields, fieldsOf, numberOf } from '../../../../shared/fields.ts';
import type { AccountRecord } from '../../../session/account-record.ts';

/** One allowance of the account, such as that for images. */
export interface ManagedUsageRow {
  label: string;
  description: string;
  /** The remaining percentage; null when it is unknown. */
  remaining: number | null;
  /** A text to show instead of the percentage. */
  value: string | null;
  resetAt: unknown;
}

const countOf = (value: unknown) => numberOf(value) ?? 0;
/**
 * Unlike countOf, this keeps an unknown number apart from zero, so that a missing percentage is
 * not shown as 0%. A result such as -10 becomes 0, which keeps the bar's width valid.
 */
const percentOf = (value: unknown) => {
  const percent = numberOf(value);
  return percent === undefined ? null : clamp(percent, 0, 100);
};

export function readManagedUsage({ usage, usageLimitsDisabled }: AccountRecord) {
  const [chat, edits, media] = [usage.managedChat, usage.reve, usage.managedMedia].map(
    fieldsOf,
  ) as [Fields, Fields, Fields];
  // Reserved operations count as used. With 10 used, 5 reserved and a limit of 50, the description
  // says "15 of 50 used"; if no remaining count was sent, 35 / 50 gives 70 percent.
  const used = countOf(edits.usedOperations) + countOf(edits.reservedOperations);
  const limit = countOf(edits.limitOperations);
  const left = numberOf(edits.remainingOperations);
  const isLimited = limit > 0;
  const value = usageLimitsDisabled ? 'Unlimited' : null;
  const rows: ManagedUsageRow[] = [
    {
      label: 'Agent',
      description: 'Chat, planning, and DazoRedar',
      value,
      remaining: percentOf(chat.quotaRemainingPercent),
      resetAt: chat.budgetResetAt,
    },
    {
      label: 'Image Edit',
      description: isLimited
        ? `${used.toLocaleString()} of ${limit.toLocaleString()} used`
        : 'Managed image tools',
      remaining: isLimited ? percentOf(((left ?? Math.max(0, limit - used)) / limit) * 100) : null,
      value: value ?? (isLimited && left !== undefined ? `${left.toLocaleString()} left` : null),
      resetAt: edits.windowEnd,
    },
    {
      label: 'Morlavex Models',
      description: 'Managed image and video generation',
      value,
      remaining: percentOf(media.quotaRemainingPercent),
      resetAt: media.budgetResetAt,
    },
  ];
  // Takes the first time present in the order edits, chat, media, which need not be the latest of
  // them.
  const updatedAt = [edits, chat, media].map(({ refreshedAt }) => refreshedAt).find(Boolean);
  return { rows, updatedAt, isUnlimited: usageLimitsDisabled };
}

/** Writes a percentage with at most one decimal, such as "42.3%" or "100%". */
export const describePercent = (percent: number) => `${Number(percent.toFixed(1))}%`;

export function formatUsageResetTime(time: unknown) {
  // Only text is parsed: new Date(null) would give a date in 1970 instead of an invalid one.
  const date = new Date(typeof time === 'string' && time ? time : Number.NaN);
  if (Number.isNaN(date.getTime())) return 'Unavailable';
  const words = date.toLocaleString('en-US', {
    month: 'long',
    day: 'numeric',
    year: 'numeric',
    hour: 'numeric',
    minute: '2-digit',
  });
  // The zone name is picked out of the parts for this very date, so it follows daylight saving
  // time.
  const zone = new Intl.DateTimeFormat('en-IN', { timeZoneName: 'short' })
    .formatToParts(date)
    .find(({ type }) => type === 'timeZoneName')?.value;
  return zone ? `${words} ${zone}` : words;
}
