import { Button } from '../../ui/button.tsx';
import { Dialog } from '../../ui/dialog.tsx';

interface OfferedSignInDialogProps {
  /** The account that the link would sign in. */
  account: string | null;
  /** The account that is signed in now. */
  current: string | null;
  /** Whether the person has just begun to sign in through the browser. */
  isExpected: boolean;
  onDecide(isWanted: boolean): void;
}

/**
 * Asks whether to accept a sign-in link from the browser, which any web page can open. For somebody who has
 * just asked for one, accepting it is the main button.
 */
export function OfferedSignInDialog({
  account,
  current,
  isExpected,
  onDecide,
}: OfferedSignInDialogProps) {
  const accept = (
    <Button
      key="accept"
      testId="offered-sign-in-accept"
      look={isExpected ? 'primary' : undefined}
      onClick={() => onDecide(true)}
    >
      Use the link
    </Button>
  );
  const refuse = (
    <Button
      key="refuse"
      testId="offered-sign-in-refuse"
      look={isExpected ? undefined : 'primary'}
      onClick={() => onDecide(false)}
    >
      {current ? 'Stay signed in' : 'Stay signed out'}
    </Button>
  );
  return (
    <Dialog
      title={account ? `Sign in as ${account}?` : 'Sign in with a link?'}
      text={
        <>
          A link from your browser wants to sign this window in
          {account ? ` as ${account}` : ' with an account that it does not name'}.{' '}
          {current && `You are signed in as ${current}. `}
          If this is not your account, refuse: whatever you make in somebody else's account is
          theirs.
        </>
      }
      testId="offered-sign-in"
      onCancel={() => onDecide(false)}
    >
      {isExpected ? [refuse, accept] : [accept, refuse]}
    </Dialog>
  );
}
