import type { ReactNode } from 'react';
import styles from './controls.module.css';

/** A message about the node's next generation. */
export const Hint = ({ children }: { children: ReactNode }) => (
  <p className={styles.notice} role="status" data-testid="node-model-notice">
    {children}
  </p>
);
