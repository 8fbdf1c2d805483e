import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';

interface OfferedSignInDialogProps {
  /** The account that the link would sign in. */
  account: string | null;
  /** The account that is signed in now. */
  current: string | null;
  onDecide(isWanted: boolean): void;
}

/** Asks whether to accept a sign-in link from the browser, which any web page can open. */
export const OfferedSignInDialog = ({ account, current, onDecide }: OfferedSignInDialogProps) => (
  <Dialog
    title={account ? `Sign in as ${account}?` : 'Sign in with a link?'}
    text={
      <>
        A link from your browser wants to sign this window in
        {account ? ` as ${account}` : ' with an account that it does not name'}.{' '}
        {current && `You are signed in as ${current}. `}
        If this is not your account, refuse: whatever you make in somebody else's account is theirs.
      </>
    }
    testId="offered-sign-in"
    onCancel={() => onDecide(false)}
  >
    <Button testId="offered-sign-in-accept" onClick={() => onDecide(true)}>
      Use the link
    </Button>
    <Button testId="offered-sign-in-refuse" look="primary" onClick={() => onDecide(false)}>
      {current ? 'Stay signed in' : 'Stay signed out'}
    </Button>
  </Dialog>
);
