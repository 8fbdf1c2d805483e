/*
 * Spawns the real bridge program from describeBridge and talks to it over its standard input and
 * output. One test puts the real endpoint and MCP client at its ends, and two use start, which
 * places the bridge before a bare HTTP server and collects each output line as parsed JSON. The
 * last one starts it with addresses that it has to refuse.
 */
import { spawn } from 'node:child_process';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createInterface } from 'node:readline';
import { Client } from '@modelcontextprotocol/client';
import { StdioClientTransport } from '@modelcontextprotocol/client/stdio';
import { expect, onTestFinished, test } from 'vitest';
import { createMorlavexMcpServer } from '../endpoint/http-endpoint.ts';
import { getMorlavexMcpTools } from '../endpoint/tool-catalogue.ts';
import { toResult } from '../endpoint/tool-result.ts';
import { describeBridge } from './stdio-bridge.ts';

const token = 'a'.repeat(64);

/** Starts the bridge in front of a stand-in server that gives the chosen answers. */
async function start(listener: RequestListener) {
  const server = createServer(listener).listen(0, '127.0.0.1');
  // Port 0 lets the system choose, so the port is known only once the server listens.
  await new Promise((done) => server.once('listening', done));
  const { port } = server.address() as AddressInfo;
  const { command, args, env } = describeBridge({ url: `http://127.0.0.1:${port}/mcp`, token });
  const bridge = spawn(command, args, { env: { ...process.env, ...env }, stdio: 'pipe' });
  const lines: unknown[] = [];
  // Whatever the bridge prints has to be one JSON value per line. Anything else makes JSON.parse
  // throw here.
  createInterface(bridge.stdout).on('line', (line) => lines.push(JSON.parse(line)));
  onTestFinished(() => {
    bridge.kill();
    // close() alone waits for open responses, and some listeners here never answer.
    server.closeAllConnections();
    server.close();
  });
  const say = (message: object | string) =>
    bridge.stdin.write(`${typeof message === 'string' ? message : JSON.stringify(message)}\n`);
  return { bridge, lines, say };
}

test.each([
  ['the newest clients', { mode: 'auto' }],
  ['clients of the generation before', undefined],
] as const)('%s reach the endpoint through the bridge', async (_, versionNegotiation) => {
  const server = createMorlavexMcpServer({
    token,
    port: 0,
    tools: getMorlavexMcpTools(),
    skillText: '',
    // U+2028 may stand unescaped in JSON, but some line readers take it for a line break. The text
    // has to come back whole, not cut into two lines.
    callTool: async (name) => toResult({ ok: true, name, line: 'one\u2028two' }),
  });
  const { url = '' } = await server.start();
  const client = new Client({ name: 'test', version: '1' }, { versionNegotiation });
  onTestFinished(async () => {
    await client.close();
    await server.stop();
  });
  const { env, ...program } = describeBridge({ url, token });
  await client.connect(new StdioClientTransport({ ...program, env }));
  const namesOf = (tools: readonly { name: string }[]) => tools.map(({ name }) => name);
  expect(namesOf((await client.listTools()).tools)).toEqual(namesOf(getMorlavexMcpTools()));
  expect(await client.callTool({ name: 'listProjects', arguments: {} })).toMatchObject({
    structuredContent: { ok: true, name: 'listProjects', line: 'one\u2028two' },
  });
});

test('events become lines, and nonsense becomes nothing', async () => {
  const { lines, say } = await start((_request, response) => {
    response.writeHead(200, { 'Content-Type': 'text/event-stream' });
    // The first event spreads its JSON over two data lines, which join to {"a":1}. The line that
    // starts with a colon is a comment and yields nothing. The last event counts although the
    // stream ends without the blank line that normally closes it.
    response.end('event: x\ndata: {"a":\ndata: 1}\n\n: keep\n\ndata: {"b":2}\n');
  });
  // This isn't JSON, so no line may come of it, and the bridge has to live on to handle the next
  // message.
  say('nonsense');
  say({ id: 1, method: 'x' });
  await expect.poll(() => lines).toEqual([{ a: 1 }, { b: 2 }]);
});

test('whoever asks always hears something, also when it is cancelled or too much', async () => {
  let open = 0;
  // The listener never responds, so requests stay open until the bridge drops them. The counter
  // goes up with a request and down when its connection closes.
  const { bridge, lines, say } = await start((request) => {
    open += 1;
    request.on('close', () => {});
    request.socket.on('close', () => {
      open -= 1;
    });
  });
  // Sixteen requests may be open at once. The seventeenth is refused immediately and never reaches
  // the server.
  for (let id = 1; id <= 17; id++) say({ id, method: 'x' });
  const refusal = (id: number) => ({ jsonrpc: '2.0', id, error: expect.any(Object) });
  await expect.poll(() => lines).toEqual([refusal(17)]);
  // Waiting for all sixteen makes sure that request 3 is under way when it is cancelled.
  await expect.poll(() => open).toBe(16);
  say({ method: 'notifications/cancelled', params: { requestId: 3 } });
  await expect.poll(() => lines).toEqual([refusal(17), refusal(3)]);
  bridge.stdin.end();
  // At the end of the input the remaining 15 requests are answered too: 17 lines with the refusals
  // of 17 and 3.
  await expect.poll(() => lines).toHaveLength(17);
  await expect.poll(() => open).toBe(0);
});

test('it never sends the token anywhere else', async () => {
  // Only the command and its arguments are used here. The address comes from the environment that
  // the loop builds.
  const { command, args } = describeBridge({ url: '', token });
  // Each address is wrong in one way: the protocol, the host, or a query after the path.
  for (const url of ['https://127.0.0.1/mcp', 'http://example.com/mcp', 'http://127.0.0.1/mcp?x']) {
    const env = { ...process.env, MORLAVEX_MCP_URL: url, MORLAVEX_MCP_TOKEN: token };
    const bridge = spawn(command, args, { env, stdio: 'pipe' });
    // Both are awaited together, so that neither the output nor the exit event is missed.
    const [errors, code] = await Promise.all([
      bridge.stderr.toArray().then((parts) => parts.join('')),
      new Promise((done) => bridge.once('exit', done)),
    ]);
    expect([code, errors]).toEqual([1, expect.stringContaining('Invalid Morlavex MCP connection')]);
  }
});
