import { type ReactNode, useEffect, useId, useRef } from 'react';
import styles from './dialog.module.css';
import { Notice } from './notice.tsx';

interface DialogProps {
  title: string;
  text: ReactNode;
  trouble?: string;
  testId?: string;
  onCancel(): void;
  /** The ways out, the one to press last. */
  children: ReactNode;
}

/** A question that has to be answered before anything else goes on. */
export function Dialog({ title, text, trouble, testId, onCancel, children }: DialogProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  const heading = useId();
  useEffect(() => dialog.current?.showModal(), []);
  return (
    <dialog
      ref={dialog}
      className={styles.dialog}
      role="alertdialog"
      aria-labelledby={heading}
      data-testid={testId}
      onCancel={onCancel}
    >
      <h2 id={heading} className={styles.heading}>
        {title}
      </h2>
      <p className={styles.text}>{text}</p>
      {trouble && <Notice testId="dialog-trouble">{trouble}</Notice>}
      <div className={styles.ways}>{children}</div>
    </dialog>
  );
}
