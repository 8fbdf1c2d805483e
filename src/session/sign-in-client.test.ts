/*
 * Runs the sign-in client against a fake hosted service, with browser storage faked anew for each
 * test. The cases follow the client's own state: the last reported user that late listeners
 * receive, the shared promises behind persistence and the development sign-in, and the translation
 * of service errors. The last test covers the stored account list directly, without a client.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fakeBrowser, fakeHostedSignIn, userNamed } from './fakes.ts';
import { listLocalAccounts, rememberLocalAccount } from './local-accounts.ts';
import { createSignInClient } from './sign-in-client.ts';

let stored: Map<string, string>;
beforeEach(() => {
  stored = fakeBrowser();
});
afterEach(() => void vi.unstubAllGlobals());

const developer = { email: 'Dev@Example.com', password: 'secret' };

test('listeners hear who is signed in, late ones at once', async () => {
  const client = createSignInClient(fakeHostedSignIn(), undefined);
  const [early, lateToNobody, late] = [vi.fn(), vi.fn(), vi.fn()];
  client.subscribeSignInUser(early);
  await Promise.resolve();
  client.subscribeSignInUser(lateToNobody);
  expect(early.mock.calls).toEqual([[null]]);
  // A late listener is called at once only when a user is known. The null reported before it
  // joined is not repeated.
  expect(lateToNobody).not.toHaveBeenCalled();

  const user = await client.signInEmail('mira@example.com', 'secret');
  client.subscribeSignInUser(late);
  for (const listener of [early, lateToNobody, late])
    expect(listener).toHaveBeenLastCalledWith(user);
});

test('without settings nobody can sign in, and everybody may ask', async () => {
  const client = createSignInClient(undefined, undefined);
  const listener = vi.fn();
  client.subscribeSignInUser(listener);
  expect(listener).toHaveBeenCalledWith(null);
  expect(await client.getSignInIdToken()).toBeNull();
  await expect(client.signInEmail('a@b.c', 'x')).rejects.toThrow('Firebase is not configured');
  await expect(client.ensureSignInReady()).rejects.toThrow('Firebase is not configured');
});

// Both codes pass through the same catch. Only an error that counts as a lost session asks for a
// new sign-in; the other one blames the connection.
test.each([
  { code: 'auth/network-request-failed', words: 'Check your connection' },
  { code: 'auth/user-token-expired', words: 'Sign in again' },
])('$code is told in words for the person', async ({ code, words }) => {
  const hosted = fakeHostedSignIn('mira');
  const refusal = Object.assign(new Error(`Firebase: Error (${code}).`), { code });
  vi.spyOn(hosted, 'idToken').mockRejectedValue(refusal);
  const asked = createSignInClient(hosted, undefined).getSignInIdToken();
  await expect(asked).rejects.toMatchObject({ code, message: expect.stringContaining(words) });
});

test('a sign-in that could not be kept is tried again by the next call', async () => {
  const hosted = fakeHostedSignIn();
  // Only the first call fails. The failure clears the shared promise, so the second sign-in
  // persists again and the third reuses that success: two calls for three sign-ins.
  const persist = vi.spyOn(hosted, 'persist').mockRejectedValueOnce(new Error('no storage'));
  const client = createSignInClient(hosted, undefined);
  await expect(client.signInEmail('a@b.c', 'x')).rejects.toThrow('no storage');
  await client.signInEmail('a@b.c', 'x');
  await client.signInEmail('a@b.c', 'x');
  expect(persist).toHaveBeenCalledTimes(2);
});

test.each([
  { signedIn: undefined, signsIn: 1 },
  { signedIn: 'mira', signsIn: 1 },
  { signedIn: 'dev', signsIn: 0 },
])('the development account takes over from $signedIn', async ({ signedIn, signsIn }) => {
  const hosted = fakeHostedSignIn(signedIn);
  const client = createSignInClient(hosted, async () => developer);
  // Both calls overlap on purpose. They must share one run, or the expected single sign-in would
  // become two.
  await Promise.all([client.ensureSignInReady(), client.ensureSignInReady()]);
  expect(hosted.enterWithEmail).toHaveBeenCalledTimes(signsIn);
  expect(client.getCurrentSignInUser()?.email?.toLowerCase()).toBe('dev@example.com');
});

test('accounts are listed once, the last one first; a damaged list is empty', () => {
  for (const name of ['mira', 'noor', 'mira']) rememberLocalAccount(userNamed(name));
  expect(listLocalAccounts().map(({ id }) => id)).toEqual(['mira', 'noor']);
  // The first value is valid JSON but no list, the second is no JSON at all.
  for (const damaged of ['{"id":"x"}', 'nonsense']) {
    stored.set('morlavex.localAccounts.v1', damaged);
    expect(listLocalAccounts()).toEqual([]);
  }
  // Damage inside a list costs only the bad entries: null and the numeric id go, mira stays.
  stored.set('morlavex.localAccounts.v1', '[null,{"id":5},{"id":"mira"}]');
  expect(listLocalAccounts()).toEqual([{ id: 'mira' }]);
});
