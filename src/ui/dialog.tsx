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
  /** The ways out. The last one is the one to press, and has the focus. */
  children: ReactNode;
}

/** A question that has to be answered before anything else goes on. */
export const Dialog = ({ title, text, trouble, testId, onCancel, children }: DialogProps) => (
  <Window
    role="alertdialog"
    className={styles.dialog}
    testId={testId}
    closedBy="closerequest"
    firstFocus={`.${styles.ways} > :last-child`}
    onClose={onCancel}
  >
    <WindowTitle>{title}</WindowTitle>
    <p className={styles.text}>{text}</p>
    {trouble && <Notice testId="dialog-trouble">{trouble}</Notice>}
    <div className={styles.ways}>{children}</div>
  </Window>
);
