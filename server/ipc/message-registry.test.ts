/*
 * Sends requests through a registry of stub handlers and checks the envelopes that come back,
 * along with the counts kept by a real telemetry. The failures are thrown by the stubs or by
 * validation, so a case covers the whole way from a thrown value to the answer. Sign-in requests
 * differ: their failures arrive as data inside a successful envelope.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import type { Handlers } from '../../shared/ipc-contracts.ts';
import { createMessageRegistry, mergeHandlers } from './message-registry.ts';
import { createMessageTelemetry } from './message-telemetry.ts';

// The registry logs failed requests, so the expected failures would fill the test output without
// this mock.
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/**
 * `timings` is a function because a snapshot is computed when it is taken, so tests must read it
 * after their requests.
 */
function registryWith(handlers: Partial<Handlers>) {
  const telemetry = createMessageTelemetry();
  const request = createMessageRegistry({ handlers, telemetry });
  return { request, timings: () => telemetry.snapshot().channels };
}

/**
 * Returns a handler, so the value is thrown during the request and not while the test table is
 * built. It needn't be an Error.
 */
const fails = (thrown: unknown) => () => {
  throw thrown;
};

test('a handler receives the payload of its contract and its answer comes in an envelope', async () => {
  const handler = vi.fn(async () => 'answer' as never);
  const { request, timings } = registryWith({ 'get-workflow': handler });
  expect(await request('get-workflow', { workflowId: 'a', other: 1 })).toEqual({
    ok: true,
    value: 'answer',
  });
  // Validation drops `other`, which isn't in the contract, before the handler is called.
  expect(handler).toHaveBeenCalledExactlyOnceWith({ workflowId: 'a' });
  expect(timings()).toMatchObject({ 'get-workflow': { count: 1, failures: 0 } });
});

test('a refused payload and a message that nobody answers are failures of their own', async () => {
  const handler = vi.fn();
  const { request, timings } = registryWith({ 'get-workflow': handler });
  expect(await request('get-workflow')).toMatchObject({
    ok: false,
    channel: 'get-workflow',
    code: 'VALIDATION_ERROR',
    statusCode: 400,
    message: 'Invalid payload for get-workflow',
    details: { code: 'VALIDATION_ERROR', statusCode: 400 },
  });
  // Validation runs inside the measured part of a request. The refusal therefore counts as a
  // failure of the channel although the handler never ran.
  expect(handler).not.toHaveBeenCalled();
  // Ordinary objects inherit `toString`, so a plain property lookup would find a function here.
  // The registry looks in a Map of the handlers' own entries.
  expect(await request('toString')).toMatchObject({
    code: 'UNKNOWN_REQUEST',
    message: 'Nothing answers the request "toString"',
  });
  // An unknown name is refused before the measurement starts and leaves no entry.
  expect(Object.keys(timings())).toEqual(['get-workflow']);
  expect(timings()).toMatchObject({ 'get-workflow': { count: 1, failures: 1 } });
});

test('two handlers for one message are a mistake', () => {
  // `map` creates two distinct functions. The merge compares handlers by identity, so one function
  // shared by both groups would pass.
  const [first, second] = [1, 2].map((answer) => ({ 'cookie-browsers': () => answer as never }));
  expect(() => mergeHandlers(first!, second!)).toThrow('cookie-browsers');
});

const NO_WORDS = 'The request could not be completed.';

// A row holds the thrown value, then the expected code, status and message. Values of the wrong
// type are ignored: code 5 and status '404' become INTERNAL_ERROR and 500. A message that is
// nothing but a key gives way to the general sentence, while a key within a sentence is only
// redacted.
test.each([
  [new Failure('Gone', { code: 'NOT_FOUND' }), 'NOT_FOUND', 500, 'Gone'],
  [Object.assign(new Error('No'), { code: 5, statusCode: '404' }), 'INTERNAL_ERROR', 500, 'No'],
  [
    new Error("EROFS: open '/home/ada/a b.png'", { cause: { code: 'EROFS' } }),
    'INTERNAL_ERROR',
    500,
    "The disk is read-only, so Morlavex can't save on it. Make it writable, or choose another library folder.",
  ],
  ['text', 'INTERNAL_ERROR', 500, 'text'],
  [null, 'INTERNAL_ERROR', 500, 'Unknown IPC error'],
  [Object.create(null), 'INTERNAL_ERROR', 500, NO_WORDS],
  [new Failure('sk-12345678', { statusCode: 404 }), 'INTERNAL_ERROR', 404, NO_WORDS],
  [
    new Failure('Sign in to access projects', { code: 'AUTH_REQUIRED', statusCode: 401 }),
    'AUTH_REQUIRED',
    401,
    'Sign in to access projects',
  ],
  [
    new Failure('boats.example is busy: too many requests.', { statusCode: 429 }),
    'INTERNAL_ERROR',
    429,
    'boats.example is busy: too many requests.',
  ],
  [
    new Failure("The key sk-12345678 isn't accepted at http://127.0.0.1:80/a.", {
      statusCode: 401,
    }),
    'INTERNAL_ERROR',
    401,
    "The key [redacted] isn't accepted at this computer.",
  ],
])('the failure %o crosses as %s %i "%s"', async (thrown, code, statusCode, message) => {
  const { request } = registryWith({ 'key-status': fails(thrown) });
  expect(await request('key-status')).toMatchObject({ ok: false, code, statusCode, message });
});

// With a token the handler runs, and its failure has no code, so INTERNAL_ERROR accompanies its
// own status 401.
test.each([
  [{ idToken: 'token' }, 401, 'INTERNAL_ERROR'],
  [{}, 400, 'VALIDATION_ERROR'],
])('a sign-in with %j and status %i is answered as data', async (payload, statusCode, code) => {
  const handlers = {
    'sign-in-exchange': fails(new Failure('No', { statusCode })),
    'account-status': fails(new Failure('No', { statusCode })),
  };
  const { request, timings } = registryWith(handlers);
  for (const name of Object.keys(handlers)) {
    expect(await request(name, payload)).toEqual({
      ok: true,
      value: { __authError: { message: expect.any(String), code, statusCode } },
    });
    // The envelope says `ok`, yet the failure is counted, because the telemetry records it before
    // the error is turned into data.
    expect(timings()[name]).toMatchObject({ count: 1, failures: 1 });
  }
});
