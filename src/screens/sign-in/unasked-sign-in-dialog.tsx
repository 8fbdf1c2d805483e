import { useEffect, useRef } from 'react';
import { Button } from '../../ui/button.tsx';
import styles from './unasked-sign-in-dialog.module.css';

interface UnaskedSignInDialogProps {
  account: string | null;
  onDecide(isWanted: boolean): void;
}

/** A sign-in link was opened while somebody is signed in: they decide whether it counts. */
export function UnaskedSignInDialog({ account, onDecide }: UnaskedSignInDialogProps) {
  const dialog = useRef<HTMLDialogElement>(null);
  useEffect(() => dialog.current?.showModal(), []);

  return (
    <dialog
      ref={dialog}
      className={styles.dialog}
      aria-labelledby="unasked-sign-in"
      data-testid="unasked-sign-in"
      onCancel={() => onDecide(false)}
    >
      <h2 id="unasked-sign-in" className={styles.heading}>
        Sign in with another account?
      </h2>
      <p className={styles.text}>
        A link from your browser wants to sign this window in again. You are signed in
        {account ? ` as ${account}` : ''}. If you did not ask for this, stay signed in.
      </p>
      <div className={styles.ways}>
        <Button testId="unasked-sign-in-accept" onClick={() => onDecide(true)}>
          Use the link
        </Button>
        <Button
          testId="unasked-sign-in-refuse"
          look="primary"
          autoFocus
          onClick={() => onDecide(false)}
        >
          Stay signed in
        </Button>
      </div>
    </dialog>
  );
}
