/*
 * Takes the picture description route through one story against local test services for account
 * and gateway: a missing picture, a refused key without a sign-in, a repair with one, and a
 * gateway that is gone. The steps build on each other, so their order can't be changed.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import express from 'express';
import { afterEach, expect, test, vi } from 'vitest';
import { clearManagedProviderCredentials } from '../services/providers/managed-provider-credentials.ts';
import { startManagedServices } from '../testing/managed-services.ts';
import { PNG } from '../testing/media-samples.ts';
import { managedPromptRoutes } from './managed-prompts.ts';

// The credentials belong to the module and not to the server, so they would outlive this test.
afterEach(() => {
  clearManagedProviderCredentials();
  vi.restoreAllMocks();
});

test('a picture is described; a token is needed only for a new key', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  // The refusal quotes a key. The answer expected below has a fixed text without it.
  const body = { error: { message: 'Invalid token. Received API Key = sk-12345678' } };
  const refused = { status: 401, body };
  // Two refusals come before the usual answers. `await using` shuts the services down when the
  // test ends, even if it fails.
  await using services = await startManagedServices([refused, refused]);
  const server = express().use(express.json(), managedPromptRoutes()).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  const ask = async (content: object, further: Record<string, string> = {}) => {
    const response = await fetch(`http://127.0.0.1:${port}/analyze-image`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json', ...further },
      body: JSON.stringify(content),
    });
    return [response.status, await response.json()];
  };
  try {
    expect(await ask({})).toEqual([400, { error: 'Image URL is required' }]);
    const failed = 'Managed model authorization failed. Reconnect and try again.';
    expect(await ask({ imageUrl: PNG })).toEqual([500, { error: failed }]);
    const described = { analysis: 'Hello', model: 'morlavex/openai/gpt-5.6-luna' };
    // The lower-case `bearer` is deliberate: the route accepts any case, and the account service
    // still receives `Bearer given`.
    const signIn = { Authorization: 'bearer given', 'X-Morlavex-Timezone': 'Europe/Rome' };
    expect(await ask({ imageUrl: PNG, prompt: 'Which boat?' }, signIn)).toEqual([200, described]);
    // The first request that the account service got carries this token, so the attempt without a
    // sign-in never reached it.
    const [repair] = services.account.requests;
    expect(repair?.headers).toMatchObject({
      authorization: 'Bearer given',
      'x-morlavex-timezone': 'Europe/Rome',
    });
    expect(services.gateway.requests.at(-1)?.body).toContain('Which boat?');
    // Closed early, so that the next call can't connect and the bare `fetch failed` has to be
    // replaced by a helpful sentence.
    await services.gateway[Symbol.asyncDispose]();
    const unreachable = "Couldn't reach the model. Check your connection and try again.";
    expect(await ask({ imageUrl: PNG })).toEqual([500, { error: unreachable }]);
  } finally {
    // `close` waits for open connections, and `fetch` keeps its own alive for reuse.
    server.closeAllConnections();
    server.close();
  }
});
