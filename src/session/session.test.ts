/*
 * Drives a whole session, as createSession builds it, against a fake sign-in service, a fake
 * account service and a fake browser, and checks what a person would end up with. Most tests open
 * a window with openWindow, act through the returned session actions, a sign-in link or a window
 * event, then settle and read the store. Fake timers run the periodic renewals on demand, so time
 * passes only where a test advances it. The map of stored values is shared by all windows of a
 * test, which lets one window find what an earlier one has remembered.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { AccountSession } from '../../shared/account-session.ts';
import { Failure } from '../../shared/failure.ts';
import type { BrowserAuthPayload } from '../../shared/page-bridge.ts';
import { accountOf, fakeBrowser, fakeCloud, fakeHostedSignIn, offline, refused } from './fakes.ts';
import { createSession, USAGE_EVENT } from './session.ts';
import { isAccountReady } from './session-state.ts';
import { createSignInClient } from './sign-in-client.ts';
import { rememberVerifiedSession, VERIFIED_SESSION_KEY } from './verified-session.ts';

let stored: Map<string, string>;
/**
 * The stop functions of the sessions that a test has started. A test may open more than one
 * window, so they are collected here.
 */
const endings: (() => void)[] = [];

beforeEach(() => {
  // The clock has to be faked before a session starts, or its timers would run in real time.
  vi.useFakeTimers();
  // refreshSession logs each failed load, and many tests cause one on purpose.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  stored = fakeBrowser();
});

afterEach(() => {
  // splice(0) empties the list as it hands it over, so no session is stopped again after the next
  // test. Sessions end while the fake globals and timers that they started with are still in
  // place.
  for (const end of endings.splice(0)) end();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  vi.useRealTimers();
});

/**
 * Moving the clock by 0 ms still lets pending promise callbacks run, so chains of awaits such as
 * report, token and exchange get to their end without reaching later timers.
 */
const settle = () => vi.advanceTimersByTimeAsync(0);

interface Situation {
  /**
   * The user whom the sign-in service already has at the start. Left out, nobody is signed in.
   */
  signedIn?: string;
  /** The user of the stored session. */
  remembered?: string;
  /** Whether the shell remembers the same account. */
  restored?: boolean;
  /**
   * Replaces single functions of the fake account service; the others keep their usual answers.
   */
  cloud?: Partial<ReturnType<typeof fakeCloud>>;
}

/**
 * Starts a session and returns once its first load has settled. An exchange that a test leaves
 * pending is still running then.
 */
async function openWindow({ signedIn, remembered, restored = true, cloud: cases }: Situation = {}) {
  // Has to be stored before the session starts, because the core looks for a remembered session
  // while it opens.
  if (remembered) rememberVerifiedSession(remembered, { firebaseUid: remembered });
  const hosted = fakeHostedSignIn(signedIn);
  const cloud = { ...fakeCloud(), ...cases };
  const onAccount = vi.fn();
  let openLink: (payload: BrowserAuthPayload) => void = () => {};
  const session = createSession(
    {
      signIn: createSignInClient(hosted, undefined),
      cloud,
      // Passing this function makes the window act as one inside the shell. With restored set to
      // false, restore gives up and the remembered account isn't opened early.
      restoreLocalAccount: async () => ({ restored }),
      onAccount,
    },
    { websiteBaseUrl: 'https://site.example', returnScheme: 'morlavex' },
    (listener) => {
      // The object returned below takes the value that openLink has at that moment, so the
      // listener must be registered by the time the window has settled.
      openLink = listener;
      return () => {};
    },
  );
  endings.push(session.start());
  await settle();
  return {
    hosted,
    cloud,
    onAccount,
    openLink,
    ...session.actions,
    // A function, so that each call reads the current state and not the one at opening.
    state: () => session.store.getState(),
  };
}

/** A promise that the test resolves. */
function later<Value>() {
  // Every call of the operation gets this same promise, so one resolve answers all of them.
  const { promise, resolve, reject } = Promise.withResolvers<Value>();
  return { operation: vi.fn(() => promise), resolve, reject };
}

test('a signed-in user gets the account, and is remembered for the next start', async () => {
  const { state, onAccount } = await openWindow({ signedIn: 'mira' });
  // Exactly one call: the account is reported once it is accepted, not for each step on the way.
  expect(onAccount.mock.calls).toEqual([['mira', 'mira@example.com']]);
  expect(state()).toMatchObject({
    phase: 'account_ready',
    isBusy: false,
    entitlement: { managedModels: ['nano'], usage: { images: 3 } },
  });
  expect(JSON.parse(stored.get(VERIFIED_SESSION_KEY)!)).toMatchObject({ uid: 'mira' });
});

test('an exchange that is answered after the sign-out changes nothing', async () => {
  const exchange = later<AccountSession>();
  const { state, signOut } = await openWindow({
    signedIn: 'mira',
    cloud: { exchangeFirebaseToken: exchange.operation },
  });
  await signOut();
  // The answer is a good one, but its step is no longer the latest. Without the isLatest check,
  // acceptAccount would open the account again and store it anew.
  exchange.resolve(accountOf('mira'));
  await settle();
  expect(state()).toMatchObject({ phase: 'signed_out', session: null, isBusy: false });
  expect(stored.has(VERIFIED_SESSION_KEY)).toBe(false);
});

test('a second user who signs in while the first still loads gets their own account', async () => {
  const first = later<AccountSession>();
  // The fake token of a user is the user's id. The token "mira" therefore waits for the test,
  // while "noor" is answered at once.
  const { state, signInEmail, cloud } = await openWindow({
    signedIn: 'mira',
    cloud: {
      exchangeFirebaseToken: vi.fn(async (token) =>
        token === 'mira' ? first.operation() : accountOf(token),
      ),
    },
  });
  await signInEmail(' Noor@Example.com ', 'secret');
  await settle();
  // The older answer arrives last and must not replace the newer account.
  first.resolve(accountOf('mira'));
  await settle();
  expect(state()).toMatchObject({
    phase: 'account_ready',
    session: { user: { firebaseUid: 'noor' } },
  });
  // Expected although the first account was never accepted, as its exchange was still open.
  expect(cloud.clearManagedCredentials).toHaveBeenCalled();
});

test('a single refusal is answered with a new token, and the canvas stays', async () => {
  const exchangeFirebaseToken = vi.fn(async () => accountOf('mira'));
  const { state, cloud, refreshAccess } = await openWindow({
    signedIn: 'mira',
    cloud: { exchangeFirebaseToken },
  });
  // Only the next call fails. askWithToken then fetches a renewed token, and its second call falls
  // back to the good answer.
  exchangeFirebaseToken.mockRejectedValueOnce(refused);
  await refreshAccess();
  expect(exchangeFirebaseToken).toHaveBeenLastCalledWith('mira renewed');
  expect(state()).toMatchObject({ phase: 'account_ready', error: null });
  expect(cloud.clearManagedCredentials).not.toHaveBeenCalled();

  // Now the retry fails as well, so the failure reaches acceptFailure, which drops even an open
  // account when it is a refusal.
  exchangeFirebaseToken.mockRejectedValue(refused);
  await refreshAccess();
  expect(state()).toMatchObject({ phase: 'backend_error', session: null });
});

test('an account of somebody else is refused', async () => {
  const { state, cloud, onAccount } = await openWindow({
    signedIn: 'mira',
    cloud: { exchangeFirebaseToken: vi.fn(async () => accountOf('noor')) },
  });
  // The mismatch is thrown with status 401 inside the callback that askWithToken runs, so it is
  // treated like a refusal by the service and the account is never accepted.
  expect(onAccount).not.toHaveBeenCalled();
  expect(state()).toMatchObject({
    phase: 'backend_error',
    session: null,
    error: 'Desktop authentication account does not match the signed-in account.',
  });
  expect(cloud.clearManagedCredentials).toHaveBeenCalledOnce();
});

test('a remembered account opens the canvas offline, and is exchanged once the way is free', async () => {
  const { state, cloud } = await openWindow({
    signedIn: 'mira',
    remembered: 'mira',
    cloud: {
      exchangeFirebaseToken: vi.fn(async () => accountOf('mira')).mockRejectedValueOnce(offline),
    },
  });
  // The refresh after a restore is silent, so a lost connection only sets the error: the phase
  // stays, and isConfirmed remains false until an exchange succeeds.
  expect(state()).toMatchObject({
    phase: 'account_ready',
    isConfirmed: false,
    error: offline.message,
  });
  expect(stored.has(VERIFIED_SESSION_KEY)).toBe(true);

  // No token has been exchanged yet, so renewToken sees its token as new and starts the exchange
  // that failed before.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(state()).toMatchObject({
    isConfirmed: true,
    error: null,
    entitlement: { managedModels: ['nano'] },
  });
  await vi.advanceTimersByTimeAsync(600_000);
  // One failed and one good exchange. After that the token equals the exchanged one, and ten more
  // minutes of renewals ask for nothing.
  expect(cloud.exchangeFirebaseToken).toHaveBeenCalledTimes(2);
});

test('the decision on the assistant is known before the account service has answered', async () => {
  const agentDataConsent = { accepted: false };
  const first = await openWindow({
    signedIn: 'mira',
    cloud: {
      exchangeFirebaseToken: vi.fn(async () => ({
        ...accountOf('mira'),
        entitlement: { usage: { images: 3 }, agentDataConsent },
      })),
    },
  });
  expect(first.state().isConfirmed).toBe(true);
  // This window opens on the storage that the first one has filled. Its own exchange fails, so the
  // decision can only come from the remembered session.
  const { state } = await openWindow({
    signedIn: 'mira',
    cloud: { exchangeFirebaseToken: vi.fn().mockRejectedValue(offline) },
  });
  expect(state()).toMatchObject({ isConfirmed: false, entitlement: { agentDataConsent } });
});

test('the shell must remember the same account', async () => {
  const { state } = await openWindow({
    signedIn: 'mira',
    remembered: 'mira',
    restored: false,
    cloud: { exchangeFirebaseToken: vi.fn().mockRejectedValue(offline) },
  });
  // As nothing was restored, the refresh isn't silent and no loaded account is there to keep. The
  // same lost connection that leaves a restored canvas open ends in an error here.
  expect(state().phase).toBe('backend_error');
});

test('a remembered account that the service refuses is locked out', async () => {
  const { state, cloud } = await openWindow({
    signedIn: 'mira',
    remembered: 'mira',
    cloud: { exchangeFirebaseToken: vi.fn().mockRejectedValue(refused) },
  });
  expect(state()).toMatchObject({ phase: 'backend_error', session: null });
  // Checked besides the phase, because a loaded entitlement alone would keep the account usable.
  expect(isAccountReady(state())).toBe(false);
  expect(stored.has(VERIFIED_SESSION_KEY)).toBe(false);
  // The exchange is refused twice, with the first and the renewed token, but the credentials are
  // cleared only once.
  expect(cloud.clearManagedCredentials).toHaveBeenCalledOnce();
});

test.each([
  { failure: offline, isKept: true },
  { failure: refused, isKept: false },
])('loading the account again: "$failure.message" keeps the canvas: $isKept', async (fault) => {
  const { state, cloud, refreshAccess } = await openWindow({ signedIn: 'mira' });
  // Fails every call, so that the retry with a renewed token is refused too.
  cloud.exchangeFirebaseToken.mockRejectedValue(fault.failure);
  const refresh = refreshAccess();
  // Read while the refresh is still under way: the loaded entitlement keeps the canvas, whatever
  // the phase says in between.
  expect(isAccountReady(state())).toBe(true);
  await refresh;
  expect(state()).toMatchObject({ error: fault.failure.message, isBusy: false });
  expect(isAccountReady(state())).toBe(fault.isKept);
  expect(stored.has(VERIFIED_SESSION_KEY)).toBe(fault.isKept);
});

test('a silent refresh that overtakes the one the user waits for ends the waiting', async () => {
  const { state, cloud, refreshAccess } = await openWindow({ signedIn: 'mira' });
  // This exchange never ends, so the refresh that waits for it can't clear isBusy itself.
  cloud.exchangeFirebaseToken.mockReturnValueOnce(new Promise(() => {}));
  refreshAccess();
  await settle();
  expect(state().isBusy).toBe(true);
  // The silent refresh takes over the waiting through isAwaited, and so clears isBusy when it
  // ends. Otherwise the window would stay busy, since the overtaken refresh is no longer the
  // latest.
  window.dispatchEvent(new Event(USAGE_EVENT));
  await settle();
  expect(state()).toMatchObject({ isBusy: false, phase: 'account_ready' });
});

test('usage events refresh at once, and once more when they have ended', async () => {
  const { cloud } = await openWindow({ signedIn: 'mira' });
  // Forgets the exchange of the opening, but keeps the fake's answer.
  cloud.exchangeFirebaseToken.mockClear();
  for (let i = 0; i < 10; i++) {
    window.dispatchEvent(new Event(USAGE_EVENT));
    await vi.advanceTimersByTimeAsync(90);
  }
  expect(cloud.exchangeFirebaseToken).toHaveBeenCalledTimes(10);
  // The events came at 0, 90 and so on up to 810 ms, with one exchange each. The quiet time after
  // them adds a single one, which makes 11.
  await vi.advanceTimersByTimeAsync(1500);
  expect(cloud.exchangeFirebaseToken).toHaveBeenCalledTimes(11);
});

test('a token that is about to run out is renewed and handed on', async () => {
  const { hosted, cloud } = await openWindow({ signedIn: 'mira' });
  // Four minutes are less than the five that renewToken asks for, so it gets a new token. That
  // differs from the exchanged one and is passed to the account service.
  vi.spyOn(hosted, 'tokenExpiry').mockResolvedValue(Date.now() + 4 * 60_000);
  await vi.advanceTimersByTimeAsync(5000);
  expect(cloud.exchangeFirebaseToken).toHaveBeenLastCalledWith('mira renewed');
});

test('usage that the exchange leaves out is asked for once, and stays when it fails later', async () => {
  const { state, cloud, refreshAccess } = await openWindow({
    signedIn: 'mira',
    cloud: {
      exchangeFirebaseToken: vi.fn(async () => ({ ...accountOf('mira'), entitlement: {} })),
      getEntitlement: vi.fn(async () => ({ usage: { images: 1 } })),
    },
  });
  expect(cloud.getEntitlement).toHaveBeenCalledOnce();
  expect(state().entitlement.usage).toEqual({ images: 1 });
  // The exchange succeeds again without usage, so acceptAccount keeps the last figures of the same
  // user. The failed request for new ones then sets only the error.
  vi.mocked(cloud.getEntitlement).mockRejectedValueOnce(new Error('Too busy'));
  await refreshAccess();
  // acceptAccount doesn't wait for loadUsage, so the refresh can end before the usage request has
  // failed.
  await settle();
  expect(state()).toMatchObject({ error: 'Too busy', entitlement: { usage: { images: 1 } } });
});

test('whoever was refused can sign in again as the same user', async () => {
  const { state, signInEmail } = await openWindow({
    signedIn: 'mira',
    cloud: {
      exchangeFirebaseToken: vi.fn(async () => ({ ...accountOf('mira'), entitlement: {} })),
      getEntitlement: vi
        .fn(async () => ({ usage: { images: 1 } }))
        .mockRejectedValueOnce(refused)
        .mockRejectedValueOnce(refused),
    },
  });
  // Both refusals were used up by one loadUsage, first with the current and then with a renewed
  // token. The next request for usage succeeds.
  expect(state()).toMatchObject({ phase: 'signed_out', error: refused.message });
  await signInEmail('mira@example.com', 'secret');
  await settle();
  expect(state()).toMatchObject({ phase: 'account_ready', error: null, isBusy: false });
});

test('a wrong password brings the form back', async () => {
  const { state, hosted, signInEmail } = await openWindow();
  hosted.enterWithEmail.mockRejectedValueOnce(new Error('Firebase: Error (auth/wrong-password).'));
  await signInEmail('mira@example.com', 'wrong');
  expect(state()).toMatchObject({
    phase: 'signed_out',
    error: 'Firebase: Error (auth/wrong-password).',
    isBusy: false,
  });
});

test('whoever signs in with a wrong clock hears of it', async () => {
  const { state, hosted, cloud, signInEmail } = await openWindow();
  const code = 'auth/network-request-failed';
  hosted.enterWithEmail.mockRejectedValueOnce(new Failure(`Firebase: Error (${code}).`, { code }));
  // The more useful explanation is expected in place of the library's own message.
  cloud.findConnectionTrouble.mockResolvedValueOnce("Check this computer's date and time.");
  await signInEmail('mira@example.com', 'secret');
  expect(state()).toMatchObject({
    phase: 'signed_out',
    error: "Check this computer's date and time.",
  });
});

test('Google sign-in waits for its link, asks about the account and takes the link once', async () => {
  const { state, cloud, hosted, openLink, signInBrowser, decideOfferedSignIn } = await openWindow();
  await signInBrowser();
  expect(cloud.openExternal).toHaveBeenCalledWith(
    'https://site.example/login?source=desktop&provider=google&returnScheme=morlavex',
  );
  // Waiting for the browser doesn't count as busy.
  expect(state()).toMatchObject({ phase: 'authenticating', isBusy: false });

  // The spaces must be trimmed, and the custom token is used although an ID token is there as
  // well.
  const link = { customToken: ' token-of-mira ', idToken: 'ignored' };
  openLink(link);
  // The same link delivered twice must still lead to a single sign-in.
  openLink(link);
  await settle();
  expect(state().offeredSignIn).toMatchObject({ account: 'mira@example.com' });
  expect(hosted.enterWithToken).not.toHaveBeenCalled();
  await decideOfferedSignIn(true);
  await settle();
  expect(hosted.enterWithToken.mock.calls).toEqual([['token-of-mira']]);
  expect(state()).toMatchObject({ phase: 'account_ready', isBusy: false, offeredSignIn: null });
});

test.each([
  {
    name: 'another account',
    link: { customToken: 'token-of-eve' },
    account: 'eve@example.com',
  },
  { name: 'a worthless token', link: { idToken: 'junk' }, account: null },
])('a link nobody asked for, with $name, waits for the user', async ({ link, account }) => {
  const { state, cloud, openLink, decideOfferedSignIn } = await openWindow({ signedIn: 'mira' });
  // A link with a blank token is dropped without a question.
  openLink({ customToken: '  ' });
  await settle();
  expect(state().offeredSignIn).toBeNull();

  openLink(link);
  await settle();
  // The offer leaves the open account alone. A token that names no account is still offered, with
  // null as the account.
  expect(state()).toMatchObject({ phase: 'account_ready', offeredSignIn: { link, account } });
  await decideOfferedSignIn(false);
  expect(state()).toMatchObject({
    session: { user: { firebaseUid: 'mira' } },
    offeredSignIn: null,
  });
  expect(cloud.clearManagedCredentials).not.toHaveBeenCalled();
});

test('a link nobody asked for signs nobody in either where nobody is signed in', async () => {
  const { state, hosted, openLink, decideOfferedSignIn } = await openWindow();
  const link = { customToken: 'token-of-eve' };
  openLink(link);
  await settle();
  expect(state()).toMatchObject({ phase: 'signed_out', offeredSignIn: { link } });
  await decideOfferedSignIn(false);
  expect(hosted.enterWithToken).not.toHaveBeenCalled();

  // A declined link isn't used up: it is offered again and can then be accepted.
  openLink(link);
  await settle();
  await decideOfferedSignIn(true);
  await settle();
  expect(state()).toMatchObject({ phase: 'account_ready', offeredSignIn: null });
});

test('an account that may not go yet stays, whoever asks, and the link can be used later', async () => {
  const { state, openLink, decideOfferedSignIn, beforeLeaving, signOut } = await openWindow({
    signedIn: 'mira',
  });
  const user = () => state().session?.user?.firebaseUid;
  const followLink = async () => {
    openLink({ customToken: 'token-of-noor' });
    await settle();
    await decideOfferedSignIn(true);
    await settle();
  };
  // While this check answers false, neither a sign-out nor an accepted link may take the account
  // away.
  const release = beforeLeaving(async () => false);
  await signOut();
  await followLink();
  expect(state()).toMatchObject({ phase: 'account_ready', isBusy: false });
  expect(user()).toBe('mira');
  release();
  // The same link as before: the attempt that was held back hasn't used it up.
  await followLink();
  expect(user()).toBe('noor');
});

test('a sign-out in another page of this origin lets the account go here too', async () => {
  const { state } = await openWindow({ signedIn: 'mira' });
  stored.delete(VERIFIED_SESSION_KEY);
  // Changing the map raises no event, and a browser sends this one only to other pages, so the
  // test sends it with the key added by hand.
  window.dispatchEvent(Object.assign(new Event('storage'), { key: VERIFIED_SESSION_KEY }));
  // Read without settling: the account goes at once, before the sign-in service is asked.
  expect(state()).toMatchObject({ phase: 'checking_session', session: null });
});

test('an account that another page has lost without signing out is loaded again', async () => {
  const { state } = await openWindow({ signedIn: 'mira' });
  stored.delete(VERIFIED_SESSION_KEY);
  window.dispatchEvent(Object.assign(new Event('storage'), { key: VERIFIED_SESSION_KEY }));
  // The fake sign-in service still has the user, so followOtherPages loads the account again after
  // its reset.
  await settle();
  expect(state()).toMatchObject({ phase: 'account_ready', isBusy: false });
});

test('a build without sign-in settings says so', async () => {
  // The shell's restore function, the account callback and the link listener are left out here,
  // since all of them are optional.
  const session = createSession(
    { signIn: createSignInClient(undefined, undefined), cloud: fakeCloud() },
    { websiteBaseUrl: '', returnScheme: 'morlavex' },
  );
  endings.push(session.start());
  await settle();
  expect(session.store.getState()).toMatchObject({
    phase: 'backend_error',
    error: 'Firebase is not configured',
  });
});
