/*
 * Shows the account's picture as a button and opens a popover with the name, any sign-in trouble
 * and the way to sign out. The browser opens and closes the popover through its id, and the
 * component only follows along in isOpen. All account data and actions come from the session
 * passed in; the one thing kept besides isOpen is the address of a photo that failed to load.
 */
import { LogOut, RefreshCw } from 'lucide-react';
import { useState } from 'react';
import { describeSignInError } from '../../screens/sign-in/describe-sign-in-error.ts';
import type { DesktopAuth } from '../../session/use-desktop-auth.ts';
import { Button } from '../../ui/button.tsx';
import { Notice } from '../../ui/notice.tsx';
import popupStyles from '../../ui/popup.module.css';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Spinner } from '../../ui/spinner.tsx';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import styles from './account-menu.module.css';
import { SeededAvatar } from './SeededAvatar.tsx';

/** Who is signed in, and the way out. */
export function AccountMenu({ session }: { session: DesktopAuth }) {
  // Serves only aria-expanded. It is set from the toggle event, so it stays right when a press
  // outside or Escape closes the menu.
  const [isOpen, setOpen] = useState(false);
  const { playClickSound, playHoverSound } = useSounds();
  const { firebaseUser, error, isBusy } = session;
  const { user } = session.session ?? {};
  // The address from Firebase comes first, then the one from the session's user.
  const email = firebaseUser?.email ?? user?.email ?? '';
  // Without a display name the address takes its place, and the menu then leaves out the second
  // line because both are equal. With neither, it reads "Your account".
  const name = firebaseUser?.displayName || email || 'Your account';
  // The mark on the button and the notice in the menu both depend on this text, not on the error
  // itself, so one never appears without the other.
  const trouble = describeSignInError(error);

  // The id "account-menu" must match popoverTarget, since the click handler only plays the sound.
  // While the session is busy, "Try again" is disabled and shows a spinner, so a second press
  // can't start another refresh.
  return (
    <>
      <Tooltip label="Account" placement="right">
        <button
          type="button"
          className={styles.account}
          popoverTarget="account-menu"
          aria-label="Account"
          aria-expanded={isOpen}
          data-testid="account-button"
          onMouseEnter={playHoverSound}
          onClick={playClickSound}
        >
          <Picture photo={firebaseUser?.photoURL} userId={user?.firebaseUid || user?.id} />
          {trouble && <span className={styles.trouble} role="img" aria-label="Needs attention" />}
        </button>
      </Tooltip>
      <section
        id="account-menu"
        popover="auto"
        className={`${popupStyles.popup} ${styles.menu}`}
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

/** Without a photo, a picture that is new each day. */
function Picture({ photo, userId }: { photo?: string | null; userId?: string }) {
  const [brokenPhoto, setBrokenPhoto] = useState<string>();
  // Only the address that failed is skipped; when the account gets another photo, that one is
  // tried.
  if (photo && photo !== brokenPhoto) {
    return (
      <img className={styles.photo} src={photo} alt="" onError={() => setBrokenPhoto(photo)} />
    );
  }
  // The date is in UTC and is taken at render, so an open window shows the new day's picture only
  // once something renders it again.
  const today = new Date().toISOString().slice(0, 10);
  return <SeededAvatar seed={`${userId || 'guest'}:${today}`} pattern="dither" radius={8} />;
}
