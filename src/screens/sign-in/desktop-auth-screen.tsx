/*
 * Covers the window while nobody is signed in and chooses its content by the session's phase: a
 * loading view, the sign-in form or an error view with ways out. The animated background is loaded
 * separately and late, and a failure in it leaves the card usable. What the person types is kept
 * in DesktopAuthScreen and handed to the form, while all actions go back through the props.
 */
import { CircleAlert, LogOut, RefreshCw } from 'lucide-react';
import { lazy, type ReactNode, Suspense, useEffect, useState } from 'react';
import { Button } from '../../ui/button.tsx';
import { CrashGuard } from '../../ui/crash-guard.tsx';
import { Spinner } from '../../ui/spinner.tsx';
import type { DesktopAuthScreenProps } from './auth-screen-props.ts';
import { describeSignInError } from './describe-sign-in-error.ts';
import styles from './desktop-auth-screen.module.css';
import logo from './morlavex-logo-transparent.png';
import { SignInForm } from './sign-in-form.tsx';

/**
 * React's lazy expects a default export, so the named one is wrapped. The import starts only when
 * Backdrop first renders the component, after its delay.
 */
const DesktopAuthWarpBackground = lazy(async () => ({
  default: (await import('./desktop-auth-warp-background.tsx')).DesktopAuthWarpBackground,
}));

const BACKDROP_DELAY_MS = 300;
/** A remembered account is signed in before. Drawing the pattern meanwhile would slow that down. */
const BACKDROP_DELAY_WHILE_CHECKING_MS = 3000;
/**
 * Kept outside the component so that it outlives unmounting: a later sign-in screen starts with
 * the background at once instead of waiting again.
 */
let isBackdropShown = false;

/** The animated background, which takes time to load and to draw. Once shown, it stays. */
function Backdrop({ isChecking }: { isChecking: boolean }) {
  const [isShown, setShown] = useState(isBackdropShown);
  useEffect(() => {
    const show = () => {
      isBackdropShown = true;
      setShown(true);
    };
    const delay = isChecking ? BACKDROP_DELAY_WHILE_CHECKING_MS : BACKDROP_DELAY_MS;
    // A change of isChecking clears this timer and starts a new one from zero. If checking ends
    // after 1000 ms, the background is due at 1300 ms, not at 3000 ms.
    const timer = setTimeout(show, delay);
    return () => clearTimeout(timer);
  }, [isChecking]);
  return isShown && <DesktopAuthWarpBackground />;
}

/** The sign-in screen, which covers the window until the account is ready. */
export function DesktopAuthScreen(props: DesktopAuthScreenProps) {
  const { phase } = props;
  // This lives here and not in SignInForm because the form is unmounted while another view is
  // shown. The email, password and mode are therefore still there when it returns.
  const [entry, setEntry] = useState({ isSignUp: false, email: '', password: '', wasSent: false });
  const hasForm = phase === 'signed_out' || phase === 'authenticating';

  return (
    <main className={styles.screen} data-canvas-theme="dark" data-testid="sign-in-screen">
      <CrashGuard instead={null}>
        <Suspense fallback={null}>
          <Backdrop isChecking={phase === 'checking_session'} />
        </Suspense>
      </CrashGuard>
      <div
        className={`${styles.card} ${phase === 'checking_session' ? styles.passing : ''}`}
        // When the form comes back after a refusal, only the reason is new.
        aria-live={hasForm && entry.wasSent ? 'off' : 'polite'}
      >
        {view()}
      </div>
    </main>
  );

  // Called as a function, not rendered as a component. A component defined in here would be a new
  // type at each render, so React would mount the form anew and the field being typed in would
  // lose its focus. A phase that is neither checking nor one of the form's two ends in the error
  // view.
  function view() {
    if (phase === 'checking_session') return <LoadingView />;
    if (!hasForm) return <ErrorView {...props} />;
    return (
      <>
        <Logo />
        <SignInForm {...props} entry={entry} onEntry={setEntry} />
      </>
    );
  }
}

const Logo = () => <img className={styles.logo} src={logo} alt="Morlavex" />;

const LoadingView = () => (
  <>
    <div className={styles.turning}>
      <Logo />
      <Spinner size={72} />
    </div>
    <Heading>
      Getting <em>Morlavex</em> ready
    </Heading>
    <p className={styles.text}>Restoring your session and preparing the canvas.</p>
  </>
);

/**
 * Trying again needs a configured backend, but signing out does not, so the person still has a way
 * out when a retry is impossible.
 */
function ErrorView({ error, isBusy, configured, onRetry, onSignOut }: DesktopAuthScreenProps) {
  return (
    <>
      <Logo />
      <Heading>
        <CircleAlert className={styles.failed} size={20} aria-hidden />
        We could not load your <em>account</em>
      </Heading>
      <p className={styles.text}>
        {describeSignInError(error) ??
          'Your work is still on this device. Try connecting again to continue.'}
      </p>
      <div className={styles.ways}>
        <Button
          testId="sign-in-retry"
          look="primary"
          size="large"
          icon={isBusy ? <Spinner /> : <RefreshCw size={16} />}
          disabled={isBusy || !configured.backend}
          onClick={onRetry}
        >
          Try again
        </Button>
        <Button
          testId="sign-in-sign-out"
          size="large"
          icon={<LogOut size={16} />}
          disabled={isBusy}
          onClick={onSignOut}
        >
          Sign out
        </Button>
      </div>
    </>
  );
}

const Heading = ({ children }: { children: ReactNode }) => (
  <h1 className={styles.heading}>{children}</h1>
);
