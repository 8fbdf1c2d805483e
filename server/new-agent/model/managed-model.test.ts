import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { startLocalService } from '../../../shared/testing/local-service.ts';
import {
  clearManagedProviderCredentials,
  installManagedProviderBootstrap,
} from '../../services/providers/managed-provider-credentials.ts';
import { managedSession, spoken, startManagedServices } from '../../testing/managed-services.ts';
import {
  createManagedAgentModel,
  getNewAgentModelStatusForOptions,
  resolveManagedAgentCredential,
} from './index.ts';

const question = { messages: [{ role: 'user', content: 'Hi' }] } as const;

beforeEach(() => {
  // Empty values count as unset, because the settings take the first text that isn't empty. This
  // keeps a developer's own gateway variables out of the tests.
  for (const name of ['LITELLM_API_KEY', 'LITELLM_VIRTUAL_KEY', 'LITELLM_BASE_URL', 'APP_ENV']) {
    vi.stubEnv(name, '');
  }
  vi.stubEnv('MORLAVEX_CONFIG_DIR', '/nowhere');
});
afterEach(() => {
  vi.unstubAllEnvs();
  // A key left behind would be found by the next test, which may expect none.
  clearManagedProviderCredentials();
});

const keysOf = (requests: { headers: { authorization?: string } }[]) =>
  requests.map(({ headers }) => headers.authorization);

// A 401 is repaired whatever its body says, but a 403 only when its text blames the key. The
// capitals in the second row check that the case of the letters doesn't matter.
test.each([
  { status: 401, body: {}, isRepaired: true },
  { status: 403, body: 'KEY NOT ALLOWED TO ACCESS MODEL', isRepaired: true },
  { status: 403, body: { error: { type: 'key_model_access_denied' } }, isRepaired: true },
  { status: 403, body: { error: { message: 'Blocked' } }, isRepaired: false },
  { status: 429, body: { error: { message: 'Slow down' } }, isRepaired: false },
  { status: 500, body: 'Oops', isRepaired: false },
])('a $status with $body is repaired: $isRepaired', async ({ isRepaired, ...refusal }) => {
  await using services = await startManagedServices([refusal]);
  const { gateway, account } = services;
  const { model } = await createManagedAgentModel();
  if (isRepaired) {
    expect(await model.answer(question)).toBe('Hello');
    // The order matters: the old key is refused first, then the same question goes out with the
    // new one.
    expect(keysOf(gateway.requests)).toEqual(['Bearer old', 'Bearer new']);
  } else {
    await expect(model.answer(question)).rejects.toMatchObject({ statusCode: refusal.status });
    expect(gateway.requests).toHaveLength(1);
    // No request to the account service means that no new key was asked for.
    expect(account.requests).toHaveLength(0);
  }
});

test('a second refusal is final, and a lost answer is not asked for again', async () => {
  await using services = await startManagedServices([
    { status: 401, body: {} },
    { status: 401, body: {} },
  ]);
  const { gateway } = services;
  const { model } = await createManagedAgentModel();
  await expect(model.answer(question)).rejects.toMatchObject({ statusCode: 401 });
  // The answer to the repaired request is returned without another look at its status, so there is
  // no third request.
  expect(gateway.requests).toHaveLength(2);

  await using silent = await startLocalService(() => undefined);
  installManagedProviderBootstrap(managedSession(silent.url, 'old'));
  const lost = await createManagedAgentModel();
  await expect(lost.model.answer(question)).rejects.toThrow('fetch failed');
  // The question arrived before the connection failed, so it may have cost something. Only a
  // gateway that was never reached is asked again.
  expect(silent.requests).toHaveLength(1);
});

test('a gateway that leads elsewhere brings nobody else to speak for the model', async () => {
  await using inside = await startLocalService(() => spoken('A secret of this computer'));
  await using _services = await startManagedServices([
    { status: 303, location: inside.url, body: '' },
  ]);
  const { model } = await createManagedAgentModel();
  // The redirect isn't followed, so the 303 itself becomes the answer and counts as a failure. If
  // it were followed, the text of the inner service would pass for the model's words.
  await expect(model.answer(question)).rejects.toThrow('Managed model request failed (303)');
  expect(inside.requests).toEqual([]);
});

test('a gateway out of reach is asked again after a moment', async () => {
  // Port 0 lets the system choose a free port. Closing the server again leaves an address where
  // nobody listens, so the first attempt is refused.
  const resting = createServer().listen(0, '127.0.0.1');
  await once(resting, 'listening');
  const { port } = resting.address() as AddressInfo;
  resting.close();
  installManagedProviderBootstrap(managedSession(`http://127.0.0.1:${port}`, 'key'));
  const { model } = await createManagedAgentModel();
  const answer = model.answer(question);
  // Keeps an early rejection from being reported as unhandled. The `await` further down still
  // receives it.
  answer.catch(() => {});
  // Long enough for the first attempt to fail, but well within the pause of 2000 ms, so the server
  // is listening again before the second attempt.
  await setTimeout(500);
  const awake = createServer((_, response) =>
    response.end(JSON.stringify({ choices: [{ message: { content: 'Back' } }] })),
  ).listen(port, '127.0.0.1');
  try {
    expect(await answer).toBe('Back');
  } finally {
    // Connections that `fetch` keeps open for reuse could otherwise hold the server open.
    awake.closeAllConnections();
    awake.close();
  }
});

test('whoever asks hears how a large question leaves, also when it goes twice', async () => {
  await using services = await startManagedServices([{ status: 401, body: {} }]);
  const { model } = await createManagedAgentModel();
  // Each 'ä' takes two bytes in UTF-8, so this content has 500,000 characters but 1,000,000 bytes.
  // A length counted in characters would be wrong.
  const content = 'ä'.repeat(500_000);
  const onSending = vi.fn();
  expect(await model.answer({ messages: [{ role: 'user', content }], onSending })).toBe('Hello');
  // The calls of both uploads are counted together, so more than 20 means that the body leaves in
  // many pieces.
  expect(onSending.mock.calls.length).toBeGreaterThan(20);
  const { requests } = services.gateway;
  expect(requests).toHaveLength(2);
  for (const { body, headers } of requests) {
    expect(headers['content-length']).toBe(String(body.length));
    // The recorded body holds one character per byte. Turning it back into bytes as latin1 and
    // reading those as UTF-8 restores the 'ä's.
    expect(JSON.parse(Buffer.from(body, 'latin1').toString()).messages[0]).toEqual({
      role: 'user',
      content,
    });
  }
});

test('a run never spends the credit of an account that signed in later', async () => {
  await using services = await startManagedServices([{ status: 401, body: {} }]);
  const { gateway, account, context } = services;
  const { model } = await createManagedAgentModel();
  // Eve signs in after the model was created for Ada. The request must then keep Ada's old key,
  // and its refusal must not lead to a repair.
  installManagedProviderBootstrap(managedSession(gateway.url, 'foreign', 'eve'), context);
  await expect(model.answer(question)).rejects.toMatchObject({ statusCode: 401 });
  expect(keysOf(gateway.requests)).toEqual(['Bearer old']);
  expect(account.requests).toHaveLength(0);
});

test('a run gets no new key once its account has signed out', async () => {
  await using services = await startManagedServices([{ status: 401, body: {} }]);
  const signedIn = { idToken: 'token' };
  const { model } = await createManagedAgentModel(signedIn);
  // From here on no key is held, so the question goes out with the run's own key. After the 401,
  // the sign-out prevents a repair.
  clearManagedProviderCredentials();
  await expect(model.answer(question)).rejects.toMatchObject({ statusCode: 401 });
  // A new run holds a token that could be used to request a key, but the sign-out stops that too.
  // No local key is set, so the original error comes through.
  const next = createManagedAgentModel(signedIn);
  await expect(next).rejects.toMatchObject({ code: 'MANAGED_PROVIDER_UNAVAILABLE' });
  expect(services.account.requests).toHaveLength(0);
});

test('an abort ends the request as an abort', async () => {
  let arrived = () => {};
  // The executor runs at once, so `arrived` is replaced before the gateway can call it.
  const arrival = new Promise<void>((resolve) => {
    arrived = resolve;
  });
  await using gateway = await startLocalService(() => {
    arrived();
    // This promise never settles, so the request stays open until the abort ends it.
    return new Promise(() => {});
  });
  installManagedProviderBootstrap(managedSession(gateway.url, 'key'));
  const { model } = await createManagedAgentModel();
  const stop = new AbortController();
  const answer = model.answer({ ...question, signal: stop.signal });
  answer.catch(() => {});
  // Aborting only after the arrival makes sure that a request under way is ended, not one that
  // hasn't started.
  await arrival;
  stop.abort();
  await expect(answer).rejects.toMatchObject({ name: 'AbortError' });
});

test('each call says whose it is and what it is for', async () => {
  await using services = await startManagedServices();
  const { gateway } = services;
  const run = { chatId: 'Gespräch', generationId: 'run-1', userMessageOrder: 3 };
  const { model, metadata } = await createManagedAgentModel({ ...run, captureAgentData: true });
  // The first half of an emoji alone. `JSON.stringify` would write it as an escape containing
  // 'ud83d', which is what the check of the body looks for.
  const halfAnEmoji = { role: 'user', content: 'Boat \ud83d' } as const;
  const conversation = { 'x-morlavex-chat-id': 'Gespräch' };
  await model.answer({ messages: [halfAnEmoji], headers: conversation });
  // No usage request id was given, so the run's id takes its place, and it also serves as the
  // trace id. The empty intent is left out.
  expect(metadata).toEqual({
    app: 'morlavex',
    feature: 'new-agent',
    surface: 'agent',
    user_id: 'ada',
    chat_id: 'Gespräch',
    generation_id: 'run-1',
    usage_request_id: 'run-1',
    message_order: 3,
    model_alias: 'xiaomi/mimo-v2.5',
    litellm_trace_id: 'run-1',
  });
  const { headers, body } = gateway.requests[0]!;
  expect(body).not.toContain('ud83d');
  // Node gives the names of incoming headers in lower case. The chat id loses its 'ä' because
  // headers are reduced to printable ASCII, while the metadata header keeps the full name once
  // parsed.
  expect(headers).toMatchObject({
    'x-title': 'Morlavex',
    'x-litellm-customer-id': 'ada',
    'x-litellm-tags': 'app:morlavex,feature:new-agent',
    'x-litellm-trace-id': 'run-1',
    'litellm-disable-message-redaction': 'true',
    'x-morlavex-chat-id': 'Gesprch',
  });
  expect(JSON.parse(String(headers['x-litellm-spend-logs-metadata']))).toEqual(metadata);

  const plain = await createManagedAgentModel();
  // Without a run or chat id there is nothing to trace, and without the user's agreement redaction
  // isn't switched off.
  expect(plain.headers).not.toHaveProperty('x-litellm-trace-id');
  expect(plain.headers).not.toHaveProperty('LiteLLM-Disable-Message-Redaction');
});

test('without an account a developer’s own gateway stands in, but never in production', async () => {
  clearManagedProviderCredentials();
  const missing = { code: 'MANAGED_PROVIDER_UNAVAILABLE' };
  await expect(resolveManagedAgentCredential()).rejects.toMatchObject(missing);
  // The status doesn't throw without a key. It still names the default local address.
  expect(getNewAgentModelStatusForOptions()).toMatchObject({
    apiKeyConfigured: false,
    baseURL: 'http://127.0.0.1:4000',
  });

  // The spaces and both trailing slashes must be gone in the result, since the path is appended
  // directly to the address.
  vi.stubEnv('LITELLM_API_KEY', ' sk-local ');
  vi.stubEnv('LITELLM_BASE_URL', 'http://127.0.0.1:4321//');
  const local = { apiKey: 'sk-local', baseURL: 'http://127.0.0.1:4321', userId: 'local-user' };
  expect(await resolveManagedAgentCredential()).toMatchObject(local);

  // The name is trimmed and put in lower case before the comparison, so this counts as production.
  vi.stubEnv('APP_ENV', ' Production ');
  await expect(resolveManagedAgentCredential()).rejects.toMatchObject(missing);
  // The explicit permission outweighs the production environment.
  vi.stubEnv('MORLAVEX_ALLOW_LOCAL_LITELLM_FALLBACK', 'true');
  expect(await resolveManagedAgentCredential()).toMatchObject(local);
});

test('the next person’s key is not for a run of the one before', async () => {
  await using services = await startManagedServices();
  const { gateway, account } = services;
  // Only the middle part carries data, as in a JWT. It names the account by its `sub`.
  const tokenOf = (sub: string) =>
    `a.${Buffer.from(JSON.stringify({ sub })).toString('base64url')}.c`;
  const context = { idToken: tokenOf('bob'), backendBaseUrl: account.url };
  installManagedProviderBootstrap(managedSession(gateway.url, 'of-bob', 'bob'), context);
  // Bob's key is held and would be found, so the account must be compared before the lookup.
  // Otherwise Ada's run would use Bob's credit.
  await expect(createManagedAgentModel({ idToken: tokenOf('ada') })).rejects.toThrow(
    'Another account has signed in',
  );
  await createManagedAgentModel({ idToken: tokenOf('bob') });
  expect(account.requests).toEqual([]);
});
