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
