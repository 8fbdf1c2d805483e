/*
 * Runs the installed Pi extension against a real MCP server on a free local port, with a small
 * imitation of Pi around it. startPi starts the server, lets the client manager write the
 * extension into a temporary home, imports it from there and hands it the callbacks that it
 * registers with. The tests then fire events and commands through tell, run tools through call,
 * and compare what the server received with what Pi would see. The server has to run before the
 * extension is written, because its address goes into the connection.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createMorlavexMcpServer, type McpServerOptions } from '../endpoint/http-endpoint.ts';
import { getMorlavexMcpTools } from '../endpoint/tool-catalogue.ts';
import { toResult } from '../endpoint/tool-result.ts';
import { createMcpClientManager } from './index.ts';

interface Tool {
  parameters: { properties: object; required?: string[] };
  execute(id: string, input: object, signal?: AbortSignal): Promise<{ content: object[] }>;
  renderResult(result: object, options: { expanded: boolean }): { text: string };
}

/** A stand-in for Pi that loads our extension, with the parts of Pi that extensions use. */
async function startPi(callTool: McpServerOptions['callTool']) {
  // The token has 64 characters, the same length as the ones that the endpoint makes itself.
  const token = 'a'.repeat(64);
  const server = createMorlavexMcpServer({
    token,
    port: 0,
    tools: getMorlavexMcpTools(),
    skillText: '',
    callTool,
  });
  onTestFinished(() => server.stop());
  const { url = '' } = await server.start();
  const homeDir = temporaryFolder('mcp-pi');
  const manager = createMcpClientManager({ homeDir, env: {} });
  // This writes the extension and its connection to disk, so it has to come before the import
  // below. configPath is the folder of the extension.
  const { configPath = '' } = manager.set('pi', true, { token, url });
  const text = join(configPath, 'node_modules/@earendil-works/pi-tui/index.js');
  mkdirSync(dirname(text), { recursive: true });
  // Node looks in the node_modules beside the importing file first, so this class is found there.
  // It keeps its text in a field, which lets a test read what renderResult shows.
  writeFileSync(text, 'exports.Text = class { constructor(text) { this.text = text; } };');

  const handlers = new Map<string, (event: unknown, context: object) => Promise<void>>();
  const tools = new Map<string, Tool>();
  // One tool of Pi's own is active from the start, so that a test can see whether the extension
  // leaves it in the list.
  let active = ['bash'];
  const notify = vi.fn();
  const contextOf = (id: string) => ({
    ui: { notify },
    sessionManager: { getSessionId: () => id },
  });
  const { default: morlavexMcp } = await import(pathToFileURL(join(configPath, 'index.ts')).href);
  morlavexMcp({
    on: (event: string, handler: never) => handlers.set(event, handler),
    // Commands share the map with events, which is why tell('morlavex-reconnect') runs a command.
    registerCommand: (name: string, command: { handler: never }) =>
      handlers.set(name, command.handler),
    registerTool: (tool: Tool & { name: string }) => tools.set(tool.name, tool),
    getActiveTools: () => active,
    setActiveTools(names: string[]) {
      active = names;
    },
  });
  return {
    server,
    tools,
    notify,
    active: () => active,
    // The handlers take the conversation from the context and get no event data. Another session
    // name therefore plays another conversation.
    tell: (event: string, session = 'one') => handlers.get(event)!(undefined, contextOf(session)),
    call: (name: string, input: object, signal?: AbortSignal) =>
      tools.get(`mcp__Morlavex__${name}`)!.execute('call', input, signal),
  };
}

test('Pi gets all tools, and speaks for one conversation at a time', async () => {
  const callTool = vi.fn<McpServerOptions['callTool']>(async () =>
    toResult({ ok: true, status: 'running', counts: { done: 1, queued: 2 } }),
  );
  const { tell, call, tools, active } = await startPi(callTool);
  await tell('session_start');
  const offered = getMorlavexMcpTools().map(({ name }) => `mcp__Morlavex__${name}`);
  expect(active().toSorted()).toEqual(['bash', ...offered].toSorted());
  const { parameters, renderResult } = tools.get('mcp__Morlavex__getCanvas')!;
  // The model isn't offered a clientId. The call below passes one all the same, and the pattern
  // further down proves that it didn't reach the server.
  expect(parameters.properties).not.toHaveProperty('clientId');
  const result = await call('getCanvas', { clientId: 'somebody else' });
  expect(result.content).toHaveLength(1);
  expect(renderResult(result, { expanded: false }).text).toBe('running · 1 done, 2 queued');
  await tell('morlavex-reconnect');
  await call('getCanvas', {});
  await tell('session_start', 'two');
  await call('getCanvas', {});
  // The three calls come from session one, from session one after a reconnect, and from session
  // two. The id has to survive the reconnect and change with the conversation.
  const [first, again, second] = callTool.mock.calls.map(([, { clientId }]) => clientId);
  expect(first).toMatch(/^pi-[0-9a-f]{48}$/);
  expect([again === first, second === first]).toEqual([true, false]);
});

test('a call that Pi gives up ends here too, and errors are told as such', async () => {
  const signals: AbortSignal[] = [];
  const { tell, call } = await startPi((name, _input, { signal }) => {
    signals.push(signal);
    if (name === 'listProjects')
      return Promise.resolve(toResult({ ok: false, error: 'No canvas' }));
    // Calls other than listProjects never get an answer, so only the cancellation can end them.
    return new Promise(() => {});
  });
  await tell('session_start');
  await expect(call('listProjects', {})).rejects.toThrow('No canvas');
  const cancelled = new AbortController();
  const calling = call('getCanvas', {}, cancelled.signal);
  // The first signal belongs to listProjects, so a second one means that getCanvas has arrived.
  // Aborting earlier could end the call before the server knows of it, and the last check would
  // prove nothing.
  await expect.poll(() => signals.length).toBe(2);
  cancelled.abort();
  await expect(calling).rejects.toThrow();
  // The promise in Pi is rejected at once, but the server hears of it over the network, hence the
  // polling.
  await expect.poll(() => signals.at(-1)?.aborted).toBe(true);
  await tell('session_shutdown');
  await expect(call('getCanvas', {})).rejects.toThrow('Morlavex is disconnected.');
});

test('without Morlavex Pi says what to do, and keeps its own tools', async () => {
  const { tell, active, notify, server } = await startPi(vi.fn());
  await tell('session_start');
  await server.stop();
  // The tools were activated while the server still ran. This event makes the extension notice the
  // loss, warn, and take its tools out of the active list again.
  await tell('session_tree');
  expect(notify).toHaveBeenCalledWith(expect.stringContaining('/morlavex-reconnect'), 'warning');
  expect(active()).toEqual(['bash']);
});
