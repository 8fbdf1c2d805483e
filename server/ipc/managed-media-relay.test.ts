import { afterEach, expect, test } from 'vitest';
import { startLocalService } from '../../shared/testing/local-service.ts';
import {
  clearManagedProviderCredentials,
  installManagedProviderBootstrap,
} from '../services/providers/managed-provider-credentials.ts';
import { managedMediaRelay } from './managed-media-relay.ts';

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
