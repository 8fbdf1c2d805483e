/*
 * Sends analytics events over real HTTP to a collector on this machine and checks the requests
 * that arrive. The tests share the collector, the list of requests and the status it answers with,
 * which are set anew before each test. The collector records a request before it answers, so
 * awaiting a tracking call is enough before looking at the list. A stubbed window adds session
 * storage and, in one test, a browser SDK that takes over the product events.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as analytics from './product-analytics.ts';

interface Sent {
  path: string;
  body: { api_key: string; batch: { event: string; [field: string]: unknown }[] };
}

let collector: Server;
let sent: Sent[];
let status: number;

beforeEach(async () => {
  sent = [];
  status = 200;
  collector = createServer(async (request, response) => {
    sent.push({ path: request.url!, body: (await json(request)) as Sent['body'] });
    response.writeHead(status).end('{}');
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(collector, 'listening');
  const { port } = collector.address() as AddressInfo;
  // The blanks and extra slashes have to be removed before use: the first test expects the path
  // "/batch/" and the bare token.
  vi.stubEnv('POSTHOG_API_URL', ` http://127.0.0.1:${port}// `);
  vi.stubEnv('POSTHOG_API_KEY', ' token-of-the-project ');
});

afterEach(async () => {
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  // The server emits "close" only after its last connection has ended, so connections that the
  // client keeps open for reuse are cut first.
  collector.closeAllConnections();
  collector.close();
  await once(collector, 'close');
});

/**
 * Looks only at the first event of each request; a second one in the same batch would go unnoticed
 * here.
 */
const events = () => sent.map(({ body }) => body.batch[0]!);
const properties = (position = 0) => events()[position]!.properties as Record<string, unknown>;

/** A window with session storage and, if given, the analytics service's browser SDK. */
function openWindow(posthog?: object) {
  // The map is returned so that a test can read what was written to session storage.
  const stored = new Map<string, string>();
  vi.stubGlobal('window', {
    sessionStorage: {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => stored.set(key, value),
    },
  });
  // Without an SDK the global is undefined, and product events go to the collector instead.
  vi.stubGlobal('posthog', posthog);
  return stored;
}

test('an event arrives alone, with its context and nothing private', async () => {
  const result = await analytics.trackGeneration(
    { status: 'pending', kind: 'image', prompt: 'a secret cat', note: 'sk-12345678 me@x.example' },
    { surface: 'desktop', userId: 'u1', email: 'me@x.example' },
  );
  expect(result).toEqual({ ok: true, status: 200 });
  // The whole request is compared, so one property too many fails the test. This is what shows
  // that the prompt and the e-mail address are left out, while the note stays with its sensitive
  // parts replaced.
  expect(sent).toEqual([
    {
      path: '/batch/',
      body: {
        api_key: 'token-of-the-project',
        batch: [
          {
            event: 'product.generation_started',
            distinct_id: 'u1',
            timestamp: expect.stringMatching(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ$/),
            properties: {
              app: 'morlavex',
              $lib: 'morlavex',
              $lib_version: '2.0.0',
              surface: 'desktop',
              userId: 'u1',
              distinct_id: 'u1',
              status: 'pending',
              kind: 'image',
              note: '[redacted] [redacted]',
            },
          },
        ],
      },
    },
  ]);
});

test('without a token nothing is sent', async () => {
  vi.stubEnv('POSTHOG_API_KEY', ' ');
  const stored = openWindow();
  const { trackProductEvent, captureAiEvent, identifyProductUser } = analytics;
  const skipped = { skipped: true };
  expect(await trackProductEvent('product.x')).toEqual(skipped);
  expect(await captureAiEvent('$ai_trace')).toEqual(skipped);
  expect(await identifyProductUser('u1', { email: 'me@x.example' })).toEqual(skipped);
  expect(sent).toEqual([]);
  // Not even an anonymous id may be stored, so the token has to be checked before an id is made.
  expect(stored.size).toBe(0);
});

test('names of other events are refused, and long ones cut first', async () => {
  const { capturePosthogEvent, captureAiEvent } = analytics;
  for (const name of ['$pageview', 'a b', '']) await capturePosthogEvent(name);
  await captureAiEvent('product.x');
  expect(sent).toEqual([]);
  // The cut at 64 characters removes the blank and the "b", which leaves a valid name. If the name
  // were checked before the cut, the blank would get it refused, as with "a b" above.
  await capturePosthogEvent(`${'a'.repeat(64)} b`);
  expect(events()[0]!.event).toBe('a'.repeat(64));
});

test.each([
  [{ status: 'failed' }, 'product.generation_failed'],
  [{ status: 'started' }, 'product.generation_started'],
  [{}, 'product.generation_succeeded'],
])('a generation with %j is %s', async (given, event) => {
  await analytics.trackGeneration(given);
  expect(events()[0]!.event).toBe(event);
  // A missing status makes the event count as succeeded, but that default must not appear among
  // the properties.
  expect(properties().status).toBe((given as { status?: string }).status);
});

test('a service that refuses or is gone fails nobody', async () => {
  status = 500;
  expect(await analytics.trackOnboarding({})).toEqual({ ok: false, status: 500 });
  // Nothing is expected to listen on this port, so no answer comes and the result has no status.
  // Changing the variable in the middle of a test works because the address is read again for each
  // call.
  vi.stubEnv('POSTHOG_API_URL', 'http://127.0.0.1:1');
  expect(await analytics.trackOnboarding({})).toEqual({ ok: false });
});

test('a person is identified with an e-mail address, which no other event carries', async () => {
  const stored = openWindow();
  const extra = { surface: 'desktop', userId: 'u1', email: ' Me@X.example ', method: 'google' };
  await analytics.identifyProductUser(' u1 ', extra);
  const person = { surface: 'desktop', email: 'me@x.example' };
  expect(events().map(({ event }) => event)).toEqual(['$identify', 'product.signed_in']);
  expect(properties().$set).toEqual(person);
  expect(properties(1)).toMatchObject({ surface: 'desktop', method: 'google' });
  // One match in everything sent means that only the identifying event has the address, although
  // the same extra fields went into both.
  expect(JSON.stringify(sent).match(/x\.example/gi)).toHaveLength(1);
  expect(JSON.parse(stored.get('ph_identified_user')!)).toEqual({ id: 'u1', person });

  sent = [];
  expect(await analytics.identifyProductUser(' ')).toEqual({ skipped: true });
  // The id is the same as before, but this address is not accepted. It is left out without
  // stopping the two events.
  await analytics.identifyProductUser('u1', { email: 'me@localhost' });
  expect(properties().$set).toEqual({ surface: 'desktop' });
  expect(properties(1)).not.toHaveProperty('method');
});

test('a window stays the same nobody, other processes are a new one each time', async () => {
  const idsOfTwo = async () => {
    sent = [];
    for (const node_type of ['Image', 'Video']) await analytics.trackNodeCreated({ node_type });
    expect(properties()).toMatchObject({ node_type: 'Image', source: 'canvas' });
    return events().map(({ distinct_id }) => distinct_id);
  };
  // Without a window there is nowhere to keep an id, so two events in a row come from two
  // different people.
  const [first, second] = await idsOfTwo();
  expect(first).toMatch(/^desktop-.{8}-.{4}-7/);
  expect(second).not.toBe(first);
  const stored = openWindow();
  // Read before the first event: the id is made when an event needs it, not when the window opens.
  const id = stored.get('ph_anonymous_id');
  expect(await idsOfTwo()).toEqual([stored.get('ph_anonymous_id'), stored.get('ph_anonymous_id')]);
  expect(id).toBeUndefined();
});

test('the browser SDK takes product events while it works', async () => {
  const capture = vi.fn();
  // A failing identify must not stop the two captures that are expected below, nor change the
  // result.
  const identify = vi.fn(() => {
    throw new Error('broken');
  });
  openWindow({ capture, identify });
  expect(await analytics.identifyProductUser('u1')).toEqual({ ok: true, sdk: true });
  expect(identify).toHaveBeenCalledWith('u1', { surface: 'desktop' });
  expect(capture.mock.calls.map(([name]) => name)).toEqual(['$identify', 'product.signed_in']);
  // Events about the assistant's work go to the collector even when an SDK is there, hence the one
  // request.
  await analytics.observeAgentTrace({});
  expect(sent).toHaveLength(1);
  // When the SDK throws, the event is sent over HTTP instead. It is the second request, after the
  // trace, so its properties are at position 1.
  capture.mockImplementation(() => {
    throw new Error('broken');
  });
  expect(await analytics.trackAgentRun({ status: 'started' })).toEqual({ ok: true, status: 200 });
  expect(properties(1)).toMatchObject({ surface: 'agent', status: 'started' });
});

test('the work of the assistant is told step by step', async () => {
  const run = { userId: 'u1', chatId: 'c1', runId: 'r1' };
  await analytics.observeAgentTrace(run);
  await analytics.observeAgentGeneration({
    ...run,
    model: 'm',
    latencyMs: 1500,
    isError: true,
    error: new Error('Bearer 123456789'),
    messages: [{ role: 'user', content: [{ type: 'image_url', image_url: 'data:…' }] }],
  });
  // A span has the run as its parent and keeps the id it was given. Its name of 90 characters is
  // cut to 80.
  await analytics.observeAgentSpan({
    ...run,
    name: 'n'.repeat(90),
    input: { b64_json: 'AA' },
    spanId: 's1',
  });
  expect(sent.every(({ path }) => path === '/i/v0/ai/batch/')).toBe(true);
  const ids = { $ai_trace_id: 'r1', $ai_session_id: 'c1', feature: 'new-agent', surface: 'agent' };
  expect(properties(0)).toMatchObject({ ...ids, $ai_span_name: 'agent-run', model: null });
  // The first 14 characters of a UUID are two groups with their hyphens (8 + 1 + 4 + 1), so the 7
  // is the version digit. The trace has a span id of its own, apart from the run id.
  expect(properties(0).$ai_span_id).toMatch(/^.{14}7/);
  // The latency changes from milliseconds to seconds, 1500 to 1.5, and image data gives way to a
  // placeholder.
  expect(properties(1)).toMatchObject({
    ...ids,
    model: 'm',
    $ai_model: 'm',
    $ai_provider: 'litellm',
    $ai_span_name: 'managed-chat',
    $ai_input: [{ role: 'user', content: [{ type: 'image', placeholder: '[image]' }] }],
    $ai_is_error: true,
    $ai_error: 'Bearer [redacted]',
    $ai_latency: 1.5,
  });
  expect(properties(2)).toMatchObject({
    ...ids,
    $ai_parent_id: 'r1',
    $ai_span_id: 's1',
    $ai_span_name: 'n'.repeat(80),
    $ai_input_state: { b64_json: '[redacted]' },
    $ai_is_error: false,
  });
  // A span without a latency must lack the property altogether, since a zero would pass for a
  // measured time.
  expect(properties(2)).not.toHaveProperty('$ai_latency');
});

test('a rating goes to both kinds of events', async () => {
  await analytics.trackAgentFeedback(
    { rating: 'down', message_id: 'm1' },
    { chatId: 'c1', runId: 'r1' },
  );
  // The order matters to the positions used below. The first event turns "down" into 0 and names
  // the run as its trace; the second keeps the word and carries the plain chat and run ids.
  expect(events().map(({ event }) => event)).toEqual(['$ai_feedback', 'product.agent_feedback']);
  expect(properties()).toMatchObject({
    $ai_trace_id: 'r1',
    $ai_session_id: 'c1',
    $ai_feedback_rating: 0,
    feature: 'new-agent',
  });
  expect(properties(1)).toMatchObject({
    rating: 'down',
    message_id: 'm1',
    chat_id: 'c1',
    run_id: 'r1',
    surface: 'agent',
  });
});

test('ids sort by their time', () => {
  expect(analytics.uuidv7(0)).toMatch(/^00000000-0000-7[\da-f]{3}-[89ab][\da-f]{3}-[\da-f]{12}$/);
  // The time fills the first 48 bits, which are the 12 hex digits before the version:
  // 0x0123456789ab becomes "01234567-89ab". With the time in front, comparing ids as text puts
  // earlier ones first.
  expect(analytics.uuidv7(0x0123456789ab)).toMatch(/^01234567-89ab-7/);
});
