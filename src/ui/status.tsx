import styles from './status.module.css';

interface StatusProps {
  kind: 'done' | 'waiting' | 'failed';
  testId: string;
  children: string;
}

/** A state as text, with a coloured dot. */
export const Status = ({ kind, testId, children }: StatusProps) => (
  <span role="status" data-testid={testId} className={`${styles.status} ${styles[kind]}`}>
    {children}
  </span>
);
