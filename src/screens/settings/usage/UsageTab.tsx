/*
 * Shows how much of each managed allowance is left, with a button to load the figures again. The
 * account record comes from the session, readManagedUsage turns it into rows, and each row is
 * drawn by Allowance. The tab keeps no state of its own, so a refresh becomes visible when the
 * session passes down a new record, error or busy flag.
 */
import { RefreshCw } from 'lucide-react';
import { Button } from '../../../ui/button.tsx';
import { Notice } from '../../../ui/notice.tsx';
import { Spinner } from '../../../ui/spinner.tsx';
import { describeSignInError } from '../../sign-in/describe-sign-in-error.ts';
import settings from '../settings.module.css';
import type { TabProps } from '../tab-props.ts';
import styles from './usage.module.css';
import {
  describePercent,
  formatUsageResetTime,
  type ManagedUsageRow,
  readManagedUsage,
} from './usage-rows.ts';

/** What is left of the account's monthly allowance. */
export function UsageTab({ session }: TabProps) {
  const { isBusy, error, refreshAccess, entitlement } = session;
  // An error is shown above the rows and does not replace them, so the figures of the present
  // record stay readable after a failed refresh.
  const trouble = describeSignInError(error);
  const { rows, updatedAt, isUnlimited } = readManagedUsage(entitlement);
  return (
    <div className={styles.panel} data-testid="managed-usage-panel">
      <header>
        <h3>Managed usage</h3>
        <p className={settings.dim}>Your current monthly allowances.</p>
      </header>
      {trouble && <Notice testId="usage-trouble">{trouble}</Notice>}
      {rows.map((row) => (
        <Allowance key={row.label} row={row} isUnlimited={isUnlimited} />
      ))}
      <footer className={settings.dim}>
        <Button
          testId="refresh-usage"
          aria-label="Refresh managed usage"
          icon={isBusy ? <Spinner size={14} /> : <RefreshCw size={14} aria-hidden />}
          disabled={isBusy}
          onClick={refreshAccess}
        >
          {isBusy ? 'Refreshing…' : 'Refresh'}
        </Button>
        Updated {formatUsageResetTime(updatedAt)}
      </footer>
    </div>
  );
}

/**
 * The progress bar needs a number, so it is left out when the percentage is unknown. It is also
 * left out for an unlimited account, even if a percentage was sent, since the text then reads
 * "Unlimited quota".
 */
function Allowance({ row, isUnlimited }: { row: ManagedUsageRow; isUnlimited: boolean }) {
  const { label, description, remaining, value, resetAt } = row;
  // This text is used only if the row has no value of its own. With 42.34 remaining it is "42.3%",
  // but a row whose value is "12 left" shows that instead.
  const known = remaining === null ? 'Unavailable' : describePercent(remaining);
  return (
    <section className={styles.allowance} aria-label={label}>
      <div>
        <h4>{label}</h4>
        <p className={settings.dim}>{description}</p>
      </div>
      <p className={styles.left}>
        {value ?? known}
        <small>{isUnlimited ? 'quota' : 'remaining'}</small>
      </p>
      {remaining !== null && !isUnlimited && (
        <div
          className={styles.bar}
          role="progressbar"
          aria-label={`${label} quota remaining`}
          aria-valuenow={remaining}
          aria-valuemin={0}
          aria-valuemax={100}
        >
          <i style={{ width: `${remaining}%` }} />
        </div>
      )}
      <p className={settings.dim}>Monthly allowance</p>
      <p className={`${settings.dim} ${styles.reset}`}>Resets {formatUsageResetTime(resetAt)}</p>
    </section>
  );
}
