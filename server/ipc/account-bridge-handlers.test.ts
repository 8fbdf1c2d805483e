/*
 * Checks the handlers that stand between the page, the account service and the backend. A local
 * HTTP service plays the account service, and bridge calls the handlers as the page would, with
 * validated payloads. The tests then compare three things: the requests the service received, the
 * callbacks that were called, and the chat key left in the credential store. That store is shared
 * by the whole module, so it is cleared after each test.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RequestName } from '../../shared/contracts/index.ts';
import { type Handlers, type Payload, validateIpcPayload } from '../../shared/ipc-contracts.ts';
import { type ServiceAnswer, startLocalService } from '../../shared/testing/local-service.ts';
import {
  clearManagedProviderCredentials,
  getManagedProviderCredential,
} from '../services/providers/managed-provider-credentials.ts';
import {
  type AccountBridgeCallbacks,
  createAccountBridgeHandlers,
} from './account-bridge-handlers.ts';

const session = {
  user: { firebaseUid: 'uid', email: 'ann@example.org' },
  entitlement: { managedModels: ['m'] },
  managedProvider: {
    status: 'ready',
    baseUrl: 'http://gateway',
    userId: 'u',
    credentials: { chat: { apiKey: 'secret-key' } },
  },
};
/**
 * What the page may see: the same session without the credentials. The backend callback gets the
 * full one.
 */
const { credentials: _, ...openProvider } = session.managedProvider;
const openSession = { ...session, managedProvider: openProvider };

/**
 * The spaces around the time zone are intended: the header must arrive without them, while the
 * callback gets the value as it came.
 */
const signedIn = { idToken: 'token', timezone: ' Europe/Rome ' };

/**
 * Validates each payload before its handler runs. The function is async, so a refused payload
 * rejects the promise like a failure of the handler does.
 */
function bridge(callbacks: AccountBridgeCallbacks = {}) {
  const handlers: Partial<Handlers> = createAccountBridgeHandlers(callbacks);
  return async <Name extends RequestName>(name: Name, payload: Payload<Name>): Promise<unknown> =>
    handlers[name]?.(validateIpcPayload(name, payload) as never);
}

/**
 * The getter throws when no key is stored; here that becomes undefined, so tests can compare it.
 */
const chatKey = () => {
  try {
    return getManagedProviderCredential().apiKey;
  } catch {
    return undefined;
  }
};

// Keeps addresses from the developer's environment out of the tests; each test passes its own
// through the callbacks.
beforeEach(() => {
  vi.stubEnv('APP_BACKEND_BASE_URL', '');
  vi.stubEnv('APP_CLOUD_BASE_URL', '');
});
afterEach(() => {
  vi.restoreAllMocks();
  clearManagedProviderCredentials();
});

test('a sign-in reaches account, shell and backend, and the page without its keys', async () => {
  await using service = await startLocalService(() => ({ body: session }));
  const onAuthenticatedAccount = vi.fn();
  // The backend refuses the keys here, yet the sign-in is expected to succeed and the failure only
  // to be logged.
  const onManagedProviderBootstrap = vi.fn().mockRejectedValue(new Error('backend is down'));
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const ask = bridge({
    // The spaces and the slashes at the end must be gone from the address, as the value given to
    // the callback shows below.
    getBackendBaseUrl: () => ` ${service.url}// `,
    onAuthenticatedAccount,
    onManagedProviderBootstrap,
  });

  expect(await ask('sign-in-exchange', signedIn)).toEqual(openSession);
  expect(service.requests).toMatchObject([
    {
      method: 'POST',
      path: '/auth/firebase/session?includeUsage=false',
      body: '{"idToken":"token"}',
      headers: { authorization: 'Bearer token', 'x-morlavex-timezone': 'Europe/Rome' },
    },
  ]);
  expect(onAuthenticatedAccount).toHaveBeenCalledWith(session.user);
  expect(onManagedProviderBootstrap).toHaveBeenCalledWith(session, {
    ...signedIn,
    backendBaseUrl: service.url,
  });
  expect(chatKey()).toBe('secret-key');
  // The sign-in doesn't wait for the handoff, so its message may come after the answer. Polling
  // allows for that.
  await expect
    .poll(() => log)
    .toHaveBeenCalledWith('[Auth] Background credential handoff failed:', 'backend is down');
});

test('new managed keys are in the backend before the page hears of them', async () => {
  await using service = await startLocalService(() => ({ body: session }));
  // Called through an arrow function, so the test can exchange it between two requests to the same
  // handlers.
  let handOver = async () => {};
  const ask = bridge({
    getBackendBaseUrl: () => service.url,
    onManagedProviderBootstrap: () => handOver(),
  });
  const ensure = () => ask('ensure-managed-provider', { ...signedIn, repairScope: 'reve' });

  expect(await ensure()).toEqual(openSession);
  // The scope of the repair travels in a header, while the body stays empty.
  expect(service.requests[0]).toMatchObject({
    path: '/managed/provider/session',
    body: '{}',
    headers: { 'x-morlavex-repair-managed-key': 'reve' },
  });
  handOver = () => Promise.reject(new Error('backend is down'));
  // Unlike at a sign-in, a failed handoff fails this request: the page must not hear of keys that
  // the backend lacks.
  await expect(ensure()).rejects.toThrow('backend is down');
});

type Ask = ReturnType<typeof bridge>;
const signOut = (ask: Ask) => ask('clear-managed-credentials', {});

// Each row changes the account while a request is under way, either while the service answers or
// while the shell is told of the account. In the row with status 401 the change still wins: the
// request fails with 409 and not with the message of an expired sign-in.
test.each<{
  name: string;
  request: 'sign-in-exchange' | 'ensure-managed-provider' | 'account-status';
  change: (ask: Ask) => Promise<unknown>;
  during: 'answer' | 'callback';
  status: number;
}>([
  {
    name: 'a sign-out',
    request: 'sign-in-exchange',
    change: signOut,
    during: 'answer',
    status: 200,
  },
  {
    name: 'a sign-out',
    request: 'sign-in-exchange',
    change: signOut,
    during: 'callback',
    status: 200,
  },
  {
    name: 'a sign-out',
    request: 'sign-in-exchange',
    change: signOut,
    during: 'answer',
    status: 401,
  },
  {
    name: 'a sign-out',
    request: 'ensure-managed-provider',
    change: signOut,
    during: 'answer',
    status: 200,
  },
  {
    name: 'a restored account',
    request: 'account-status',
    change: (ask) => ask('restore-local-account', { firebaseUid: 'other' }),
    during: 'answer',
    status: 200,
  },
])(
  '$name during the $during of $request voids its answer $status',
  async ({ request, change, during, status }) => {
    let isChanged = false;
    // Both moments call this, and only the one named in the row acts. The flag is set before the
    // wait, so the change can't start a second time while it is running.
    const changeOnce = async (moment: typeof during) => {
      if (moment !== during || isChanged) return;
      isChanged = true;
      await change(ask);
    };
    await using service = await startLocalService(async () => {
      await changeOnce('answer');
      return { status, body: session };
    });
    const onAuthenticatedAccount = vi.fn(() => changeOnce('callback'));
    const ask = bridge({ getBackendBaseUrl: () => service.url, onAuthenticatedAccount });

    await expect(ask(request, signedIn)).rejects.toMatchObject({
      message: 'Account changed; discard stale response',
      statusCode: 409,
    });
    // After a change during the answer, the shell must not hear of the old account at all. A
    // change during the callback comes too late for that, so one call is right.
    expect(onAuthenticatedAccount).toHaveBeenCalledTimes(during === 'callback' ? 1 : 0);
    expect(chatKey()).toBeUndefined();
  },
);

test('a new sign-in voids the keys asked for by the old one', async () => {
  // Replaced by the resolver of the pending answer once the request arrives. The test can then
  // deliver the old answer after the new sign-in.
  let answerOld = (_: ServiceAnswer) => {};
  await using service = await startLocalService(({ path }) =>
    path === '/managed/provider/session'
      ? new Promise((resolve) => {
          answerOld = resolve;
        })
      : { body: session },
  );
  const ask = bridge({ getBackendBaseUrl: () => service.url });
  const old = ask('ensure-managed-provider', signedIn);
  // The rejection is checked only further down. Without a handler from the beginning, an earlier
  // one would be reported as unhandled and fail the test run.
  old.catch(() => {});
  // Until the service has the request, answerOld is still the empty function, and the two requests
  // could arrive in the wrong order.
  await expect.poll(() => service.requests).toHaveLength(1);
  await ask('sign-in-exchange', signedIn);
  answerOld({ body: { managedProvider: { status: 'provisioning' } } });
  await expect(old).rejects.toMatchObject({ statusCode: 409 });
  // The key of the new sign-in must survive the late answer to the old request.
  expect(chatKey()).toBe('secret-key');
});

test('a sign-out forgets the local account first, and the keys whatever happens', async () => {
  const order: string[] = [];
  let forget = () => {};
  const ask = bridge({
    onClearAuthenticatedAccount: () => {
      order.push('account');
      forget();
    },
    onClearManagedCredentials: () => void order.push('keys'),
  });
  expect(await signOut(ask)).toEqual({ success: true });
  // The second sign-out fails while forgetting the account. The error reaches the caller, but the
  // order below shows that the keys were cleared after it all the same.
  forget = () => {
    throw new Error('The file is in use');
  };
  await expect(signOut(ask)).rejects.toThrow('The file is in use');
  expect(order).toEqual(['account', 'keys', 'account', 'keys']);
});

// The text of the service is passed on when there is one, as with "Busy"; an empty body or an
// empty object gives the general message instead. A 401 has a fixed text and keeps the answer as
// payload. The two HTML bodies with no status differ only in their declared type: under a JSON
// type the parser fails, otherwise it counts as a network error. The last row has no answer at
// all.
test.each<{ answer?: ServiceAnswer; failure: object }>([
  {
    answer: { status: 401, body: { error: 'Expired' } },
    failure: {
      message: 'Your sign-in has expired. Sign in again.',
      statusCode: 401,
      payload: { error: 'Expired' },
    },
  },
  { answer: { status: 503, body: 'Busy' }, failure: { message: 'Busy', statusCode: 503 } },
  {
    answer: { status: 500, body: '' },
    failure: { message: 'The account service is out of order. Try again later.', statusCode: 500 },
  },
  {
    answer: { status: 404, body: {} },
    failure: { message: 'The account service is out of order. Try again later.', statusCode: 404 },
  },
  { answer: { type: 'application/json', body: '<html>' }, failure: { name: 'SyntaxError' } },
  { answer: { body: '<html>' }, failure: { code: 'NETWORK_ERROR', statusCode: 502 } },
  {
    failure: {
      message: expect.stringMatching(/^Failed to reach auth backend at http.*\/me\/entitlement: ./),
      code: 'NETWORK_ERROR',
      statusCode: 502,
    },
  },
])(
  'the account service answering $answer fails the request with $failure',
  async ({ answer, failure }) => {
    await using service = await startLocalService(() => answer);
    const ask = bridge({ getBackendBaseUrl: () => service.url });
    await expect(ask('account-status', signedIn)).rejects.toMatchObject(failure);
  },
);

// With no callback for the address, only the sign-in needs one and fails. Restoring an account,
// setting the address and opening a link still work.
test('without an address only the requests that need the account service fail', async () => {
  const setBackendBaseUrl = vi.fn();
  const openExternal = vi.fn();
  const ask = bridge({ setBackendBaseUrl, openExternal });
  await expect(ask('sign-in-exchange', signedIn)).rejects.toMatchObject({
    message: 'APP_BACKEND_BASE_URL is not configured',
    code: 'CONFIG_ERROR',
    statusCode: 500,
  });
  expect(await ask('restore-local-account', { firebaseUid: 'uid' })).toEqual({ restored: false });
  await ask('set-cloud-base-url', { baseUrl: ' https://cloud.example.org/api// ' });
  expect(setBackendBaseUrl).toHaveBeenCalledWith('https://cloud.example.org/api');
  await ask('open-in-browser', { url: 'https://example.org' });
  expect(openExternal).toHaveBeenCalledWith('https://example.org');
});

// The parameter after the semicolon stays in the content type but plays no part in the file name.
// For audio/mp4 the ending is m4a.
test.each([
  { type: 'audio/webm;codecs=opus', file: 'voice.webm' },
  { type: 'audio/mp4', file: 'voice.m4a' },
  { type: 'audio/ogg', file: 'voice.ogg' },
])('a recording of type $type is sent as $file', async ({ type, file }) => {
  await using service = await startLocalService(() => ({ body: { text: 'Hello' } }));
  const ask = bridge({ getBackendBaseUrl: () => service.url });
  const audioDataUrl = `data:${type};base64,${btoa('sound')}`;
  expect(
    await ask('voice-transcription', { ...signedIn, audioDataUrl, durationSeconds: 1.5 }),
  ).toEqual({ text: 'Hello' });
  const [request] = service.requests;
  expect(request?.headers['content-type']).toMatch(/^multipart\/form-data; boundary=/);
  // The data URL holds "c291bmQ=", and the service must receive the decoded bytes of "sound" as a
  // file part.
  expect(request?.body).toContain(
    `name="file"; filename="${file}"\r\nContent-Type: ${type}\r\n\r\nsound\r\n`,
  );
  expect(request?.body).toContain('name="durationSeconds"\r\n\r\n1.5\r\n');
});

// Here "c291" alone would be valid base64 for "sou". The space, the line break and the missing
// data are what make these invalid. No address is set, so the refusal has to come before the
// account service is needed.
test.each([
  'data:audio/webm;base64,c2 91',
  'data:audio/webm;base64,c291\n',
  'data:audio/webm;base64,',
])('refuses the recording %j', async (audioDataUrl) => {
  const ask = bridge();
  await expect(ask('voice-transcription', { idToken: 'token', audioDataUrl })).rejects.toThrow(
    'Valid base64 audioDataUrl is required',
  );
});

test('passes agreement, onboarding and feedback on without the token in their bodies', async () => {
  await using service = await startLocalService(() => ({ body: {} }));
  const ask = bridge({ getBackendBaseUrl: () => service.url });
  const progress = {
    tutorialId: 't',
    version: 1,
    action: 'started',
    mutationId: crypto.randomUUID(),
  } as const;
  await ask('agent-data-agreement', { ...signedIn, accepted: true, policyVersion: '2' });
  await ask('onboarding-progress', { ...signedIn, ...progress });
  await ask('feedback', { ...signedIn, message: 'Works very well' });
  // The bodies are parsed, so the order of their fields doesn't matter. The exact comparison shows
  // that neither the token nor the time zone is in them, and that feedback without pictures gets
  // an empty list.
  expect(service.requests.map(({ path, body }) => ({ path, body: JSON.parse(body) }))).toEqual([
    { path: '/me/agent-data-consent', body: { accepted: true, policyVersion: '2' } },
    { path: '/me/onboarding/progress', body: progress },
    { path: '/feedback', body: { message: 'Works very well', screenshots: [] } },
  ]);
});

// An HTML page instead of the expected answer must fail the request; otherwise the user would
// believe that the feedback was delivered.
test('nothing has arrived where the sign-in page of a network answers', async () => {
  await using service = await startLocalService(() => ({ type: 'text/html', body: '<html>' }));
  const ask = bridge({ getBackendBaseUrl: () => service.url });
  await expect(ask('feedback', { ...signedIn, message: 'Works very well' })).rejects.toMatchObject({
    code: 'NETWORK_ERROR',
  });
});
