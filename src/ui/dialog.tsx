import { type ReactNode, useId } from 'react';
import styles from './dialog.module.css';
import { Notice } from './notice.tsx';
import { Window, WindowTitle } from './window.tsx';

interface DialogProps {
  title: string;
  text?: ReactNode;
  /** What the person fills in. */
  field?: ReactNode;
  trouble?: string;
  testId?: string;
  onCancel(): void;
  /** The buttons, the main one last. The last one that destroys nothing has the focus. */
  children: ReactNode;
}

/** A question that has to be answered before the person can go on. */
export function Dialog({ title, text, field, trouble, testId, onCancel, children }: DialogProps) {
  const textId = useId();
  return (
    <Window
      role="alertdialog"
      aria-describedby={text ? textId : undefined}
      className={styles.dialog}
      testId={testId}
      closedBy="closerequest"
      firstFocus={`.${styles.ways} > :nth-last-child(1 of :not([data-look="danger"]))`}
      onClose={onCancel}
    >
      <WindowTitle>{title}</WindowTitle>
      {text && (
        <p id={textId} className={styles.text}>
          {text}
        </p>
      )}
      {field && <div className={styles.text}>{field}</div>}
      {trouble && (
        <div role="alert">
          <Notice testId="dialog-trouble">{trouble}</Notice>
        </div>
      )}
      <div className={styles.ways}>{children}</div>
    </Window>
  );
}
