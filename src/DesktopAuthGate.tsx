import { lazy, Suspense, useLayoutEffect, useState } from 'react';
import { DesktopAuthScreen } from './screens/sign-in/desktop-auth-screen.tsx';
import { OfferedSignInDialog } from './screens/sign-in/offered-sign-in-dialog.tsx';
import { isAccountReady } from './session/session-state.ts';
import { useDesktopAuth } from './session/use-desktop-auth.ts';

/** Starts loading the canvas; called again it answers the same module. */
export const loadCanvas = () => import('./App.tsx');

const App = lazy(loadCanvas);

/** Shows the canvas as soon as the account is ready, and the sign-in screen until then. */
export function DesktopAuthGate() {
  const auth = useDesktopAuth();
  const screen = {
    configured: auth.configured,
    onBrowserSignIn: auth.signInBrowser,
    onEmailSignIn: auth.signInEmail,
    onEmailSignUp: auth.signUpEmail,
    onForgetError: auth.forgetError,
    // A failure is in the session's error already.
    onSignOut: () => auth.signOut().catch(() => {}),
    onRetry: auth.refreshAccess,
  };

  const [isCanvasShown, setCanvasShown] = useState(false);
  const isReady = isAccountReady(auth);
  return (
    <>
      {isReady && (
        <Suspense fallback={null}>
          <App session={auth} />
          <WhileShown tell={setCanvasShown} />
        </Suspense>
      )}
      {/* The same screen from the check of the account until the canvas is there, so that it fades in once. */}
      {!(isReady && isCanvasShown) && (
        <DesktopAuthScreen
          {...screen}
          phase={isReady ? 'checking_session' : auth.phase}
          error={isReady ? null : auth.error}
          isBusy={!isReady && auth.isBusy}
        />
      )}
      {auth.offeredSignIn && (
        <OfferedSignInDialog
          account={auth.offeredSignIn.account}
          current={auth.firebaseUser && (auth.firebaseUser.email ?? 'somebody else')}
          isExpected={auth.phase === 'authenticating'}
          onDecide={auth.decideOfferedSignIn}
        />
      )}
    </>
  );
}

/** Tells whether what it stands beside is shown, or still being loaded. */
function WhileShown({ tell }: { tell(isShown: boolean): void }) {
  useLayoutEffect(() => {
    tell(true);
    return () => tell(false);
  }, [tell]);
  return null;
}
