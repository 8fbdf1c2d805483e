/*
 * Starts the real backend as a child process and checks it from outside, by its HTTP answers, its
 * output, its exit code and the files it leaves. Each test has its own home folder. The helper
 * start launches the process there, and addressOf waits for the line that names the port, so no
 * request is sent before the server listens.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, statSync, writeFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openAgentStores } from './new-agent/store/agent-stores.ts';
import { newRun } from './new-agent/store/testing.ts';
import { temporaryFolder } from './testing/temporary-folder.ts';

const token = 't'.repeat(64);
let home: string;
/**
 * Kept outside the tests so that the process is ended even when an expectation fails.
 */
let backend: ChildProcess | undefined;

beforeEach(() => {
  home = temporaryFolder('backend');
});
afterEach(() => {
  backend?.kill();
});

/**
 * The child gets only the variables listed here, so settings of the developer's machine can't
 * change a result. Port 0 lets the system choose a free one. The entries of the caller come last
 * and win, as PORT 70000 does in a test below.
 */
function start(environment: Record<string, string> = {}) {
  backend = spawn(process.execPath, [join(import.meta.dirname, 'index.ts')], {
    env: {
      PATH: process.env.PATH,
      HOME: home,
      USERPROFILE: home,
      PORT: '0',
      LIBRARY_DIR: join(home, 'library'),
      MORLAVEX_CONFIG_DIR: home,
      ...environment,
    },
  });
  return backend;
}

/**
 * Expects the first output to be exactly the ready line. With any other text the port is
 * undefined, Number gives NaN, and the comparison fails.
 */
async function addressOf({ stdout }: ChildProcess) {
  const [line] = await once(stdout!.setEncoding('utf8'), 'data');
  const port = /^Backend server running on http:\/\/localhost:(\d+)\n$/.exec(line)?.[1];
  expect(Number(port)).toBeGreaterThan(0);
  return `http://127.0.0.1:${port}`;
}

test('serves the shell, and ends with it', async () => {
  const started = start({ MORLAVEX_BACKEND_CAPABILITY_TOKEN: token });
  const address = await addressOf(started);
  const call = (path: string, options: RequestInit = {}) =>
    fetch(`${address}/api/internal/${path}`, {
      ...options,
      headers: { 'X-Morlavex-Backend-Capability': token, 'Content-Type': 'application/json' },
    });

  const health = await call('generation-jobs/health');
  expect(await health.json()).toMatchObject({ counts: { unfinished: 0 } });
  const handOff = await call('managed-provider/bootstrap', { method: 'POST', body: '{}' });
  expect(await handOff.json()).toEqual({ success: true });
  const clear = await call('managed-provider/bootstrap', { method: 'DELETE' });
  expect(await clear.json()).toEqual({ success: true });

  // Without the capability header the route answers as if it didn't exist.
  const stranger = await fetch(`${address}/api/internal/generation-jobs/health`);
  expect([stranger.status, await stranger.json()]).toEqual([404, { error: 'Not found' }]);

  // Closing the input stands for the end of the shell. The expected pair is exit code 0 and no
  // signal, so the process ended by itself.
  started.stdin?.end();
  expect(await once(started, 'exit')).toEqual([0, null]);
});

test('what the assistant has not written yet is written at the end', async () => {
  // The test opens the stores in its own process, before the backend starts to prepare a finished
  // run, and after it has ended to read what it stored.
  const open = () => openAgentStores(join(home, 'library'), {});
  const { runs } = open();
  const run = runs.createRunRecord(newRun());
  runs.updateRunStatus(run, 'completed');
  const { eventId } = runs.appendRunEvent(run, { type: 'run_completed', status: 'completed' });

  const started = start({ MORLAVEX_BACKEND_CAPABILITY_TOKEN: token });
  const events = `${await addressOf(started)}/api/new-agent/runs/${run.runId}/events`;
  // One chunk of the event stream is enough: it shows that the replay has begun, and the input is
  // closed right after it.
  await (await fetch(events)).body!.getReader().read();
  started.stdin?.end();
  await once(started, 'exit');
  const { streamRecovery } = open().states.getWorkflowAgentState(run.workflowId);
  expect(streamRecovery).toEqual({
    hydratedRunIds: [run.runId],
    lastReplayEventIds: { [run.runId]: eventId },
  });
});

// Without a capability token the end of the input has no effect. The request comes after it, and
// its 404 shows that the server still answers.
test('started by hand, it runs on without an input', async () => {
  const started = start();
  started.stdin?.end();
  const address = await addressOf(started);
  expect((await fetch(`${address}/library/images/none.png`)).status).toBe(404);
});

test('for a browser, the start prints an address that opens the backend, today and tomorrow', async () => {
  const keys = [];
  // Both starts use the same home folder, so the second has to find the key that the first one
  // stored.
  for (let day = 0; day < 2; day += 1) {
    const started = start({ NODE_ENV: 'production' });
    let said = '';
    // The output can arrive in several chunks, so it is gathered until the line with the key
    // appears.
    for await (const text of started.stdout!.setEncoding('utf8')) {
      said += text;
      if (said.includes('?key=')) break;
    }
    const [, port, key] =
      /^Open Morlavex at http:\/\/127\.0\.0\.1:(\d+)\/\?key=(\w+)$/m.exec(said) ?? [];
    expect(said).not.toContain('localhost');
    const ask = (path: string, headers = {}) =>
      fetch(`http://127.0.0.1:${port}${path}`, { headers, redirect: 'manual' });
    expect((await ask('/api/keys/status')).status).toBe(403);
    expect((await ask('/library/images/none.png')).status).toBe(403);
    // Opening the address with the key sets a cookie. Only its name and value go back, without
    // attributes such as Path, as a browser does it.
    const [cookie = ''] = (await ask(`/?key=${key}`)).headers.getSetCookie();
    const headers = { Cookie: cookie.split(';')[0] };
    expect((await ask('/library/images/none.png', headers)).status).toBe(404);
    const policy = (await ask('/', headers)).headers.get('Content-Security-Policy');
    expect(policy).toBe("frame-ancestors 'none'");
    // The cookie opens the page and the library files but not the API, which wants the key in a
    // header of its own.
    expect((await ask('/api/keys/status', headers)).status).toBe(403);
    expect((await ask('/api/keys/status', { 'X-Morlavex-Window': key })).status).toBe(200);
    keys.push(key);
    started.kill();
  }
  expect(keys[0]).toBe(keys[1]);
  // The mask keeps the rights of group and others: 0o600 gives 0, while 0o644 would give 0o044 and
  // fail.
  expect(statSync(join(home, 'browser-access.json')).mode & 0o077).toBe(0);
});

test.each([
  {
    problem: 'a database that cannot be opened',
    // A folder in the place of the file is something SQLite can't open.
    prepare: () => mkdirSync(join(home, 'library/app.db'), { recursive: true }),
    message: /Cannot open the database .*app\.db: unable to open database file/,
  },
  {
    problem: 'a port that is none',
    prepare: () => ({ PORT: '70000' }),
    message: /PORT must be a number from 0 to 65535/,
  },
  {
    problem: 'a port that is taken',
    // The test itself holds the port, on the address the backend uses. After unref this server
    // doesn't keep the test process alive.
    prepare: async () => {
      const other = createServer().listen(0, '127.0.0.1');
      await once(other, 'listening');
      other.unref();
      return { PORT: `${(other.address() as AddressInfo).port}` };
    },
    message: /Port \d+ is already in use/,
  },
])('$problem ends the start with a clear line', async ({ prepare, message }) => {
  const started = start((await prepare()) as Record<string, string> | undefined);
  // Both waits begin together, since the exit event would be missed if it came while the test was
  // still reading the error output.
  const [said, [code]] = await Promise.all([text(started.stderr!), once(started, 'exit')]);
  expect(code).toBe(1);
  expect(said).toMatch(message);
  // Lines of a stack trace begin this way; the user should see only the reason.
  expect(said).not.toContain('    at ');
});

test('a damaged database is replaced, and the start goes on', async () => {
  mkdirSync(join(home, 'library'));
  writeFileSync(join(home, 'library/app.db'), 'garbage');
  const started = start();
  // Reading begins before the start is complete, but ends only when the process does, hence the
  // kill before the await.
  const said = text(started.stderr!);
  await addressOf(started);
  started.kill();
  expect(await said).toMatch(/app\.db is damaged .* A copy is kept: .*app-corrupt-/);
});

test('the start loads no library that only some requests need', async () => {
  const heavy = ['sharp', 'file-type', 'undici', 'zod', 'openai', 'ai', '@google/genai'];
  // This script is handed over in NODE_OPTIONS as a data URL, so its hook is in place before the
  // first module of the backend loads. It prints a line for each module loaded from one of the
  // listed packages.
  const watch = `import { registerHooks } from 'node:module';
    const heavy = ${JSON.stringify(heavy)};
    registerHooks({ load(url, context, next) {
      const name = heavy.find((name) => url.includes('/node_modules/' + name + '/'));
      if (name) console.log('loaded ' + name);
      return next(url, context);
    } });`;
  const started = start({
    NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(watch)}`,
  });
  // What comes after this line keeps nobody waiting.
  const READY = 'Backend server running';
  let said = '';
  for await (const part of started.stdout!.setEncoding('utf8')) {
    said += part;
    if (said.includes(READY)) break;
  }
  // Only what was printed before the ready line counts. With no match the result is null, which
  // also makes an empty set.
  const [beforeIt = ''] = said.split(READY);
  expect(new Set(beforeIt.match(/loaded .+/g))).toEqual(new Set());
});
