/*
 * Runs the handlers against a local HTTP service, which shows both what they send and how they
 * treat the reply. The service reads `answer` through a callback, so a test can change the reply
 * between two calls.
 */
import { expect, test } from 'vitest';
import { type ServiceAnswer, startLocalService } from '../../shared/testing/local-service.ts';
import { createManagedGenerations } from './managed-generations.ts';
import { createNonChatProxyIpcHandlers } from './non-chat-proxy-handlers.ts';

/**
 * The managed generations are needed to build the handlers, but the requests tested here don't go
 * through them.
 */
const handlersFor = (baseUrl: string) =>
  createNonChatProxyIpcHandlers({
    getBackendAddress: async () => ({ baseUrl, windowToken: '' }),
    managedGenerations: createManagedGenerations('unused'),
  });

test('a picture is described by the managed models, and their refusals count as theirs', async () => {
  let answer: ServiceAnswer = { body: { analysis: 'A boat', model: 'm' } };
  // `await using` disposes of the service at the end of the test, even if an expectation fails.
  await using backend = await startLocalService(() => answer);
  const handlers = handlersFor(backend.url);
  // The async wrapper turns a synchronous throw into a rejection too, which `rejects` needs.
  const describe = async () => handlers['analyze-image']?.({ imageUrl: '/library/images/a.png' });
  expect(await describe()).toEqual({ analysis: 'A boat', model: 'm' });
  expect(backend.requests[0]).toMatchObject({
    method: 'POST',
    path: '/api/agent/analyze-image',
    body: '{"imageUrl":"/library/images/a.png"}',
  });
  answer = { status: 500, body: { error: 'Too dark' } };
  await expect(describe()).rejects.toMatchObject({ message: 'Too dark' });
});

test('a public workflow is a document with nodes, never the page of an unknown path', async () => {
  let answer: ServiceAnswer = { body: { nodes: [], title: 'Shared' } };
  await using backend = await startLocalService(() => answer);
  const handlers = handlersFor(backend.url);
  const open = async () => handlers['get-public-workflow']?.({ workflowId: 'a/b' });

  expect(await open()).toEqual({ nodes: [], title: 'Shared' });
  // The slash is encoded, so the id remains one segment of the path.
  expect(backend.requests[0]?.path).toBe('/api/public-workflows/a%2Fb');
  const notFound = { message: 'Workflow not found', statusCode: 404 };
  // A page of text has no nodes, so it is treated like a 404.
  answer = { type: 'text/html', body: '<!doctype html>' };
  await expect(open()).rejects.toMatchObject(notFound);
  answer = { status: 404, body: { error: 'Not found' } };
  await expect(open()).rejects.toMatchObject(notFound);
  // Other failures keep their message and status, so a broken backend isn't mistaken for a missing
  // workflow.
  answer = { status: 500, body: { error: 'Broken' } };
  await expect(open()).rejects.toMatchObject({ message: 'Broken', statusCode: 500 });
});
