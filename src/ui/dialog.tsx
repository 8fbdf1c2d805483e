import type { ReactNode } from 'react';
import styles from './dialog.module.css';
import { Notice } from './notice.tsx';
import { Window, WindowTitle } from './window.tsx';

interface DialogProps {
  title: string;
  text: ReactNode;
  trouble?: string;
  testId?: string;
  onCancel(): void;
  /** The buttons, the main one last. The last one that destroys nothing has the focus. */
  children: ReactNode;
}

/** A question that has to be answered before the person can go on. */
export const Dialog = ({ title, text, trouble, testId, onCancel, children }: DialogProps) => (
  <Window
    role="alertdialog"
    className={styles.dialog}
    testId={testId}
    closedBy="closerequest"
    firstFocus={`.${styles.ways} > :nth-last-child(1 of :not([data-look="danger"]))`}
    onClose={onCancel}
  >
    <WindowTitle>{title}</WindowTitle>
    <p className={styles.text}>{text}</p>
    {trouble && <Notice testId="dialog-trouble">{trouble}</Notice>}
    <div className={styles.ways}>{children}</div>
  </Window>
);
