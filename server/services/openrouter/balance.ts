/*
 * Asks OpenRouter for the credits of the account and, if that fails, for the limit of the key
 * itself.
 */
import { fieldsOf, numberOf } from '../../../shared/fields.ts';
import type { ProviderBalance } from '../../../shared/provider-keys.ts';
import { askWithKey } from '../providers/ask-with-key.ts';
import { openRouterAddress } from './api.ts';

/**
 * Reads the balance. Only management keys can read the account's credits; other keys can read their
 * own limit.
 */
export async function readOpenRouterBalance(key = ''): Promise<ProviderBalance> {
  const headers = { Authorization: `Bearer ${key.trim()}` };
  const ask = async (path: string) =>
    fieldsOf((await askWithKey(openRouterAddress(path), { headers })).data);
  // Any failure here, not just a refusal, leads to the question about the key; a failure of that
  // second one reaches the caller.
  const account = await ask('/credits').catch(() => undefined);
  if (account) {
    const [credits, used] = [numberOf(account.total_credits), numberOf(account.total_usage)];
    // Credits of 25 with 7.5 used leave 17.5. If either number is missing, the amount is null
    // rather than a wrong balance.
    const amount = credits === undefined || used === undefined ? null : credits - used;
    return { amount, currency: 'USD', scope: 'account' };
  }
  // A remaining limit of null marks the key as unlimited, whereas a missing one leaves the amount
  // unknown without that mark.
  const { limit_remaining: left, usage } = await ask('/key');
  return {
    amount: numberOf(left) ?? null,
    currency: 'USD',
    scope: 'key',
    unlimited: left === null,
    usage: numberOf(usage) ?? null,
  };
}
