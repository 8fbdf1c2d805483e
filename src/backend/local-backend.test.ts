/*
 * Checks that events from one chunk reach the listener in one synchronous run. Each event queues a
 * microtask, whose "drawn" would land between the ids if the reader paused.
 */
import { expect, test, vi } from 'vitest';
import { openLocalBackendEventSource } from './local-backend.ts';

test('what arrives together is told without a pause, so that the window draws it once', async () => {
  const told: string[] = [];
  const events = Array.from({ length: 3 }, (_, id) => `id: ${id}\ndata: word\n\n`);
  vi.stubGlobal('window', {});
  vi.stubGlobal('fetch', async () => new Response(events.join('')));
  const end = Promise.withResolvers<void>();
  const close = openLocalBackendEventSource('/events', {
    onEvent({ id }) {
      told.push(id);
      queueMicrotask(() => told.push('drawn'));
    },
    onReconnecting: end.resolve,
  });
  // The body ends after three events, which leads to the reconnecting report.
  await end.promise;
  close();
  vi.unstubAllGlobals();
  expect(told.slice(0, 3)).toEqual(['0', '1', '2']);
});
