import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import type { Upload } from '../../shared/services/provider-status.ts';
import { startLocalService } from '../../shared/testing/local-service.ts';
import {
  clearManagedProviderCredentials,
  installManagedProviderBootstrap,
} from '../services/providers/managed-provider-credentials.ts';
import { managedMediaReceiver, managedMediaRelay } from './managed-media-relay.ts';

afterEach(clearManagedProviderCredentials);

test('asks the account service for the signed-in user and hands on what it answers', async () => {
  await using service = await startLocalService(() => ({ status: 429, body: 'busy' }));
  const user = { idToken: 'token', timezone: 'Europe/Rome', backendBaseUrl: service.url };
  installManagedProviderBootstrap({}, user);

  const response = await managedMediaRelay.createVideo({ prompt: 'a' });
  expect([response.status, await response.text()]).toEqual([429, 'busy']);
  await managedMediaRelay.getVideoStatus('task');
  await managedMediaRelay.getVideoContent('task');
  await managedMediaRelay.createInteraction({ input: 'b' });
  await managedMediaRelay.getInteractionStatus('interaction');

  expect(service.requests.map(({ path, body }) => [path, JSON.parse(body)])).toEqual([
    ['/managed/media/video/create', { prompt: 'a' }],
    ['/managed/media/video/status', { taskId: 'task' }],
    ['/managed/media/video/content', { taskId: 'task' }],
    ['/managed/media/interactions/create', { input: 'b' }],
    ['/managed/media/interactions/status', { interactionId: 'interaction' }],
  ]);
  expect(service.requests[0]).toMatchObject({
    method: 'POST',
    headers: {
      authorization: 'Bearer token',
      'content-type': 'application/json',
      'x-morlavex-timezone': 'Europe/Rome',
    },
  });
});

test('sends nothing while nobody is signed in', async () => {
  await expect(managedMediaRelay.getVideoStatus('task')).rejects.toMatchObject({
    code: 'REAUTHENTICATION_REQUIRED',
    statusCode: 401,
  });
});

test('a large order that is cancelled while it goes up never arrives', async () => {
  const arrived = vi.fn();
  const service = createServer((request) => request.once('data', () => request.pause()));
  service.on('request', (request) => request.once('end', arrived)).listen(0, '127.0.0.1');
  await once(service, 'listening');
  onTestFinished(() => void service.close());
  const url = `http://127.0.0.1:${(service.address() as AddressInfo).port}`;
  installManagedProviderBootstrap({}, { idToken: 'token', backendBaseUrl: url });
  const film = 'film'.repeat(8 * 1024 ** 2);
  for (const send of [
    (upload: Upload) => managedMediaRelay.createInteraction({ film }, upload),
    (upload: Upload) =>
      managedMediaReceiver('media').askGateway(url, { method: 'POST', body: film, upload }),
  ]) {
    const cancelling = new AbortController();
    const order = send({ cancelSignal: cancelling.signal, onSlow() {}, onSent() {} });
    await once(service, 'request');
    cancelling.abort();
    await expect(order).rejects.toThrow('Generation cancelled');
  }
  expect(arrived).not.toHaveBeenCalled();
});
