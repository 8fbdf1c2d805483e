import { lazy, Suspense } from 'react';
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

  return (
    <>
      {isAccountReady(auth) ? (
        <Suspense
          fallback={
            <DesktopAuthScreen {...screen} phase="checking_session" error={null} isBusy={false} />
          }
        >
          <App session={auth} />
        </Suspense>
      ) : (
        <DesktopAuthScreen {...screen} phase={auth.phase} error={auth.error} isBusy={auth.isBusy} />
      )}
      {auth.offeredSignIn && (
        <OfferedSignInDialog
          account={auth.offeredSignIn.account}
          current={auth.firebaseUser && (auth.firebaseUser.email ?? 'somebody else')}
          onDecide={auth.decideOfferedSignIn}
        />
      )}
    </>
  );
}
