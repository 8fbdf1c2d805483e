/*
 * Checks the two clients for the account service: one sends its requests through the desktop
 * shell, the other straight from a browser. The shell is replaced by a mock function, and the
 * browser's fetch and XMLHttpRequest by global stubs. Most of the tests are about failures, namely
 * which message and status reach the caller when a service, a network or the shell answers badly.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import type { callShell } from '../backend/shell.ts';
import { createShellAuthClient, createWebAuthClient } from './auth-backend-client.ts';

// Stubbed globals would otherwise carry over into the next test.
afterEach(() => void vi.unstubAllGlobals());

/**
 * Builds a shell client whose shell answers by the name of the call, and returns the mock too so
 * that a test can look at the calls.
 */
const answering = (answer: (name: string) => unknown) => {
  const call = vi.fn(async (name: string, _payload?: unknown) => answer(name));
  return { call, client: createShellAuthClient('https://cloud', call as typeof callShell) };
};

test('the shell hears the address of the service once, and again only after a failure', async () => {
  const { call, client } = answering(() => ({ user: {} }));
  // Only the very first call fails, which is the one that tells the shell the address.
  call.mockRejectedValueOnce(new Error('busy'));
  await expect(client.exchangeFirebaseToken('t')).rejects.toThrow('busy');
  // Both requests start together and have to share one new announcement of the address. One failed
  // and one successful call make 2; an announcement for each request would make 3.
  await Promise.all([client.exchangeFirebaseToken('t'), client.getEntitlement('t')]);
  const names = call.mock.calls.map(([name]) => name);
  expect(names.filter((name) => name === 'set-cloud-base-url')).toHaveLength(2);
});

test('a refusal that the shell answers as data is thrown', async () => {
  // The shell's promise resolves with this object instead of rejecting, so the client has to
  // recognise the field and throw an error that still carries the code and status.
  const refusal = { __authError: { message: '', code: 'AUTH', statusCode: 401 } };
  const { client } = answering((name) => (name === 'sign-in-exchange' ? refusal : {}));
  await expect(client.exchangeFirebaseToken('t')).rejects.toMatchObject({
    message: 'Authentication failed',
    code: 'AUTH',
    statusCode: 401,
  });
});

test('who agrees without a connection reads no address of a server', async () => {
  const { call, client } = answering(() => ({}));
  call.mockImplementation(async (name) => {
    // The address is accepted here so that the failure comes from the agreement request itself.
    if (name === 'set-cloud-base-url') return {};
    throw new Failure('Failed to reach auth backend at http://x: away', { code: 'NETWORK_ERROR' });
  });
  await expect(client.setAgentDataConsent('t', true, '1')).rejects.toThrow(
    "Couldn't reach the account service. Check your connection and try again.",
  );
});

test('without an address nothing is sent', async () => {
  // Neither mock may be called: both clients have to refuse before they use their way of sending.
  const call = vi.fn();
  const fetch = vi.fn();
  vi.stubGlobal('fetch', fetch);
  for (const client of [createShellAuthClient('', call), createWebAuthClient('')]) {
    await expect(client.getEntitlement('t')).rejects.toThrow(
      'APP_BACKEND_BASE_URL is not configured',
    );
  }
  expect(call).not.toHaveBeenCalled();
  expect(fetch).not.toHaveBeenCalled();
});

test.each([
  { body: '{"error":"Closed"}', message: 'Closed' },
  { body: '{"error":{}}', message: 'Failed to load account usage' },
  { body: '<html>', message: 'Failed to load account usage' },
])('in a browser, $body means "$message"', async ({ body, message }) => {
  // The unused parameters give the mock its types, so that the address and headers can be read
  // from its calls below.
  const fetch = vi.fn(
    async (_url: string, _init: RequestInit) => new Response(body, { status: 503 }),
  );
  vi.stubGlobal('fetch', fetch);
  await expect(createWebAuthClient('https://cloud').getEntitlement('t')).rejects.toMatchObject({
    message,
    statusCode: 503,
  });
  expect(fetch.mock.calls[0]![0]).toBe('https://cloud/me/entitlement');
  expect(fetch.mock.calls[0]![1].headers).toEqual({ Authorization: 'Bearer t' });
});

test('in a browser progress has not arrived where the sign-in page of a network answers', async () => {
  // A Response has status 200 unless told otherwise, so this page looks like a success by its
  // status. Only the body shows that it did not come from the account service.
  vi.stubGlobal('fetch', async () => new Response('<html>Welcome to our hotel'));
  const progress = {
    tutorialId: 'film',
    version: 1,
    action: 'completed',
    mutationId: 'm',
  } as const;
  const sent = createWebAuthClient('https://cloud').recordOnboardingProgress('t', progress);
  await expect(sent).rejects.toThrow("Couldn't reach the account service.");
});

test('in a browser a recording goes up as a form', async () => {
  const fetch = vi.fn(async (_url: string, _init: RequestInit) => Response.json({ text: 'A fox' }));
  vi.stubGlobal('fetch', fetch);
  const recording = new Blob(['sound'], { type: 'audio/mp4' });
  const client = createWebAuthClient('https://cloud');
  expect(await client.transcribeVoice('t', recording, 1.5)).toEqual({ text: 'A fox' });
  const [[url, { method, body }] = ['', {}]] = fetch.mock.calls;
  expect([url, method]).toEqual(['https://cloud/managed/voice/transcriptions', 'POST']);
  const form = body as FormData;
  // The file name follows from the recording's type, here audio/mp4.
  expect((form.get('file') as File).name).toBe('voice.m4a');
  expect(form.get('durationSeconds')).toBe('1.5');
});

/** A fake upload that reports these shares and then answers. */
const uploading = (shares: number[], status: number, responseText: string) =>
  class {
    upload: { onprogress?(progress: object): void } = {};
    onload = () => {};
    status = status;
    responseText = responseText;
    open() {}
    setRequestHeader() {}
    send() {
      // Progress and the answer arrive within send itself, so the client has to set its handlers
      // before it calls send. Otherwise the reports are lost and the promise never settles.
      for (const loaded of shares) {
        this.upload.onprogress?.({ lengthComputable: true, loaded, total: 100 });
      }
      this.onload();
    }
  };

test('in a browser feedback tells at which screenshot it is, and whether it arrived', async () => {
  const picture = { name: 'a.png', mediaType: 'image/png', dataUrl: 'data:image/png;base64,' };
  const screenshots = Array(4).fill({ ...picture, kind: 'screenshot' });
  const send = (onProgress: (done: number) => void) =>
    createWebAuthClient('https://cloud').sendFeedback(
      't',
      { message: 'Hi', screenshots },
      onProgress,
    );
  const done: number[] = [];
  vi.stubGlobal('XMLHttpRequest', uploading([0, 30, 100], 200, '{"success":true}'));
  await send((count) => done.push(count));
  // The number is that of the screenshot under way. At 30 percent, 4 × 0.3 = 1.2, so one is
  // through and the second is going up; at 100 percent the count stays at 4 and does not run on to
  // 5.
  expect(done).toEqual([1, 2, 4]);
  // Status 200 alone is not enough: without "success" in the answer the feedback counts as not
  // sent.
  vi.stubGlobal('XMLHttpRequest', uploading([], 200, '{}'));
  await expect(send(() => {})).rejects.toThrow('Failed to send feedback');
  vi.stubGlobal('XMLHttpRequest', uploading([], 400, '{"error":"Too short"}'));
  await expect(send(() => {})).rejects.toThrow('Too short');
  // The service's own words are passed on for status 400, but a 401 gets a fixed sentence that
  // tells the person what to do.
  vi.stubGlobal('XMLHttpRequest', uploading([], 401, '{"error":"jwt"}'));
  await expect(send(() => {})).rejects.toThrow('Your sign-in has expired. Sign in again.');
});
