/*
 * Exercises the HTTP endpoint over real loopback connections, through the MCP client library for
 * well-formed sessions and through raw requests for those that must be refused. `start` opens a
 * server with a mocked tool handler and `connect` attaches a client to it. Both leave a stop
 * function in `running`, which the hook after each test empties, so a test needs no cleanup of its
 * own for them.
 */
import { request } from 'node:http';
import { Client, StreamableHTTPClientTransport } from '@modelcontextprotocol/client';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { createMorlavexMcpServer, type McpServerOptions } from './http-endpoint.ts';
import { getMorlavexMcpTools } from './tool-catalogue.ts';
import { toResult } from './tool-result.ts';

/**
 * 64 characters, which passes the server's minimum of 32. Servers, clients and raw requests all
 * use this value unless a test overrides it.
 */
const token = 'a'.repeat(64);
const running: { stop(): Promise<void> }[] = [];
afterEach(async () => {
  // `splice(0)` empties the list while handing over its entries, so the next test starts with
  // none. A server that was already stopped may appear here, because its `stop` returns early
  // without a listener.
  await Promise.all(running.splice(0).map((server) => server.stop()));
});

async function start(options: Partial<McpServerOptions> = {}) {
  const callTool = vi.fn<McpServerOptions['callTool']>(async (name, input) =>
    toResult({ ok: true, name, input }),
  );
  // Port 0 gives each server a free port. `options` is spread last, so a test can replace the port
  // or the handler; the returned `callTool` mock is then not the one being called.
  const server = createMorlavexMcpServer({
    token,
    port: 0,
    tools: getMorlavexMcpTools(),
    callTool,
    skillText: '# Guide',
    ...options,
  });
  // Registered before `start` is awaited, so that a server is also cleaned up when its start
  // fails.
  running.push(server);
  const { url = '' } = await server.start();
  return { server, url, callTool };
}

async function connect(url: string, options?: ConstructorParameters<typeof Client>[1]) {
  const client = new Client({ name: 'test', version: '1' }, options);
  await client.connect(
    new StreamableHTTPClientTransport(new URL(url), {
      requestInit: { headers: { Authorization: `Bearer ${token}` } },
    }),
  );
  running.push({ stop: () => client.close() });
  return client;
}

test.each([
  ['the newest clients', { versionNegotiation: { mode: 'auto' } }],
  ['clients of the generation before', undefined],
] as const)('%s find the tools and the guide', async (_, options) => {
  const { url, callTool } = await start();
  const client = await connect(url, options);
  const { tools } = await client.listTools();
  const namesOf = (list: readonly { name: string }[]) => list.map(({ name }) => name);
  expect(namesOf(tools)).toEqual(namesOf(getMorlavexMcpTools()));
  expect(tools.find(({ name }) => name === 'deleteNodes')).toMatchObject({
    description: expect.stringContaining('obtain user authorization'),
    annotations: { destructiveHint: true, readOnlyHint: false, openWorldHint: false },
    inputSchema: { additionalProperties: false, required: ['targets', 'workflowId'] },
  });
  const input = { workflowId: 'w', targets: [{ nodeId: 'a' }] };
  expect(await client.callTool({ name: 'deleteNodes', arguments: input })).toMatchObject({
    structuredContent: { ok: true, name: 'deleteNodes', input },
  });
  // A client may reject on invalid input or resolve with an error result. The `catch` gives both
  // the same shape, so one assertion covers them.
  const wrong = await client
    .callTool({ name: 'deleteNodes', arguments: { ...input, force: true } })
    .catch((error) => ({ isError: true, error }));
  expect(wrong.isError).toBe(true);
  // Still one call, from the valid input above: the extra `force` field was stopped before the
  // handler.
  expect(callTool).toHaveBeenCalledTimes(1);
  expect(await client.readResource({ uri: 'morlavex://skill' })).toMatchObject({
    contents: [{ text: '# Guide' }],
  });
  const { messages } = await client.getPrompt({ name: 'morlavex-canvas' });
  expect(messages).toEqual([{ role: 'user', content: { type: 'text', text: '# Guide' } }]);
});

test('a client that waits for other tools hears at once that there will be none', async () => {
  const { url } = await start();
  const client = await connect(url, { versionNegotiation: { mode: 'auto' } });
  const { honoredFilter, closed } = await client.listen({ toolsListChanged: true });
  expect(honoredFilter).toEqual({});
  expect(await closed).toBe('graceful');
});

const call = { jsonrpc: '2.0', id: 1, method: 'tools/call', params: { name: 'listProjects' } };

interface Asked {
  path?: string;
  method?: string;
  headers?: Record<string, string>;
  body?: string;
}

/** Sends a raw request, since a client library would refuse to send an invalid one. */
function ask(url: string, { path = '/mcp', method = 'POST', headers = {}, body }: Asked = {}) {
  return new Promise<{ status?: number; text: string; connection?: string }>((done, fail) => {
    const asking = request(new URL(path, url), {
      method,
      headers: {
        Authorization: `Bearer ${token}`,
        'Content-Type': 'application/json',
        Accept: 'application/json, text/event-stream',
        ...headers,
      },
    });
    asking.on('error', fail);
    asking.on('response', async (response) => {
      let text = '';
      for await (const part of response) text += part;
      done({ status: response.statusCode, text, connection: response.headers.connection });
    });
    // `??` lets an empty string through, which the "no body" case needs. Only an absent body is
    // replaced, by `call` for a POST and by nothing for other methods.
    asking.end(body ?? (method === 'POST' ? JSON.stringify(call) : undefined));
  });
}

// The wrong token keeps the right length and differs in its last character, so the comparison of
// contents has to catch it. The large bodies are 1,048,576 letters plus two quotes, two bytes over
// the limit; with chunked encoding there is no declared length, so the server must count while
// reading. An empty expected message matches any text.
test.each<[string, Asked, number, string]>([
  ['a wrong token', { headers: { Authorization: `Bearer ${token.slice(1)}b` } }, 401, 'Unauth'],
  ['another spelling', { headers: { Authorization: `bearer ${token}` } }, 401, 'Unauth'],
  ['another path, no token', { path: '/x', headers: { Authorization: '' } }, 401, 'Unauth'],
  ['a question in the path', { path: '/mcp?x' }, 404, 'Not found'],
  ['an event stream', { method: 'GET' }, 405, 'Method not allowed'],
  ['a foreign page', { headers: { Origin: 'https://example.com' } }, 403, ''],
  ['a foreign name', { headers: { Host: 'example.com' } }, 403, ''],
  ['no body', { body: '' }, 400, 'Invalid MCP request'],
  ['a large body', { body: `"${'x'.repeat(1024 ** 2)}"` }, 413, 'too large'],
  [
    'an endless body',
    { body: `"${'x'.repeat(1024 ** 2)}"`, headers: { 'Transfer-Encoding': 'chunked' } },
    ...([413, 'too large'] as const),
  ],
])('%s is refused', async (_, asked, status, message) => {
  const { url, callTool } = await start();
  const answer = await ask(url, asked);
  expect(answer).toMatchObject({ status, text: expect.stringContaining(message) });
  expect(callTool).not.toHaveBeenCalled();
});

test('whoever sends far too much reads that it was too much', async () => {
  const { url } = await start();
  const headers = { Authorization: `Bearer ${token}` };
  // Ten times the limit. The client can read the reason only if the server keeps draining the
  // upload after it has refused it.
  const body = new Uint8Array(10 * 1024 ** 2);
  for (let time = 0; time < 3; time += 1) {
    const answer = await fetch(url, { method: 'POST', headers, body });
    expect(await answer.json()).toEqual({ error: 'Request too large' });
  }
});

test('sixteen at once are enough, and nobody waits for ever', async () => {
  // Faked before any request arrives, so that the server's deadlines are set on the fake clock and
  // can be skipped.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const signals: AbortSignal[] = [];
  const { url } = await start({
    callTool(_name, _input, { signal }) {
      signals.push(signal);
      // Never settles, so only the deadline can end these requests.
      return new Promise(() => {});
    },
  });
  const waiting = Array.from({ length: 16 }, () => ask(url));
  // All sixteen must have reached the handler first; otherwise the next request could still find a
  // free place.
  await expect.poll(() => signals.length).toBe(16);
  expect(await ask(url)).toMatchObject({ status: 429, connection: 'close' });
  // Equals the default request timeout, so every waiting request is answered with 504.
  vi.advanceTimersByTime(120_000);
  const statuses = (await Promise.all(waiting)).map(({ status }) => status);
  expect(new Set(statuses)).toEqual(new Set([504]));
  await expect.poll(() => signals.every(({ aborted }) => aborted)).toBe(true);
  // The closed responses have given their places back. `{}` calls no tool, so it can't hang in the
  // handler; any status but 429 will do.
  expect((await ask(url, { body: '{}' })).status).not.toBe(429);
});

test.each([
  ['the newest clients', { versionNegotiation: { mode: 'auto' } }],
  ['clients of the generation before', undefined],
] as const)('what %s cancel is cancelled here, and nothing else', async (_, options) => {
  const signals: Record<string, AbortSignal> = {};
  const { url } = await start({
    callTool(name, _input, { signal }) {
      signals[name] = signal;
      return new Promise((done) => {
        signal.addEventListener('abort', () => done(toResult({ ok: false })));
      });
    },
  });
  // Each client numbers its own requests, so ids may coincide and a cancellation must be matched
  // by more than the id.
  const [client, other] = await Promise.all([connect(url, options), connect(url, options)]);
  const giveUp = new AbortController();
  const cancelled = client.callTool(
    { name: 'listProjects', arguments: {} },
    { signal: giveUp.signal },
  );
  // Nothing answers this call during the test, so its rejection when the client closes is
  // swallowed.
  other.callTool({ name: 'getCapabilities', arguments: { workflowId: 'w' } }).catch(() => {});
  // Aborting before both calls have arrived would leave nothing on the server to cancel.
  await expect.poll(() => Object.keys(signals)).toHaveLength(2);
  giveUp.abort();
  await expect(cancelled).rejects.toThrow();
  await expect.poll(() => signals.listProjects?.aborted).toBe(true);
  expect(signals.getCapabilities?.aborted).toBe(false);
});

test('it starts again after a stop, and says when its port is taken', async () => {
  const { server } = await start();
  const { port } = server.status();
  // The port is held by the first server, so the second one's `listen` fails and `start` rejects.
  await expect(start({ port })).rejects.toThrow('EADDRINUSE');
  // Called without waiting in between: the server queues both, so the start opens a new listener
  // after the old one has closed.
  const [, again] = await Promise.all([server.stop(), server.start()]);
  expect(again.running).toBe(true);
  await server.stop();
  expect(server.status().running).toBe(false);
});
