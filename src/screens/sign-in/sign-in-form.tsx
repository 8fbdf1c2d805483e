/*
 * Lets a person sign in through the browser or with email and password, or create an account with
 * the latter. The form is controlled: each keystroke and change of mode goes to the parent through
 * onEntry and returns as entry. Sending only calls the given callbacks, and their outcome arrives
 * later as a new phase, error or busy flag.
 */
import { type FormEvent, useId } from 'react';
import { Button } from '../../ui/button.tsx';
import { Notice } from '../../ui/notice.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import { TextField } from '../../ui/text-field.tsx';
import type { DesktopAuthScreenProps } from './auth-screen-props.ts';
import { describeSignInError } from './describe-sign-in-error.ts';
import styles from './desktop-auth-screen.module.css';
import googleMark from './google-g-logo.png';

export interface Entry {
  isSignUp: boolean;
  email: string;
  password: string;
  /** Whether the form was sent before: it is shown again after a failed attempt. */
  wasSent: boolean;
}

interface SignInFormProps extends DesktopAuthScreenProps {
  entry: Entry;
  onEntry(entry: Entry): void;
}

export function SignInForm({
  phase,
  error,
  isBusy,
  configured,
  onBrowserSignIn,
  onEmailSignIn,
  onEmailSignUp,
  onForgetError,
  entry,
  onEntry,
}: SignInFormProps) {
  const { isSignUp, email, password, wasSent } = entry;
  // Ties the password field to the status area below. That area is rendered even without a notice,
  // so the reference stays valid and screen readers already know the region when a reason appears.
  const noticeId = useId();
  // Both ways of signing in need these two; the Google button needs its own setting as well.
  const isAvailable = configured.firebase && configured.backend;
  // Tells the two kinds of waiting apart. During the browser's part the Google button shows the
  // spinner if busy and otherwise offers to open the page again, while "Please wait…" on the
  // submit button appears only outside this phase.
  const isWaitingForBrowser = phase === 'authenticating';
  // A reported error takes precedence over the general notice about an unavailable sign-in,
  // because describeSignInError gives null only when there is no error text.
  const sentence =
    describeSignInError(error) ??
    (isAvailable
      ? null
      : 'Sign-in is not available in this build. Please update Morlavex and try again.');

  function submit(event: FormEvent) {
    // Without this the browser would send the form itself and load the page anew.
    event.preventDefault();
    // Marks the attempt before sending. If the form is mounted again after a refusal, the password
    // field takes the focus, and the parent stops announcing the whole card.
    onEntry({ ...entry, wasSent: true });
    const send = isSignUp ? onEmailSignUp : onEmailSignIn;
    // Spaces around the email are dropped, but the password goes out exactly as typed, since
    // spaces can be part of it. The submit button applies the same trim, so an email of spaces
    // alone leaves it disabled.
    send(email.trim(), password);
  }

  function switchMode() {
    // The error belongs to the mode being left: "That email or password is incorrect." would make
    // no sense above a form for a new account. The typed email and password are kept.
    onForgetError();
    onEntry({ ...entry, isSignUp: !isSignUp });
  }

  const label = isSignUp ? 'Create account' : 'Log in';
  return (
    <>
      <h1 className={styles.heading}>
        Welcome to <em>Morlavex</em>
      </h1>
      <p className={styles.text}>
        {isSignUp ? 'Create an account to start building.' : 'Sign in to continue to your canvas.'}
      </p>
      <form className={styles.form} aria-live="off" onSubmit={submit}>
        <Button
          testId="sign-in-google"
          size="large"
          icon={
            isBusy && isWaitingForBrowser ? (
              <Spinner />
            ) : (
              <img src={googleMark} width={18} height={18} alt="" aria-hidden />
            )
          }
          disabled={isBusy || !isAvailable || !configured.google}
          onClick={onBrowserSignIn}
        >
          {isWaitingForBrowser ? 'Open Google again' : 'Continue with Google'}
        </Button>
        <div className={styles.divider} aria-hidden>
          or
        </div>
        <TextField
          id="desktop-auth-email"
          testId="sign-in-email"
          label="Email"
          type="email"
          autoComplete="email"
          placeholder="you@example.com"
          disabled={isBusy}
          value={email}
          onChange={(text) => onEntry({ ...entry, email: text })}
        />
        <TextField
          id="desktop-auth-password"
          testId="sign-in-password"
          label="Password"
          type="password"
          autoComplete={isSignUp ? 'new-password' : 'current-password'}
          placeholder={isSignUp ? 'Create a password' : 'Enter your password'}
          autoFocus={wasSent}
          aria-describedby={noticeId}
          disabled={isBusy}
          value={password}
          onChange={(text) => onEntry({ ...entry, password: text })}
        />
        <Button
          testId="sign-in-submit"
          type="submit"
          look="primary"
          size="large"
          disabled={isBusy || !isAvailable || !email.trim() || !password}
        >
          {isBusy && !isWaitingForBrowser ? 'Please wait…' : label}
        </Button>
        <Button
          testId="sign-in-switch"
          look="quiet"
          className={styles.switch}
          disabled={isBusy}
          onClick={switchMode}
        >
          {isSignUp ? 'Already have an account? Log in' : 'New to Morlavex? Create an account'}
        </Button>
      </form>
      <div id={noticeId} role="status" className={styles.reason}>
        {sentence && <Notice testId="sign-in-notice">{sentence}</Notice>}
      </div>
    </>
  );
}
