import { type ReactNode, useState } from 'react';
import styles from './newest.module.css';

interface NewestProps {
  /** Without this everything is shown. */
  isLong: boolean;
  what: string;
  children: ReactNode;
}

/** The end of something that grows, so that the answer above it stays in sight. */
export function Newest({ isLong, what, children }: NewestProps) {
  const [isWhole, setWhole] = useState(false);
  return (
    <>
      {isLong && (
        <button
          type="button"
          className={styles.all}
          aria-expanded={isWhole}
          aria-label={`Show all ${what}`}
          data-testid="agent-show-all"
          onClick={() => setWhole(!isWhole)}
        >
          {isWhole ? 'Show less' : 'Show all'}
        </button>
      )}
      <div className={isLong && !isWhole ? styles.newest : undefined}>{children}</div>
    </>
  );
}
