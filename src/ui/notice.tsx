/*
 * Shows a message beside an icon, with the optional button behind the words in the same span.
 */
import { CircleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './notice.module.css';

interface NoticeProps {
  testId: string;
  /** For something to know, when nothing has failed. */
  isPlain?: boolean;
  /** The button that helps. */
  action?: ReactNode;
  children: ReactNode;
}

export function Notice({ testId, isPlain = false, action, children }: NoticeProps) {
  // `undefined` leaves the attribute out, while `false` would be written as "false" and still
  // match a `[data-plain]` selector.
  return (
    <p className={styles.notice} data-plain={isPlain || undefined} data-testid={testId}>
      <CircleAlert size={16} aria-hidden />
      <span>
        {children}
        {action && <span className={styles.action}>{action}</span>}
      </span>
    </p>
  );
}
