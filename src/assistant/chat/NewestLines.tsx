import { type ReactNode, useState } from 'react';
import styles from './newest.module.css';

interface NewestProps {
  /** Whether there is more text than fits. Otherwise all of it is shown. */
  isLong: boolean;
  what: string;
  children: ReactNode;
}

/** Shows the end of a growing text, with a button that shows all of it. */
export function NewestLines({ isLong, what, children }: NewestProps) {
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
