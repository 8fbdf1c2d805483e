/*
 * Checks which generations go to the backend and which stay in this process. A local service plays
 * the backend and records its requests, so a test can tell what was sent, or that nothing was. The
 * managed generations keep their data in a temporary folder that is new for each test.
 */
import { beforeEach, expect, test } from 'vitest';
import {
  type ServiceAnswer,
  type ServiceRequest,
  startLocalService,
} from '../../shared/testing/local-service.ts';
import { installManagedProviderBootstrap } from '../services/providers/managed-provider-credentials.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { createBackendCalls } from './backend-calls.ts';
import { createGenerationHandlers } from './generation-handlers.ts';
import { createManagedGenerations } from './managed-generations.ts';

let libraryDir: string;
beforeEach(() => {
  libraryDir = temporaryFolder('generation-handlers');
});

async function setUp(respond: (request: ServiceRequest) => ServiceAnswer | undefined) {
  const backend = await startLocalService(respond);
  const address = async () => ({ baseUrl: backend.url, windowToken: '' });
  const handlers = createGenerationHandlers(
    createBackendCalls(address),
    createManagedGenerations(libraryDir),
  );
  // The spread also carries over the disposer, which `await using` needs to stop the service at
  // the end of a test.
  return { ...backend, handlers };
}

test('models of other providers run in the backend', async () => {
  await using backend = await setUp(() => ({ body: { resultUrl: '/library/images/a.png' } }));
  const generate = backend.handlers['image-generation'];
  expect(await generate?.({ imageModel: 'gemini-pro', jobId: 'job', prompt: '' })).toEqual({
    resultUrl: '/library/images/a.png',
  });
  // The body is compared as text, so the payload has to arrive with the same fields in the same
  // order.
  expect(backend.requests[0]).toMatchObject({
    path: '/api/generate-image',
    body: '{"imageModel":"gemini-pro","jobId":"job","prompt":""}',
  });
});

test('managed models never reach the backend, and a job id belongs to one request', async () => {
  // Nothing in here signs anyone in, so the managed generation below fails for want of
  // credentials.
  installManagedProviderBootstrap({});
  const none = { status: 'none' };
  // A POST asks about several nodes and gets one status for each, any other method asks about a
  // single node.
  await using backend = await setUp(({ method, body }) => ({
    body: method === 'POST' ? JSON.parse(body).nodes.map(() => none) : none,
  }));
  const { 'video-generation': generate, 'generation-status': status } = backend.handlers;
  const request = { videoModel: 'morlavex-veo-3.1-lite', jobId: 'job', nodeId: 'node', prompt: '' };
  const notSignedIn = 'Managed model credentials require Firebase reauthentication';
  await expect(generate?.(request)).rejects.toThrow(notSignedIn);
  expect(backend.requests).toEqual([]);
  // The job id stays bound to the first request although that one failed.
  await expect(generate?.({ ...request, nodeId: 'other' })).rejects.toMatchObject({
    message: 'Generation job ID is already bound to a different request.',
    statusCode: 409,
  });
  expect(await status?.({ nodeId: 'node' })).toMatchObject({
    status: 'error',
    provider: 'morlavex',
  });
  expect(await status?.({ nodeId: 'unknown' })).toEqual(none);
  // The unknown node comes first, so the answers of backend and managed side must be put back into
  // the order of the nodes.
  const nodes = [{ nodeId: 'unknown' }, { nodeId: 'node' }];
  const both = [none, { status: 'error', provider: 'morlavex' }];
  expect(await backend.handlers['generation-statuses']?.({ nodes })).toMatchObject(both);
});
