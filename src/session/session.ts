import { messageOf } from '../../shared/failure.ts';
import type { PageBridge } from '../../shared/page-bridge.ts';
import { createManagedProviderPolling } from './managed-provider-polling.ts';
import { createSessionCore } from './session-core.ts';
import type { SessionDependencies } from './session-dependencies.ts';
import { isAccountReady } from './session-state.ts';
import { type BrowserSignInSettings, createSignInActions } from './sign-in-actions.ts';
import { VERIFIED_SESSION_KEY } from './verified-session.ts';

/** The event that is sent whenever a part of the account's allowance was used. */
export const USAGE_EVENT = 'morlavex:managed-usage-updated';

/**
 * How often it is checked whether the token has to be renewed. After the computer wakes, it has run out, and
 * orders wait for the new one.
 */
const RENEWAL_MS = 5000;

export type Session = ReturnType<typeof createSession>;

/** The session of the window, from the sign-in to the sign-out. */
export function createSession(
  dependencies: SessionDependencies,
  settings: BrowserSignInSettings,
  onBrowserAuth?: PageBridge['onBrowserAuthTokenEvent'],
) {
  const { signIn, cloud } = dependencies;
  const core = createSessionCore(dependencies);
  const { putProvider, acceptBrowserAuth, ...actions } = createSignInActions(
    core,
    dependencies,
    settings,
    onBrowserAuth !== undefined,
  );
  const polling = createManagedProviderPolling({
    getIdToken: signIn.getSignInIdToken,
    ensureManagedProvider: cloud.ensureManagedProvider,
    accept: putProvider,
  });

  function refreshUsage() {
    core.refreshSession({ silent: true });
  }

  /** Starts following the sign-in service and other pages. Returns the function that stops it. */
  function start() {
    const ending = new AbortController();
    const { signal } = ending;
    const userIdAtStart = core.restoreAtStart();

    const endings = [
      signIn.subscribeSignInUser(core.acceptSignInReport),
      core.store.subscribe((state) =>
        polling.update({
          userId: state.firebaseUser?.uid,
          isAccountReady: isAccountReady(state),
          provider: state.session?.managedProvider,
        }),
      ),
      polling.stop,
      onBrowserAuth?.(acceptBrowserAuth),
      core.abandonSteps,
    ];

    const onStorage = ({ key }: StorageEvent) => {
      if (key === null || key === VERIFIED_SESSION_KEY) core.followOtherPages(userIdAtStart);
    };
    window.addEventListener('storage', onStorage, { signal });

    let settledUsage: ReturnType<typeof setTimeout> | undefined;
    const onUsage = () => {
      refreshUsage();
      clearTimeout(settledUsage);
      settledUsage = setTimeout(refreshUsage, 1500);
    };
    window.addEventListener(USAGE_EVENT, onUsage, { signal });

    const renewal = setInterval(core.renewToken, RENEWAL_MS);

    signIn.ensureSignInReady().catch((failure) => {
      if (signal.aborted) return;
      const error = messageOf(failure) || 'Development Firebase auto-login failed';
      core.store.setState({ phase: 'backend_error', error });
    });

    return () => {
      ending.abort();
      clearTimeout(settledUsage);
      clearInterval(renewal);
      for (const end of endings) end?.();
    };
  }

  return {
    store: core.store,
    actions,
    start,
    configured: {
      firebase: signIn.isConfigured,
      google: signIn.isConfigured,
      backend: cloud.isConfigured(),
    },
  };
}
