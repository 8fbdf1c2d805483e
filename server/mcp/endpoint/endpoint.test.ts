/*
 * Drives the whole desktop MCP host over HTTP as an agent would, while the page, the backend and
 * the client manager are functions with chosen answers. open starts a host on a free port, marks
 * the page as ready and returns a call function together with the mocks. Tests change the mocks or
 * the signed-in account between or during calls, then check the outcome and the order in which
 * page and backend were asked. Hosts are collected in a shared list and stopped after each test.
 */
import { existsSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { fieldsOf } from '../../../shared/fields.ts';
import type {
  McpAgentStatus,
  McpBackendToolRequest,
  McpCanvasRequest,
  McpOutcome,
} from '../../../shared/mcp/types.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { openPicture } from '../../utils/pictures.ts';
import { createDesktopMcp, type DesktopMcpOptions } from './index.ts';
import { hashToken } from './mcp-settings.ts';

const running: { stop(): Promise<void> }[] = [];
beforeEach(() => {
  // Some tests provoke failures on purpose, and this keeps the console quiet about them.
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(async () => {
  // splice empties the list while it hands over the hosts, so none is stopped a second time after
  // the next test.
  await Promise.all(running.splice(0).map((host) => host.stop()));
});

/** A stand-in page and backend with chosen answers, and a client that knows the token. */
async function open(options: Partial<DesktopMcpOptions> = {}) {
  const configDir = temporaryFolder('mcp-endpoint');
  const skillPath = join(configDir, 'SKILL.md');
  writeFileSync(skillPath, '# Guide');
  // The account is read from this object at each request, so a test can sign in somebody else in
  // the middle of a call.
  const state = { accountId: 'ada' };
  // Page and backend write into the same list, which shows their order relative to each other.
  const asked: string[] = [];
  const page = vi.fn(async ({ toolName, workflowId }: McpCanvasRequest): Promise<McpOutcome> => {
    asked.push(toolName);
    // The page echoes the canvas that it was asked about, and names w as the open one if the
    // request has none.
    return { ok: true, workflowId: workflowId ?? 'w' };
  });
  const backend = vi.fn(async ({ toolName }: McpBackendToolRequest): Promise<McpOutcome> => {
    asked.push(toolName);
    return { ok: true };
  });
  const agents: McpAgentStatus[] = [];
  const reconciled: string[] = [];
  const host = createDesktopMcp({
    configDir,
    skillPath,
    libraryDir: configDir,
    port: 0,
    getAccountId: () => state.accountId,
    callBackend: (request) => backend(request),
    // Like the real page, this claims a request before running it. A request that was given up
    // meanwhile is therefore not carried out.
    async pushToPage(request) {
      const { ok } = await host.handlers['mcp-claim'](request as never);
      if (ok) {
        // The answer isn't awaited, so delivery is reported while the page still works. A page
        // that never answers then holds up the reply and not the push.
        page(request).then((result) => host.handlers['mcp-reply']({ id: request.id, result }));
      }
      return { isDelivered: true };
    },
    createClientManager: () => ({
      list: async () => agents,
      set: async (id, enabled) => ({ id, enabled }) as McpAgentStatus,
      async reconcile(ids, { token }) {
        // The ids and the token go into one text, which lets a test compare both at once.
        reconciled.push(`${ids} ${token}`);
      },
    }),
    installSkill: () => ({ path: '' }),
    ...options,
  });
  running.push(host);
  await host.start();
  // This state is taken before the page is ready, which the first test relies on to see connected
  // as false.
  const started = await host.handlers['mcp-state']();
  await host.handlers['mcp-ready']({ ready: true });

  async function call(name: string, args: object = {}, signal?: AbortSignal): Promise<McpOutcome> {
    // The address and token are read anew for each call, so this client still gets in after the
    // token was changed.
    const { url, token } = await host.handlers['mcp-state']();
    const response = await fetch(url, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${token}`,
        'Content-Type': 'application/json',
        Accept: 'application/json, text/event-stream',
      },
      body: JSON.stringify({
        jsonrpc: '2.0',
        id: 1,
        method: 'tools/call',
        params: { name, arguments: args },
      }),
      signal,
    });
    const { result, error } = fieldsOf(await response.json());
    const { structuredContent, content } = fieldsOf(result);
    // The fields of the tool's result move to the top, next to the content. An error of the
    // protocol itself, outside the result, also ends up under error.
    return { ...fieldsOf(structuredContent), ...(error ? { error: String(error) } : {}), content };
  }
  return { host, started, state, page, backend, asked, agents, reconciled, call, configDir };
}

test('the first start makes a token that only its owner can read, the next one keeps it', async () => {
  const { configDir, started, host } = await open();
  const path = join(configDir, 'mcp.json');
  const { token } = JSON.parse(readFileSync(path, 'utf8'));
  expect(token).toMatch(/^[0-9a-f]{64}$/);
  // Only the owner may read and write the file, since it holds the token in plain text.
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(started).toMatchObject({ token, running: true, connected: false, enabledAgents: [] });
  // Nobody has called a tool yet. It is the page's ready message that turned connected to true.
  expect(await host.handlers['mcp-state']()).toMatchObject({ connected: true });
  // The second host uses the same folder while the first still runs. Both have port 0, so they
  // don't compete for an address.
  const again = await open({ configDir, skillPath: join(configDir, 'SKILL.md') });
  expect(again.started.token).toBe(token);
});

test('settings that cannot be read are kept aside, and prove later what was ours', async () => {
  const configDir = temporaryFolder('mcp-endpoint');
  const lost = 'b'.repeat(64);
  const known: string[] = [];
  writeFileSync(join(configDir, 'SKILL.md'), '');
  // The JSON breaks off in the middle of a key, so it can't be parsed, but the token in it is
  // still legible.
  writeFileSync(join(configDir, 'mcp.json'), `{"token":"${lost}","enabledAg`);
  const { started } = await open({
    configDir,
    skillPath: join(configDir, 'SKILL.md'),
    createClientManager(former) {
      // The manager gets a function for the former tokens, and calling it here shows what is known
      // at that moment.
      known.push(...former());
      return { list: async () => [], set: vi.fn(), reconcile: vi.fn() };
    },
  });
  expect(started.token).not.toBe(lost);
  expect(known).toEqual([hashToken(lost)]);
  const { formerTokens } = JSON.parse(readFileSync(join(configDir, 'mcp.json'), 'utf8'));
  // What is stored is the hash of the lost token, not the token. That is enough to recognise an
  // old entry as ours.
  expect(formerTokens).toEqual([hashToken(lost)]);
});

test('settings that cannot be saved keep nobody out', async () => {
  const folder = temporaryFolder('mcp-endpoint');
  const skillPath = join(folder, 'SKILL.md');
  writeFileSync(skillPath, '');
  // The settings folder is really a file here, so no mcp.json can be created below it. The host
  // has to run with a token that lives only in memory.
  const { started, call } = await open({ configDir: skillPath, skillPath });
  expect(started.running).toBe(true);
  expect(await call('getCanvas')).toMatchObject({ ok: true });
});

test('canvas calls run one after the other, each on the canvas that is open', async () => {
  const { call, asked, page } = await open();
  let underWay = 0;
  const most = vi.fn();
  page.mockImplementation(async ({ toolName, workflowId }) => {
    underWay += 1;
    // Records how many page requests run at the same moment, counted as each one begins.
    most(underWay);
    asked.push(toolName);
    // The pause gives an overlapping request time to start. Without it, calls could pass one after
    // the other by mere luck.
    await new Promise((done) => setTimeout(done, 20));
    underWay -= 1;
    return { ok: true, workflowId: workflowId ?? 'w', done: toolName };
  });
  const nodes = [{ clientRef: 'a', type: 'Image', position: { x: 0, y: 0 } }];
  const [made, read] = await Promise.all([
    call('createNodes', { workflowId: 'w', nodes }),
    call('getCanvas'),
  ]);
  expect([made.done, read.done]).toEqual(['createNodes', 'getCanvas']);
  // Three requests reach the page: the identity check, createNodes and getCanvas. Each found
  // itself alone, as checkBusy goes to the backend and isn't counted.
  expect(most.mock.calls.flat()).toEqual([1, 1, 1]);
  // getCanvas was sent along with createNodes, yet it comes after all the steps of the first call.
  // It reads, so it needs no check for a working assistant.
  expect(asked).toEqual(['getCanvasIdentity', 'checkBusy', 'createNodes', 'getCanvas']);
});

test('a canvas on which the assistant works, or that it is about to get, is left alone', async () => {
  const { call, backend, asked } = await open();
  backend.mockImplementation(async ({ toolName, workflowId }) => {
    asked.push(`${toolName} ${workflowId}`);
    // Only the canvas that is to be opened is busy. The check of w passes, and the second one
    // stops the call.
    return workflowId === 'other' ? { ok: false, error: 'Morly is working' } : { ok: true };
  });
  expect(await call('openProject', { workflowId: 'w', projectId: 'other' })).toMatchObject({
    ok: false,
    error: 'Morly is working',
  });
  // openProject itself is absent from the list, so the page was never told to switch.
  expect(asked).toEqual(['getCanvasIdentity', 'checkBusy w', 'checkBusy other']);
});

test('whoever queues can follow it, and never hears that nothing was accepted', async () => {
  const { call, page, backend, state } = await open();
  const queued = { queueRunId: 'run', queuedNodeIds: ['a'] };
  // Every page request gets this answer, the identity check included, which only looks at its ok
  // and workflowId.
  page.mockImplementation(async () => ({ ok: true, workflowId: 'w', ...queued }));
  const input = { workflowId: 'w', nodeIds: ['a'], mode: 'targets_only', clientId: 'me' };
  expect(await call('queueNodes', input)).toMatchObject({
    ok: true,
    accepted: true,
    terminal: false,
    nextTool: 'waitForQueueRun',
    ...queued,
  });
  // Tracking gets the run, its nodes and the client who may ask about it. The comparison is exact,
  // so a further field in the request would fail here.
  expect(backend).toHaveBeenLastCalledWith({
    toolName: 'trackQueueRun',
    workflowId: 'w',
    accountId: 'ada',
    input: { ...queued, clientId: 'me' },
  });
  // Only the storing fails now. The call still succeeds, because the nodes are being generated and
  // an agent that heard of a failure might queue them again.
  backend.mockImplementation(async ({ toolName }) => ({ ok: toolName !== 'trackQueueRun' }));
  expect(await call('queueNodes', input)).toMatchObject({ ok: true, trackingAvailable: false });
  backend.mockImplementation(async ({ toolName }) => {
    // The account changes while the run is being stored, that is, after the page has accepted it.
    // The call then fails, but it has to name the run and say that it was applied.
    if (toolName === 'trackQueueRun') state.accountId = 'eve';
    return { ok: true };
  });
  expect(await call('queueNodes', input)).toMatchObject({
    ok: false,
    applied: true,
    queueRunId: 'run',
    error: expect.stringContaining('account changed'),
  });
});

test('what was done before the person left is told as done', async () => {
  const { call, page, backend, state } = await open();
  page.mockImplementation(async ({ toolName }) => {
    // The account changes while the page creates the project, so the change is already made when
    // the host notices.
    if (toolName === 'createProject') state.accountId = 'eve';
    return { ok: true, workflowId: 'w', projectId: 'made', created: true };
  });
  expect(await call('createProject', { workflowId: 'w', title: 'Boat' })).toMatchObject({
    ok: false,
    applied: true,
    created: true,
    projectId: 'made',
    error: expect.stringContaining('account changed'),
  });
  backend.mockImplementation(async ({ toolName }) => {
    if (toolName === 'updateVideoProjectState') {
      // The canvas changes only after the backend has done its work. The identity check before the
      // call passes, and the one that follows it fails.
      page.mockImplementation(async () => ({ ok: false, error: 'The active canvas changed.' }));
    }
    return { ok: true };
  });
  const input = { workflowId: 'w', projectId: 'film', capsule: {}, reason: 'A new scene' };
  expect(await call('updateVideoProjectState', input)).toMatchObject({
    ok: false,
    applied: true,
    error: 'The active canvas changed.',
  });
});

test('without a canvas only what needs one is refused', async () => {
  // Each call notes the account as soon as it arrives.
  const getAccountId = vi.fn(() => 'ada');
  const { host, call, page } = await open({ getAccountId });
  // The page never answers, so the first call keeps its place in the line until the canvas closes.
  page.mockImplementation(() => new Promise(() => {}));
  const waiting = call('getCanvas');
  await expect.poll(() => page.mock.calls.length).toBe(1);
  // The first call has already asked for the account. After clearing, a new request for it can
  // only come from the second call.
  getAccountId.mockClear();
  const behind = call('getCanvas');
  // The second call has arrived but can't start, as the first is still with the page. Closing the
  // canvas now meets one call under way and one in the line.
  await expect.poll(() => getAccountId.mock.calls.length).toBe(1);
  host.canvasClosed();
  expect(await waiting).toMatchObject({ ok: false, error: 'The Morlavex canvas closed.' });
  // This call never reached the page, so its message differs from that of the first one.
  expect(await behind).toMatchObject({ error: expect.stringContaining('while waiting') });
  expect(await call('getCanvas')).toMatchObject({
    error: 'Open the Morlavex canvas before using MCP.',
  });
  // This tool goes to the backend without a canvas, so it still works after the page is gone.
  expect(await call('listGenerationModels')).toMatchObject({ ok: true });
});

test('an agent that has hung up leaves the line, and what it asked for is not claimed later', async () => {
  const { call, page, host } = await open();
  // Only the first request hangs. Later ones get the usual answer, so the next call succeeds if
  // the line moves on.
  page.mockImplementationOnce(() => new Promise(() => {}));
  const agent = new AbortController();
  const gone = call('getCanvas', {}, agent.signal);
  // The agent hangs up only after the page has the request. Otherwise there would be no id to
  // claim below.
  await expect.poll(() => page.mock.calls.length).toBe(1);
  agent.abort();
  await expect(gone).rejects.toThrow();
  expect(await call('getCanvas')).toMatchObject({ ok: true });
  const { id } = page.mock.calls[0]![0];
  // The id is no longer pending, so a page that asks late is told not to run the request.
  expect(await host.handlers['mcp-claim']({ id })).toEqual({ ok: false });
});

test('a model looks at what the node shows', async () => {
  const { call, page, backend } = await open();
  // The index counts from 0, so 1 shows the second picture, and /library/2 is the address that the
  // model has to get.
  const outputs = [{ nodeId: 'a', resultUrls: ['/library/1', '/library/2'], carouselIndex: 1 }];
  page.mockImplementation(async () => ({ ok: true, workflowId: 'w', outputs }));
  await call('read_image', { workflowId: 'w', nodeId: 'a', prompt: 'Boat?' });
  expect(backend).toHaveBeenLastCalledWith(
    expect.objectContaining({
      toolName: 'read_image',
      workflowId: 'w',
      toolCallId: expect.any(String),
      input: { nodeId: 'a', prompt: 'Boat?', imageUrl: '/library/2' },
    }),
  );
  // For a video only resultUrl counts. This node has just a list of pictures, so there is nothing
  // to analyse.
  expect(await call('analyze_video', { workflowId: 'w', nodeId: 'a' })).toMatchObject({
    error: 'This node has no media output.',
  });
  // A chosen frame is taken directly. In the second case the result is a clip, recognised by
  // /videos/ in its address, so its last frame is used instead.
  for (const output of [
    { selectedVideoFrameUrl: '/library/images/frame' },
    { resultUrl: '/library/videos/a.mp4', lastFrame: '/library/images/frame' },
  ]) {
    // The page mock returns this same array, so replacing its element changes the next answer.
    outputs.splice(0, 1, { nodeId: 'a', ...output } as never);
    await call('read_image', { workflowId: 'w', nodeId: 'a' });
    const input = expect.objectContaining({ imageUrl: '/library/images/frame' });
    expect(backend).toHaveBeenLastCalledWith(expect.objectContaining({ input }));
  }
});

test('agents see small copies of pictures, and no other files', async () => {
  const { call, page, configDir } = await open();
  // The last digit of the colour is the opacity, so this is a fully transparent red. Its wide
  // shape shows whether the proportions are kept.
  const picture = { width: 3000, height: 1000, channels: 4, background: '#f000' } as const;
  const { default: sharp } = await import('sharp');
  await import('node:fs/promises').then(({ mkdir }) => mkdir(join(configDir, 'images')));
  await sharp({ create: picture }).png().toFile(join(configDir, 'images/a.png'));
  const show = (imageUrl: string) =>
    page.mockImplementation(async () => ({ ok: true, workflowId: 'w', images: [{ imageUrl }] }));
  // The query after the name mustn't keep the file from being found.
  show('/library/images/a.png?x');
  const { content } = await call('readImageNodes', { workflowId: 'w', nodeIds: ['a'] });
  const [, { data, mimeType }] = content as [unknown, { data: string; mimeType: string }];
  const preview = await openPicture(Buffer.from(data, 'base64'));
  // The longer side shrinks from 3000 to 1536, and the height by the same factor: 1000 × 0.512 =
  // 512.
  expect(await preview.metadata()).toMatchObject({ width: 1536, height: 512, format: 'jpeg' });
  expect(mimeType).toBe('image/jpeg');
  const { channels } = await preview.stats();
  // JPEG has no transparency. A lowest value of 255 in all three channels means that the
  // transparent area became white and not red or black.
  expect(channels.map(({ min }) => min)).toEqual([255, 255, 255]);
  // This file exists, because the library folder of these tests is also the settings folder. It
  // holds the token, so it must not be handed out as a picture.
  show('/library/mcp.json');
  expect(await call('readImageNodes', { workflowId: 'w', nodeIds: ['a'] })).toMatchObject({
    error: expect.stringContaining('unavailable in the local library'),
  });
});

test('another token shuts the old one out, and reaches the agents that were set up', async () => {
  const { host, agents, reconciled, call } = await open();
  await host.handlers['mcp-set-agent']({ id: 'amp', enabled: true });
  // Pi was never switched on through the host. The manager merely reports it as installed, and it
  // still has to receive the new token.
  agents.push({ id: 'pi', installed: true } as McpAgentStatus);
  const before = await host.handlers['mcp-state']();
  const after = await host.handlers['mcp-rotate-token']();
  expect(after).toMatchObject({ running: true, enabledAgents: ['amp', 'pi'] });
  // Both agents were reached with the new token, so their entries don't keep one that is refused.
  expect(reconciled.at(-1)).toBe(`amp,pi ${after.token}`);
  // The request is otherwise bare, since the token alone decides about the 401.
  const old = await fetch(after.url, { headers: { Authorization: `Bearer ${before.token}` } });
  expect(old.status).toBe(401);
  expect(await call('getCanvas')).toMatchObject({ ok: true });
});

test('a taken port is told, and nothing is set up that would lead nowhere', async () => {
  const first = await open();
  // The first host still holds this port, so the second can't listen on it.
  const second = await open({ port: first.started.port });
  expect(second.started).toMatchObject({
    running: false,
    error: expect.stringContaining('is already in use'),
  });
  const setAgent = second.host.handlers['mcp-set-agent'];
  await expect(setAgent({ id: 'amp', enabled: true })).rejects.toThrow('not running');
  // An unknown agent gets its own message although the host isn't running, so the id is checked
  // first.
  await expect(setAgent({ id: 'nobody', enabled: true })).rejects.toThrow('Choose a valid agent');
  // The settings are saved even though the server couldn't start, so the token is there for the
  // next attempt.
  expect(existsSync(join(second.configDir, 'mcp.json'))).toBe(true);
  // A port that isn't a number is reported in the state as well, and start doesn't throw.
  expect((await open({ port: 'x' })).started.error).toContain('could not start');
});
