import styles from './status.module.css';

interface StatusProps {
  kind: 'done' | 'waiting' | 'failed';
  testId: string;
  children: string;
}

/** A state in words, with a dot beside them. */
export const Status = ({ kind, testId, children }: StatusProps) => (
  <span role="status" data-testid={testId} className={`${styles.status} ${styles[kind]}`}>
    {children}
  </span>
);
