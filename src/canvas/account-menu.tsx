/*
 * Shows the account as a button that opens a popover with the name, any sign-in trouble and the
 * way to sign out. The browser opens and closes the popover through the matching id; the component
 * only follows along. Everything about the account comes from `session`, whose error decides
 * whether the warning and the retry button appear.
 */
import { LogOut, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { describeSignInError } from '../screens/sign-in/describe-sign-in-error.ts';
import type { DesktopAuth } from '../session/use-desktop-auth.ts';
import { Button } from '../ui/button.tsx';
import { Notice } from '../ui/notice.tsx';
import { Spinner } from '../ui/spinner.tsx';
import styles from './account-menu.module.css';

/** Who is signed in, and the way out. */
export function AccountMenu({ session }: { session: DesktopAuth }) {
  const [isOpen, setOpen] = useState(false);
  const { firebaseUser, error, isBusy } = session;
  // The Firebase user comes first, then the user of the session; the empty string stands for no
  // address.
  const email = firebaseUser?.email ?? session.session?.user?.email ?? '';
  // `||` also skips an empty display name, so the avatar has a letter to show.
  const name = firebaseUser?.displayName || email || 'Your account';
  // One value controls three things: the mark on the button, the notice and "Try again".
  const trouble = describeSignInError(error);

  // `isOpen` is set only by the popover's toggle event, so `aria-expanded` is right even when
  // Escape or a click outside closes it. A failed sign-out is caught here, or it would surface as
  // an unhandled rejection.
  return (
    <>
      <button
        type="button"
        className={styles.account}
        popoverTarget="account-menu"
        aria-expanded={isOpen}
        data-testid="account-button"
      >
        <Avatar name={name} photo={firebaseUser?.photoURL} />
        <span className={styles.name}>{name}</span>
        {trouble && <span className={styles.trouble} role="img" aria-label="Needs attention" />}
      </button>
      <section
        id="account-menu"
        popover="auto"
        className={styles.menu}
        aria-label="Account"
        data-testid="account-menu"
        onToggle={(event) => setOpen(event.newState === 'open')}
      >
        <p className={styles.who}>
          <small>Signed in as</small>
          {name}
          {email && email !== name && <small>{email}</small>}
        </p>
        {trouble && (
          <>
            <Notice testId="account-notice">{trouble}</Notice>
            <Button
              testId="account-try-again"
              look="quiet"
              className={styles.item}
              icon={isBusy ? <Spinner size={14} /> : <RefreshCw size={14} />}
              disabled={isBusy}
              onClick={session.refreshAccess}
            >
              Try again
            </Button>
          </>
        )}
        <Button
          testId="sign-out"
          look="quiet"
          className={styles.item}
          icon={<LogOut size={14} />}
          onClick={() => session.signOut().catch(() => {})}
        >
          Sign out
        </Button>
      </section>
    </>
  );
}

/**
 * Falls back to the first letter of the name when there is no photo or it fails to load. Spreading
 * the name splits it by code points, so a leading emoji isn't cut in half.
 */
function Avatar({ name, photo }: { name: string; photo?: string | null }) {
  const [isBroken, setBroken] = useState(false);
  return photo && !isBroken ? (
    <img className={styles.avatar} src={photo} alt="" onError={() => setBroken(true)} />
  ) : (
    <span className={styles.avatar} aria-hidden>
      {[...name][0]?.toUpperCase()}
    </span>
  );
}
