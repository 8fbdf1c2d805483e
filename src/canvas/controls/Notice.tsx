import type { ReactNode } from 'react';
import styles from './controls.module.css';

/** Something to know before one presses Generate. */
export const Notice = ({ children }: { children: ReactNode }) => (
  <p className={styles.notice} role="status" data-testid="node-model-notice">
    {children}
  </p>
);
