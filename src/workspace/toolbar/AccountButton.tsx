/*
 * Draws the account button of the toolbar, with a mark when the session has an error. The picture
 * is the account's photo if it loads, and otherwise one generated from the user's id and the date.
 */
import { useState } from 'react';
import { openSettings } from '../../screens/settings/open-state.ts';
import type { DesktopAuth } from '../../session/use-desktop-auth.ts';
import { useSounds } from '../../ui/sounds/use-sounds.ts';
import { Tooltip } from '../../ui/tooltip/Tooltip.tsx';
import styles from './account-button.module.css';
import { SeededAvatar } from './SeededAvatar.tsx';

/** The person's photo, which opens the settings. */
export function AccountButton({ session }: { session: DesktopAuth }) {
  const { playClickSound, playHoverSound } = useSounds();
  const { firebaseUser, error } = session;
  // Without a session the user is undefined, and so is the id passed on; the picture then uses
  // "guest".
  const { user } = session.session ?? {};
  return (
    <Tooltip label="Account" placement="right">
      <button
        type="button"
        className={styles.account}
        aria-label="Account"
        aria-haspopup="dialog"
        data-testid="account-button"
        onMouseEnter={playHoverSound}
        onClick={() => {
          playClickSound();
          openSettings();
        }}
      >
        <Picture
          profilePhotoUrl={firebaseUser?.photoURL}
          profileUserId={user?.firebaseUid || user?.id}
        />
        {error && <span className={styles.trouble} role="img" aria-label="Needs attention" />}
      </button>
    </Tooltip>
  );
}

/** The account's photo, or else a generated picture that changes every day. */
function Picture({
  profilePhotoUrl,
  profileUserId,
}: {
  profilePhotoUrl?: string | null;
  profileUserId?: string;
}) {
  const [brokenPhotoUrl, setBrokenPhotoUrl] = useState<string>();
  // The failed address is remembered, not just the failure, so a new photo is tried again without
  // a reset.
  if (profilePhotoUrl && profilePhotoUrl !== brokenPhotoUrl) {
    return (
      <img
        className={styles.photo}
        src={profilePhotoUrl}
        alt=""
        onError={() => setBrokenPhotoUrl(profilePhotoUrl)}
      />
    );
  }
  // The first ten characters are the date in UTC, so the seed, such as "guest:2026-01-01", changes
  // at midnight UTC and not at local midnight.
  const today = new Date().toISOString().slice(0, 10);
  return <SeededAvatar seed={`${profileUserId || 'guest'}:${today}`} pattern="dither" radius={8} />;
}
