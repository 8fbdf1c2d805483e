/*
 * Checks that managed generations stay with the account that ordered them when somebody else signs
 * in halfway. One order is held at the gateway and another while its input picture is read; then
 * the account changes and both are let go. The recorded `Authorization` headers show who paid, and
 * the node's status shows who can find the result.
 */
import { expect, test, vi } from 'vitest';

const stored = new Map<string, string>();
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem: (key: string, value: string) => void stored.set(key, value),
};
// The module under test adds a `beforeunload` listener while it loads, so this has to exist before
// the dynamic import below.
vi.stubGlobal('window', { addEventListener() {} });
vi.stubGlobal(
  'localStorage',
  new Proxy(storage, {
    // Makes `Object.keys(localStorage)` list the stored keys, as in a browser, instead of
    // `getItem` and `setItem`.
    ownKeys: () => [...stored.keys()],
    // `Object.keys` skips keys without an enumerable descriptor, and a proxy may report a property
    // its target lacks only as configurable.
    getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
  }),
);

test('a paid picture is found by its person, and what was not sent yet is not paid by the next one', async () => {
  const pages = await import('./managed-generations.ts');
  const { setBrowserAccount } = await import('./account.ts');
  const { forgetManagedSession, prepareManagedSession } = await import('./managed-session.ts');
  const signIn = (id: string) => {
    setBrowserAccount({
      current: () => ({ id, email: '', displayName: '', photoURL: '' }),
      known: () => [],
      idToken: async () => id,
      ensureManagedProvider: async () => {},
    });
    // Has to come before `prepareManagedSession`, which watches for account changes from its call
    // on; the other way round, the new keys would be dropped.
    forgetManagedSession();
    const gateway = { baseUrl: 'http://127.0.0.1', userId: id };
    const credentials = { media: { apiKey: `key of ${id}` } };
    prepareManagedSession()({ managedProvider: { ...gateway, status: 'ready', credentials } });
  };
  const paidWith: unknown[] = [];
  const drawn = Promise.withResolvers<void>();
  const isReading = Promise.withResolvers<void>();
  const read = Promise.withResolvers<void>();
  vi.stubGlobal('location', new URL('http://127.0.0.1'));
  vi.stubGlobal('fetch', async (url: string | URL, request?: RequestInit) => {
    const address = String(url);
    if (address.endsWith('/generations') || address.endsWith('/edits')) {
      paidWith.push(new Headers(request?.headers).get('Authorization'));
      await drawn.promise;
      return Response.json({ data: [{ b64_json: 'AAAA' }] });
    }
    if (address.includes('/api/assets')) return Response.json({ url: '/fox.png' });
    isReading.resolve();
    await read.promise;
    return new Response('picture', { headers: { 'Content-Type': 'image/png' } });
  });
  signIn('ada');
  const imageModel = 'morlavex-nano-banana-2';
  // A rejected order resolves to its message, so `Promise.all` below waits for both orders
  // whatever their outcome.
  const order = (nodeId: string, jobId: string, imageBase64?: string[]) =>
    pages
      .generateManaged('image', { imageModel, prompt: 'A fox', nodeId, jobId, imageBase64 })
      .catch(({ message }) => message);
  const sent = order('sent', 'first');
  await expect.poll(() => paidWith).toHaveLength(1);
  const unsent = order('unsent', 'second', ['/library/owl.png']);
  // The second order is now reading its input and hasn't reached the gateway, so the account
  // changes before it is paid.
  await isReading.promise;

  signIn('bob');
  drawn.resolve();
  read.resolve();
  await Promise.all([sent, unsent]);
  expect(paidWith).toEqual(['Bearer key of ada']);
  expect(await pages.managedStatus({ nodeId: 'sent' })).toBeUndefined();
  signIn('ada');
  expect(await pages.managedStatus({ nodeId: 'sent' })).toMatchObject({ resultUrl: '/fox.png' });
});
