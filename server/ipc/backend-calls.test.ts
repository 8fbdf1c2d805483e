/*
 * Checks the calls to the local backend against real local servers that answer, stay silent or
 * drop the connection. Most cases ask what happens to an order whose answer is lost: whether its
 * status is fetched, whether it is sent again and which failure the person sees. The recorded
 * requests matter as much as the results, because they show that an order was not sent twice.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  type ServiceAnswer,
  type ServiceRequest,
  startLocalService,
} from '../../shared/testing/local-service.ts';
import { createBackendCalls } from './backend-calls.ts';
import { generationWaitMs } from './long-running-pool.ts';

// Removes the changed waiting times, so that they don't carry over into the next test.
afterEach(() => vi.unstubAllEnvs());

/**
 * Never settles. A service that returns it keeps the request open without answering.
 */
const never = new Promise<ServiceAnswer>(() => {});
/**
 * Each lookup of the address uses up one entry until the last, which then stays. With `a, a, b`
 * the first two lookups give `a` and all later ones `b`.
 */
const callsTo = (...addresses: string[]) =>
  createBackendCalls(async () => ({
    baseUrl: (addresses.length > 1 ? addresses.shift() : addresses[0]) ?? '',
    windowToken: '',
  }));
const paths = ({ requests }: { requests: ServiceRequest[] }) =>
  requests.map(({ method, path }) => `${method} ${path}`);

const WAIT_OVER = {
  message:
    'Desktop stopped waiting for the local generation request. The provider job may still complete. Leave the node, or check the provider dashboard.',
  code: 'DESKTOP_GENERATION_WAIT_TIMEOUT',
  statusCode: 504,
};

test('asks the backend as soon as its address is known', async () => {
  await using backend = await startLocalService(() => ({ body: { success: true } }));
  // Left unresolved at first, this stands for a backend that is still starting.
  const address = Promise.withResolvers<{ baseUrl: string; windowToken: string }>();
  const { callBackend } = createBackendCalls(() => address.promise);
  const answer = callBackend('/api/trim-video', { method: 'POST', body: { startTime: 0 } });
  address.resolve({ baseUrl: backend.url, windowToken: 'token' });
  expect(await answer).toEqual({ success: true });
  expect(backend.requests).toMatchObject([
    {
      method: 'POST',
      headers: { 'content-type': 'application/json', 'x-morlavex-window': 'token' },
      body: '{"startTime":0}',
    },
  ]);
});

test('an order that is given up while the backend starts is never sent', async () => {
  await using backend = await startLocalService(() => ({ body: { success: true } }));
  const address = Promise.withResolvers<{ baseUrl: string; windowToken: string }>();
  const calls = createBackendCalls(() => address.promise);
  const order = (jobId: string) => calls.callLongRunningGeneration(`/${jobId}`, { jobId });
  const answers = Promise.allSettled(['a', 'a:variation:2', 'b'].map(order));
  // Also stops `a:variation:2`, because a job is checked by its own id and by the id of its order.
  // The check follows the lookup of the address, so cancelling before `resolve` is early enough.
  calls.cancelUnsentGeneration('a');
  address.resolve({ baseUrl: backend.url, windowToken: '' });
  const statuses = (await answers).map(({ status }) => status);
  expect(statuses).toEqual(['rejected', 'rejected', 'fulfilled']);
  expect(paths(backend)).toEqual(['POST /b']);
});

test('a refusal of the backend keeps its reason, status, code and body', async () => {
  // The extra `hint` shows that the whole body is kept as `payload`, not just the fields that are
  // understood.
  const body = { error: 'No key', code: 'NO_KEY', hint: 1 };
  await using backend = await startLocalService(() => ({ status: 422, body }));
  const { callBackend, callLongRunningGeneration } = callsTo(backend.url);
  const refusal = { message: 'No key', statusCode: 422, code: 'NO_KEY', payload: body };
  await expect(callBackend('/a')).rejects.toMatchObject(refusal);
  await expect(callLongRunningGeneration('/a', { nodeId: 'n' })).rejects.toMatchObject(refusal);
  // One request per call: an answer with an error status is final, so it causes neither a
  // repetition nor a question about the status.
  expect(backend.requests).toHaveLength(2);
});

test.each([
  ['outlasts the wait', () => never],
  ['loses its connection', () => undefined],
])('a generation that %s answers its status and is not sent again', async (_, generate) => {
  // Lets the silent case time out after 100 ms, where the default would be 25 minutes.
  vi.stubEnv('MORLAVEX_DESKTOP_GENERATION_WAIT_MS', '100');
  await using backend = await startLocalService(({ method }) =>
    method === 'POST' ? generate() : { body: { status: 'pending' } },
  );
  // The ids contain characters with a meaning in addresses. The slash must become `%2F` to stay
  // within one path segment, and the ampersand `%26` to stay within its parameter.
  const request = { nodeId: 'a/b', workflowId: 'w&1', jobId: 'job' };
  const answer = callsTo(backend.url).callLongRunningGeneration('/api/generate-image', request);
  expect(await answer).toEqual({ status: 'pending' });
  expect(paths(backend)).toEqual([
    'POST /api/generate-image',
    'GET /api/generation-status/a%2Fb?workflowId=w%261&jobId=job',
  ]);
});

// The cases follow the branches after a lost answer. Status `none` without a `workflowId` is not
// sent again, and without a `nodeId` the status isn't even requested. With both ids the order is
// repeated, and after three attempts the failure says that nothing was ordered. A recorded error
// is passed on with its own message.
test.each([
  {
    name: 'nobody knows of',
    status: { status: 'none' },
    node: { nodeId: 'n' },
    failure: WAIT_OVER,
  },
  { name: 'no node waits for', status: {}, node: {}, failure: WAIT_OVER },
  {
    name: 'never reached the backend',
    status: { status: 'none' },
    node: { nodeId: 'n', workflowId: 'w' },
    failure: { message: expect.stringContaining('nothing was ordered') },
  },
  {
    name: 'has failed meanwhile',
    status: { status: 'error', errorMessage: 'The reason' },
    node: { nodeId: 'n' },
    failure: { message: 'The reason' },
  },
])('a generation that $name says so', async ({ status, node, failure }) => {
  await using backend = await startLocalService(({ method }) =>
    method === 'POST' ? undefined : { body: status },
  );
  const answer = callsTo(backend.url).callLongRunningGeneration('/g', node);
  await expect(answer).rejects.toMatchObject(failure);
});

test('after a crash the status comes from the backend that takes its place', async () => {
  const crashed = await startLocalService(() => never);
  await using restarted = await startLocalService(() => ({ body: { status: 'pending' } }));
  // The order uses the first address and the status request the second, which refuses the
  // connection by then. After a pause, the next attempt looks up the address again and gets the
  // restarted backend.
  const { callLongRunningGeneration } = callsTo(crashed.url, crashed.url, restarted.url);
  const answer = callLongRunningGeneration('/g', { nodeId: 'n', jobId: 'job' });
  // The order must have arrived before the server is closed. Otherwise the connection would be
  // refused, and a refused order may simply be sent again.
  await expect.poll(() => crashed.requests).toHaveLength(1);
  await crashed[Symbol.asyncDispose]();
  expect(await answer).toEqual({ status: 'pending' });
  expect(paths(restarted)).toEqual(['GET /api/generation-status/n?jobId=job']);
});

test('an order that the backend had on record is not sent again when the record is gone', async () => {
  let status = 'pending';
  await using backend = await startLocalService(({ method }) =>
    method === 'POST' ? undefined : { body: { status } },
  );
  const { callLongRunningGeneration, generationStatus } = callsTo(backend.url);
  const order = { nodeId: 'n', workflowId: 'w', jobId: 'job' };
  // The answer `pending` marks the job as received, which later forbids sending it again.
  await generationStatus(order);
  status = 'none';
  const answer = callLongRunningGeneration('/g', order);
  await expect(answer).rejects.toThrow('may have been charged');
  // Without that mark, status `none` together with a `workflowId` would have led to further
  // orders.
  expect(paths(backend).filter((path) => path === 'POST /g')).toHaveLength(1);
});

test('what a crash has interrupted is not asked for twice, and says so', async () => {
  await using backend = await startLocalService(() => undefined);
  // A POST is not treated as a repeatable question by default, so a lost connection ends it after
  // one request.
  const answer = callsTo(backend.url).callBackend('/tool', { method: 'POST' });
  await expect(answer).rejects.toThrow('stopped before it had answered');
  expect(backend.requests).toHaveLength(1);
});

test('a backend that cannot be reached has not taken the generation', async () => {
  const gone = await startLocalService(() => undefined);
  // Closing the server first makes connections be refused, not lost. Even an order may be repeated
  // then, so this fails only after ten attempts with nine pauses of 500 ms, about 4.5 seconds.
  await gone[Symbol.asyncDispose]();
  const { callLongRunningGeneration } = callsTo(gone.url);
  const answer = callLongRunningGeneration('/g', { nodeId: 'n' });
  await expect(answer).rejects.toThrow("Couldn't reach the local backend");
});

// The columns are the generation setting, the general setting and the resulting wait. Only an
// empty generation setting gives way to the general one. An unusable value such as `0`, `soon` or
// `Infinity` leads to the default of 1,500,000 ms, even with 600,000 in the general setting.
test.each([
  ['', '', 1_500_000],
  ['', '600000', 600_000],
  ['5000', '600000', 5000],
  ['0', '600000', 1_500_000],
  ['soon', '600000', 1_500_000],
  ['Infinity', '', 1_500_000],
])('with the settings %j and %j the wait is %i ms', (own, general, wait) => {
  vi.stubEnv('MORLAVEX_DESKTOP_GENERATION_WAIT_MS', own);
  vi.stubEnv('MORLAVEX_REQUEST_TIMEOUT_MS', general);
  expect(generationWaitMs()).toBe(wait);
});
