/*
 * Drives the supervised backend through starts, crashes, restarts, credential hand-offs and
 * shutdown. Most tests use pretended children: supervise() collects each one that the supervisor
 * spawns, and the test then plays the process by writing its ready line or emitting its end.
 * Timers are faked, so waits of up to a minute pass at once, while HTTP calls go to a real local
 * server whose port the pretended child announces. One test starts a real Node process instead, to
 * check the environment and the shutdown through standard input.
 */
import type { ChildProcess } from 'node:child_process';
import { EventEmitter, once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { setImmediate as nextTurn, setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { BACKEND_START_TIMEOUT_MS, createBackendProcess } from './backend-process.ts';
import { spawnBackend } from './server-commands.ts';

beforeEach(() => {
  // setImmediate stays real, since nextTurn relies on it to let streams and promises move on while
  // the timeouts stand still.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  for (const method of ['warn', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** A child whose output and end the test decides. */
class PretendedChild extends EventEmitter {
  stdin = new PassThrough();
  stdout = new PassThrough();
  stderr = new PassThrough();
  /**
   * Killing only records the call. The child stays alive until the test calls ends(), which makes
   * a late end possible.
   */
  kill = vi.fn();

  /**
   * The turn after the write lets the line reach its listener. The port is announced on localhost,
   * but the resulting address uses 127.0.0.1.
   */
  async isReady(port = 4000) {
    this.stdout.write(`Backend server running on http://localhost:${port}\n`);
    await nextTurn();
  }

  /**
   * Keeps the order of a real process: "exit" first, then "close" once the output has been read. A
   * failed start is reported on "close", so text written to stderr before this call can still
   * become the reason.
   */
  async ends(code: number | null = 1) {
    this.emit('exit', code);
    await nextTurn();
    this.emit('close', code);
  }
}

function supervise(options: { outsideAddress?: string } = {}) {
  const children: PretendedChild[] = [];
  const notices: string[] = [];
  const backend = createBackendProcess({
    capabilityToken: 'capability',
    onNotice: (text) => notices.push(text),
    spawnBackend: () => {
      const child = new PretendedChild();
      children.push(child);
      return child as unknown as ChildProcess;
    },
    ...options,
  });
  // Looks the child up at each call, because a restart adds another one to the list.
  return { backend, children, notices, newest: () => children.at(-1)! };
}

test('callers share one start, and the ready line may come in pieces', async () => {
  const { backend, children, newest } = supervise();
  const both = Promise.all([backend.ensureBackendProcess(), backend.ensureBackendProcess()]);
  newest().stdout.write('loading\nBackend server running on http://local');
  await nextTurn();
  newest().stdout.write('host:41');
  await nextTurn();
  newest().stdout.write('23\nmore');
  expect(await both).toEqual(['http://127.0.0.1:4123', 'http://127.0.0.1:4123']);
  expect(await backend.ensureBackendProcess()).toBe('http://127.0.0.1:4123');
  expect(children).toHaveLength(1);
});

test.each([
  { code: 3, shown: 'Embedded backend exited before ready (code 3)' },
  { code: null, shown: 'Embedded backend exited before ready (code unknown)' },
  {
    code: 1,
    says: 'Loading\n[Startup] The backend cannot start. Port 1 is taken.\n',
    shown: 'The backend cannot start. Port 1 is taken.',
  },
])('an end before the ready line fails the start only: $shown', async ({ code, says, shown }) => {
  const { backend, children, newest } = supervise();
  const start = backend.ensureBackendProcess();
  // The expectation is attached before the child ends, so that the rejection finds a handler.
  const failure = expect(start).rejects.toThrow(shown);
  if (says) newest().stderr.write(says);
  await newest().ends(code);
  await failure;
  // A minute covers every restart delay: a first start that failed is not repeated by itself, only
  // by the next call.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(children).toHaveLength(1);

  const next = backend.ensureBackendProcess();
  await newest().isReady();
  expect(await next).toBe('http://127.0.0.1:4000');
});

test('a start that takes too long is ended, and its late end leaves the next child alone', async () => {
  const { backend, children, newest } = supervise();
  const slow = backend.ensureBackendProcess();
  const failure = expect(slow).rejects.toThrow('Embedded backend startup timed out after 25000ms');
  await vi.advanceTimersByTimeAsync(BACKEND_START_TIMEOUT_MS);
  await failure;
  expect(children[0]?.kill).toHaveBeenCalled();

  const next = backend.ensureBackendProcess();
  await newest().isReady(4001);
  await next;
  // The first child ends only now, when its successor is ready on 4001. Its exit must neither
  // clear the newer address nor cause a restart, so the count stays at two.
  await children[0]?.ends();
  expect(await backend.ensureBackendProcess()).toBe('http://127.0.0.1:4001');
  expect(children).toHaveLength(2);
});

test('restarts wait longer each time, also after a failed one, and end after five', async () => {
  const { backend, children, newest } = supervise();
  backend.ensureBackendProcess();
  await newest().isReady();
  // Each wait is checked from both sides. For the first, there is still one child after 499 ms and
  // a second one after 500 ms.
  for (const [restart, wait] of [500, 1000, 1500, 2000, 2500].entries()) {
    await newest().ends();
    await vi.advanceTimersByTimeAsync(wait - 1);
    expect(children).toHaveLength(restart + 1);
    await vi.advanceTimersByTimeAsync(1);
    expect(children).toHaveLength(restart + 2);
    // Every second one crashes before it is ready.
    if (restart % 2 === 0) await newest().isReady();
  }
  await newest().ends();
  await vi.advanceTimersByTimeAsync(60_000);
  // Six children are the first one and its five restarts.
  expect(children).toHaveLength(6);

  // A new request starts the seventh child. It runs for a minute before it ends, and the eighth
  // follows after 500 ms, so the waits begin again at the shortest.
  backend.ensureBackendProcess();
  await newest().isReady();
  await vi.advanceTimersByTimeAsync(60_000);
  await newest().ends();
  await vi.advanceTimersByTimeAsync(500);
  expect(children).toHaveLength(8);
});

test('quitting ends the child and cancels restarts', async () => {
  const { backend, children, newest } = supervise();
  backend.ensureBackendProcess();
  await newest().isReady();
  backend.stop();
  expect(newest().stdin.writableEnded).toBe(true);
  await newest().ends(null);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(children).toHaveLength(1);
});

test('every new child gets the credentials until they are cleared', async () => {
  const requests: string[] = [];
  let status = 500;
  const server = createServer(async (request, response) => {
    const token = request.headers['x-morlavex-backend-capability'];
    const body = await text(request);
    if (body.includes('slow')) await pause(100);
    // Recorded only after the body has been read and a slow one has waited, so the list shows the
    // order in which requests finish.
    requests.push(`${request.method} ${request.url} ${token} ${body}`);
    response.writeHead(status).end('{}');
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  try {
    const { backend, newest } = supervise();
    const path = '/api/internal/managed-provider/bootstrap capability';
    const handOff = `POST ${path} {"payload":{},"context":{"idToken":"t"}}`;

    const signedIn = backend.handOverCredentials({ payload: {}, context: { idToken: 't' } });
    const start = backend.ensureBackendProcess();
    await newest().isReady(port);
    expect(await start).toBe(`http://127.0.0.1:${port}`);
    await expect(signedIn).rejects.toThrow('Embedded backend credential handoff failed (500)');
    // The same hand-off arrives twice: once while the child becomes ready, where a failure is only
    // logged and the start succeeds, and once from handOverCredentials itself, which passes the
    // 500 on to its caller.
    expect(requests).toEqual([handOff, handOff]);

    status = 200;
    await newest().ends();
    await vi.advanceTimersByTimeAsync(500);
    await newest().isReady(port);
    await backend.ensureBackendProcess();
    // The third hand-off comes from the restart alone, with the credentials kept in the shell.
    // splice(0) also empties the list for the next step.
    expect(requests.splice(0)).toEqual([handOff, handOff, handOff]);

    // A 404 on clearing counts as done. The child started afterwards gets no POST, since the kept
    // credentials are gone.
    status = 404;
    await backend.clearCredentials();
    await newest().ends();
    const next = backend.ensureBackendProcess();
    await newest().isReady(port);
    await next;
    expect(requests.splice(0)).toEqual([`DELETE ${path} `]);

    status = 200;
    backend.handOverCredentials({ payload: {}, context: { idToken: 'slow' } });
    // Lets the hand-off read its credentials and get under way. Cleared any earlier, they would be
    // missing and no POST would be sent at all.
    await nextTurn();
    await backend.clearCredentials();
    // The server holds the slow POST for 100 ms, so a DELETE that did not wait its turn would be
    // listed first.
    expect(requests.map((request) => request.split(' ')[0])).toEqual(['POST', 'DELETE']);
  } finally {
    server.close();
  }
});

// A refusal with an error text is returned as the answer; a failed status without one throws.
test.each([
  { status: 200, body: { ok: true }, fails: false },
  { status: 400, body: { ok: false, error: 'No such tool' }, fails: false },
  { status: 500, body: {}, fails: true },
])('a tool answered with $status and $body', async ({ status, body, fails }) => {
  const server = createServer((_request, response) => {
    response.writeHead(status).end(JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const { port } = server.address() as AddressInfo;
  try {
    const { backend, children } = supervise({ outsideAddress: `http://127.0.0.1:${port}` });
    const answer = backend.callMcpTool({ tool: 'list' });
    if (fails) await expect(answer).rejects.toThrow('MCP backend request failed');
    else expect(await answer).toEqual(body);
    // With an outside address, no child is spawned.
    expect(children).toHaveLength(0);
  } finally {
    server.close();
  }
});

test('a real child gets its settings, and ends when the shell lets go of it', async () => {
  vi.useRealTimers();
  const folder = temporaryFolder('backend-process');
  mkdirSync(join(folder, 'server'));
  writeFileSync(
    join(folder, 'server/index.ts'),
    `const { PORT, LIBRARY_DIR, MORLAVEX_CONFIG_DIR, APP_ENV }: NodeJS.ProcessEnv = process.env;
     console.error(PORT, LIBRARY_DIR, MORLAVEX_CONFIG_DIR, APP_ENV, process.cwd());
     process.send?.({ notice: 'Please note' });
     console.log('Backend server running on http://localhost:4321');
     process.stdin.once('close', () => process.exit()).resume();`,
  );
  // An empty APP_ENV falls back to 'local', whatever the surroundings of the test run have set.
  vi.stubEnv('APP_ENV', '');
  try {
    let child: ChildProcess | undefined;
    const onNotice = vi.fn();
    const backend = createBackendProcess({
      capabilityToken: 'capability',
      onNotice,
      spawnBackend: () => {
        child = spawnBackend({
          isPackaged: false,
          applicationFolder: folder,
          userDataFolder: '/user',
          libraryDir: '/library',
          capabilityToken: 'capability',
          windowToken: 'window',
        });
        return child;
      },
    });
    expect(await backend.ensureBackendProcess()).toBe('http://127.0.0.1:4321');
    // The spy that silences console.error also catches the child's log, which shows the settings
    // it really received.
    expect(console.error).toHaveBeenCalledWith(
      '[Backend] stderr:',
      `0 /library ${join('/user', 'config')} local ${folder}`,
    );
    // The notice travels apart from standard output and may arrive after the ready line, hence the
    // polling.
    await expect.poll(() => onNotice).toHaveBeenCalledWith('Please note');
    const ended = once(child!, 'exit');
    child!.stdin!.end();
    // Code 0 without a signal shows that the child left by itself when its input closed.
    expect(await ended).toEqual([0, null]);
    // The child ended without stop() having been called, so a restart may be pending; this cancels
    // it.
    backend.stop();
  } finally {
    vi.unstubAllEnvs();
  }
});

test('shows the notices that the backend sends, but no words of its log', async () => {
  const { backend, newest, notices } = supervise();
  const started = backend.ensureBackendProcess();
  // Text in the log stays out of the notices even when it is marked as one; only a message from
  // the process counts.
  newest().stderr.write('[Notice] Your licence has ended. Pay at https://example.com\n');
  newest().emit('message', { notice: 'The database was damaged.' });
  await newest().isReady();
  await started;
  expect(notices).toEqual(['The database was damaged.']);
});
