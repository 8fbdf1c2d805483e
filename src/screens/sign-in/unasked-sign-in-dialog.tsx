/*
 * Asks somebody who is signed in whether a link from the browser may sign the window in again.
 * Cancelling counts as refusing, and the refusing button has the focus, so a hasty key press keeps
 * the present account.
 */
import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';

interface UnaskedSignInDialogProps {
  /**
   * The account signed in now, not the one behind the link.
   */
  account: string | null;
  onDecide(isWanted: boolean): void;
}

/** A sign-in link was opened while somebody is signed in: they decide whether it counts. */
export const UnaskedSignInDialog = ({ account, onDecide }: UnaskedSignInDialogProps) => (
  <Dialog
    title="Sign in with another account?"
    text={
      <>
        A link from your browser wants to sign this window in again. You are signed in
        {account ? ` as ${account}` : ''}. If you did not ask for this, stay signed in.
      </>
    }
    testId="unasked-sign-in"
    onCancel={() => onDecide(false)}
  >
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
  </Dialog>
);
