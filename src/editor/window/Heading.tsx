import type { RefObject } from 'react';
import { useEdit } from '../editor-context.tsx';
import styles from './heading.module.css';

const TITLE_MAX_LENGTH = 140;

interface HeadingProps {
  title: RefObject<HTMLInputElement | null>;
  sourceTitle: string;
  sourcePrompt: string;
}

/** What the result will be called, what the picture was made from, and what went wrong. */
export function Heading({ title, sourceTitle, sourcePrompt }: HeadingProps) {
  const error = useEdit((edit) => edit.error);
  return (
    <div className={styles.heading}>
      <input
        ref={title}
        className={styles.title}
        aria-label="Image name"
        data-testid="image-edit-title"
        defaultValue={sourceTitle || 'Edit Image'}
        maxLength={TITLE_MAX_LENGTH}
        spellCheck={false}
        autoComplete="off"
      />
      {sourcePrompt && <p className={styles.prompt}>{sourcePrompt}</p>}
      <div aria-live="polite">
        {error && (
          <p className={styles.error} data-testid="image-edit-error">
            {error}
          </p>
        )}
      </div>
    </div>
  );
}
