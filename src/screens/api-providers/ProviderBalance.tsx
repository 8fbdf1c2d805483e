/*
 * Asks the backend for an account's balance, once for each provider id it is given, and shows the
 * answer as a short text. If the call fails, the error's message appears in the same line.
 */
import { useEffect, useState } from 'react';
import { messageOf } from '../../../shared/failure.ts';
import {
  type ProviderBalance as Balance,
  isBalanceProvider,
} from '../../../shared/provider-keys.ts';
import { callShell } from '../../backend/shell.ts';
import { formatBalance, isMoney } from '../../providers/format-balance.ts';
import styles from './api-providers.module.css';

/** The balance of the person's account, for providers that report one. */
export function ProviderBalance({ id }: { id: string }) {
  const [words, setWords] = useState('');
  useEffect(() => {
    if (!isBalanceProvider(id)) return;
    // The cleanup sets this when the id changes or the component goes, so a late answer can't
    // replace the text of another provider.
    let isGone = false;
    callShell('provider-balance', { providerId: id })
      .then(({ balance }) => describeBalance(balance), messageOf)
      .then((answer) => isGone || setWords(answer));
    return () => {
      isGone = true;
    };
  }, [id]);
  return (
    <p className={styles.balance} data-testid={`api-provider-balance-${id}`}>
      {words}
    </p>
  );
}

function describeBalance({ amount, currency }: Balance) {
  if (amount === null) return '';
  const left = formatBalance(amount, currency);
  // A unit that isn't money is spelled out: "120" in "credits" reads "120 credits left".
  return isMoney(currency) ? `${left} left` : `${left} ${currency} left`;
}
