/*
 * Counts the uses of the AI image tools against a monthly limit and reports the usage. The only
 * state is the list of reservations that the caller passes in: reserving appends to it in place,
 * releasing removes from it, and the sum of this month's units is computed anew each time. Months
 * begin and end in UTC.
 */
import { randomUUID } from 'node:crypto';
import { type Fields, Refusal } from '../http/call.ts';
import type { Reservation } from './account.ts';
import { MODELS_BY_SCOPE } from './managed-access.ts';

const { reve: TOOLS } = MODELS_BY_SCOPE;
const IMAGE_TOOL_LIMIT = 40;
const MONTHLY_CHAT_BUDGET_USD = 20;

export function reserve(reservations: Reservation[], request: Fields): Reservation {
  const requestId = String(request.requestId ?? '');
  const units = Number(request.units);
  // A missing `units` becomes NaN and is refused here, while the text "3" counts as 3.
  if (!requestId || !Number.isInteger(units) || units < 1) {
    throw new Refusal(400, 'A reservation needs a requestId and units');
  }
  const { feature, provider, model } = request;
  if (feature !== 'image-tools' || provider !== 'fal' || !TOOLS.includes(String(model))) {
    throw new Refusal(400, 'Only the AI image tools are counted by their uses');
  }
  // This comes before the limit check, so a retried request gets its first reservation back: it
  // neither counts twice nor fails once the allowance is used up.
  const repeated = reservations.find((one) => one.requestId === requestId);
  if (repeated) return repeated;

  // Exactly 40 is allowed: with 38 used, 2 more pass, but 3 are refused.
  if (unitsThisMonth(reservations) + units > IMAGE_TOOL_LIMIT) {
    throw new Refusal(429, 'The monthly allowance of AI image operations is used up', {
      code: 'REVE_MONTHLY_LIMIT_REACHED',
      limit: IMAGE_TOOL_LIMIT,
      resetAt: monthEnd(),
    });
  }
  const reservation = { id: randomUUID(), requestId, units, reservedAt: Date.now() };
  reservations.push(reservation);
  return reservation;
}

export function release(reservations: Reservation[], id: string) {
  const index = reservations.findIndex((one) => one.id === id);
  // Without this check, `splice(-1, 1)` would remove the last reservation in the list.
  if (index < 0) throw new Refusal(404, 'Reservation not found');
  reservations.splice(index, 1);
}

/**
 * Only the `reve` figures depend on the reservations; chat and media report a full allowance.
 */
export function usageOf(reservations: readonly Reservation[]) {
  const used = unitsThisMonth(reservations);
  const refreshedAt = new Date().toISOString();
  return {
    managedChat: {
      monthlyBudgetUsd: MONTHLY_CHAT_BUDGET_USD,
      remainingBudgetUsd: MONTHLY_CHAT_BUDGET_USD,
      budgetResetAt: monthEnd(),
      refreshedAt,
    },
    managedMedia: { quotaRemainingPercent: 100, budgetResetAt: monthEnd(), refreshedAt },
    reve: {
      usedOperations: used,
      reservedOperations: 0,
      limitOperations: IMAGE_TOOL_LIMIT,
      remainingOperations: IMAGE_TOOL_LIMIT - used,
      windowEnd: monthEnd(),
      refreshedAt,
    },
  };
}

function unitsThisMonth(reservations: readonly Reservation[]) {
  const start = monthStart(0);
  return reservations
    .filter(({ reservedAt }) => reservedAt >= start)
    .reduce((sum, { units }) => sum + units, 0);
}

const monthEnd = () => new Date(monthStart(1)).toISOString();

function monthStart(monthsAhead: number) {
  const now = new Date();
  // `Date.UTC` carries a month of 12 over into the next year, so in December `monthStart(1)` gives
  // 1 January.
  return Date.UTC(now.getUTCFullYear(), now.getUTCMonth() + monthsAhead);
}
