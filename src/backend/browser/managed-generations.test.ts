import { expect, test, vi } from 'vitest';

const stored = new Map<string, string>();
let onWrite = () => {};
const storage = {
  getItem: (key: string) => stored.get(key) ?? null,
  setItem(key: string, value: string) {
    stored.set(key, value);
    onWrite();
  },
};
vi.stubGlobal('window', { addEventListener() {} });
vi.stubGlobal(
  'localStorage',
  new Proxy(storage, {
    ownKeys: () => [...stored.keys()],
    getOwnPropertyDescriptor: () => ({ enumerable: true, configurable: true }),
  }),
);

/** Loads the modules again, as another tab does. The storage and the locks stay the same. */
async function openTab() {
  vi.resetModules();
  const { prepareManagedSession } = await import('./managed-session.ts');
  const credentials = { media: { apiKey: 'key' } };
  const gateway = { baseUrl: 'http://127.0.0.1', userId: 'ada' };
  prepareManagedSession()({ managedProvider: { ...gateway, status: 'ready', credentials } });
  return import('./managed-generations.ts');
}

test('an order is sent although another tab asks for its status as soon as it is recorded', async () => {
  const request = vi.fn(async () => new Response('{}', { status: 400 }));
  vi.stubGlobal('fetch', request);
  const [tab, other] = [await openTab(), await openTab()];
  onWrite = () => {
    onWrite = () => {};
    void other.managedStatus({ nodeId: 'node' });
  };
  const order = { imageModel: 'morlavex-nano-banana-2', prompt: 'A fox', nodeId: 'node' };
  await tab.generateManaged('image', { ...order, jobId: 'job' }).catch(() => {});
  const address = 'http://127.0.0.1/v1/images/generations';
  expect(request).toHaveBeenCalledWith(address, expect.anything());
});

test('what two tabs order for a card at the same moment is sent once', async () => {
  const request = vi.fn(async () => new Response('{}', { status: 400 }));
  vi.stubGlobal('fetch', request);
  const tabs = [await openTab(), await openTab()];
  const order = { imageModel: 'morlavex-nano-banana-2', prompt: 'A fox', nodeId: 'card' };
  const answers = await Promise.allSettled(
    tabs.map(({ generateManaged }, index) =>
      generateManaged('image', { ...order, workflowId: 'film', jobId: `press ${index}` }),
    ),
  );
  expect(request).toHaveBeenCalledOnce();
  expect(answers).toContainEqual({
    status: 'rejected',
    reason: expect.objectContaining({
      message: expect.stringContaining('already running for this node'),
    }),
  });
});

test('a paid picture is found by its person, and what was not sent yet is not paid by the next one', async () => {
  const pages = await openTab();
  const { setBrowserAccount } = await import('./account.ts');
  const { forgetManagedSession, prepareManagedSession } = await import('./managed-session.ts');
  const signIn = (id: string) => {
    setBrowserAccount({
      current: () => ({ id, email: '', displayName: '', photoURL: '' }),
      known: () => [],
      idToken: async () => id,
      ensureManagedProvider: async () => {},
    });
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
  const order = (nodeId: string, jobId: string, imageBase64?: string[]) =>
    pages
      .generateManaged('image', { imageModel, prompt: 'A fox', nodeId, jobId, imageBase64 })
      .catch(({ message }) => message);
  const sent = order('sent', 'first');
  await expect.poll(() => paidWith).toHaveLength(1);
  const unsent = order('unsent', 'second', ['/library/owl.png']);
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
