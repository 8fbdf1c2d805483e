/*
 * Asks the shell for a provider's balance and turns the answer into short texts for display. Each
 * request first marks the provider as loading in the shared store, then replaces that mark with
 * the described balance or with an error text.
 */
import { messageOf } from '../../../../shared/failure.ts';
import { isBalanceProvider, type ProviderBalance } from '../../../../shared/provider-keys.ts';
import { createAccountStore } from '../../../backend/kept-for-account.ts';
import { callShell } from '../../../backend/shell.ts';
import { formatBalance, isMoney } from '../../../providers/format-balance.ts';
import { useProviderStatuses } from '../../../providers/provider-status.ts';

export interface ProviderBalanceView {
  value?: string;
  detail?: string;
  error?: string;
  isLoading?: boolean;
}

/** The last answer of each provider. */
export const useBalances = createAccountStore<Record<string, ProviderBalanceView>>(() => ({}));

export async function loadProviderBalance(id: string) {
  // An id that fails the provider check, or a provider whose status is not 'valid', ends here with
  // the store untouched.
  if (!isBalanceProvider(id) || useProviderStatuses.getState()[id]?.status !== 'valid') return;
  useBalances.setState({ [id]: { isLoading: true } });
  try {
    const { balance } = await callShell('provider-balance', { providerId: id });
    useBalances.setState({ [id]: describeBalance(balance) });
  } catch (error) {
    useBalances.setState({ [id]: { error: messageOf(error) || 'Network error' } });
  }
}

export function describeBalance(balance: ProviderBalance): ProviderBalanceView {
  const { amount, currency, scope, unlimited, usage } = balance;
  // A usage of 3.5 becomes " · 3.50 used", and zero is shown too; anything but a number adds
  // nothing.
  const used = typeof usage === 'number' ? ` · ${usage.toFixed(2)} used` : '';
  // Only null means that there is no amount, so a zero is still formatted.
  const value = amount === null ? undefined : formatBalance(amount, currency);
  if (scope === 'key') {
    return { value: unlimited ? 'Unlimited' : value, detail: `API key cap${used}` };
  }
  return { value, detail: isMoney(currency) ? 'account balance' : currency };
}
