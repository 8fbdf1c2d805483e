import { CircleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import styles from './notice.module.css';

export function Notice({ testId, children }: { testId: string; children: ReactNode }) {
  return (
    <p className={styles.notice} data-testid={testId}>
      <CircleAlert size={16} aria-hidden />
      <span>{children}</span>
    </p>
  );
}
