import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { fileURLToPath } from 'node:url';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { startCloud } from '../sandbox/cloud/server.ts';
import { startGateway } from '../sandbox/gateway/server.ts';
import type { Envelope } from '../shared/page-bridge.ts';

const CREATE = 'POST /managed/media/video/create';
const STATUS = 'POST /managed/media/video/status';
const CONTENT = 'POST /managed/media/video/content';
const PATIENCE = { timeout: 15_000, interval: 100 };
const program = fileURLToPath(new URL('./shell-process.ts', import.meta.url));

let folder: string;
let gateway: Awaited<ReturnType<typeof startGateway>>;
let cloud: Awaited<ReturnType<typeof startCloud>>;
let idToken: string;
let shell: Shell;

/** The shell in a process of its own, which may be killed and started again. */
class Shell {
  readonly #process: ChildProcess;
  readonly #answers = new Map<number, (envelope: Envelope<unknown>) => void>();
  #asked = 0;

  constructor() {
    this.#process = spawn(process.execPath, [program, libraryDir(), cloud.url], {
      stdio: ['pipe', 'pipe', 'ignore'],
      env: { ...process.env, APP_BACKEND_BASE_URL: cloud.url },
    });
    createInterface({ input: this.#process.stdout! }).on('line', (line) => {
      const [id, envelope] = JSON.parse(line);
      this.#answers.get(id)?.(envelope);
    });
  }

  static async signedIn() {
    const started = new Shell();
    expect(await started.ask('sign-in-exchange', { idToken })).toMatchObject({ ok: true });
    return started;
  }

  ask(name: string, payload: object): Promise<Envelope<unknown>> {
    const id = ++this.#asked;
    this.#process.stdin!.write(`${JSON.stringify([id, name, payload])}\n`);
    return new Promise((answer) => this.#answers.set(id, answer));
  }

  makeClip(name: string) {
    return this.ask('video-generation', {
      videoModel: 'morlavex-veo-3.1-lite',
      prompt: name,
      duration: 1,
      jobId: `job ${name}`,
      nodeId: `node ${name}`,
      workflowId: 'workflow',
    });
  }

  async status(name: string) {
    const node = { nodeId: `node ${name}`, workflowId: 'workflow' };
    const envelope = await this.ask('generation-status', node);
    return envelope.ok ? envelope.value : envelope;
  }

  async kill() {
    const ended = once(this.#process, 'close');
    this.#process.kill('SIGKILL');
    await ended;
  }
}

const libraryDir = () => join(folder, 'library');

async function post(url: string, body: object) {
  const response = await fetch(url, { method: 'POST', body: JSON.stringify(body) });
  expect(response.status).toBe(200);
  return response.json() as Promise<Record<string, string>>;
}
const misbehave = (route: string, fault: object) =>
  post(`${cloud.url}/sandbox/faults`, { route, ...fault });

async function submissions(prompt: string) {
  const received = await fetch(`${gateway.url}/sandbox/requests`);
  const requests = (await received.json()) as { route: string; notes: { prompt?: string } }[];
  return requests.filter(
    ({ route, notes }) => route === 'POST /v1/videos' && notes.prompt === prompt,
  ).length;
}

/** The clips of the library's history that were made from the prompt. */
function clips(prompt: string) {
  const videos = join(libraryDir(), 'videos');
  return readdirSync(videos)
    .filter((name) => name.endsWith('.json') && !name.startsWith('.'))
    .map((name) => JSON.parse(readFileSync(join(videos, name), 'utf8')))
    .filter((sidecar) => sidecar.prompt === prompt)
    .map(({ filename }) => readFileSync(join(videos, filename)).subarray(4, 8).toString());
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'paid-once-'));
  mkdirSync(join(libraryDir(), 'videos'), { recursive: true });
  const dataDir = join(folder, 'sandbox');
  gateway = await startGateway({ dataDir });
  cloud = await startCloud({ dataDir, gatewayUrl: gateway.url });
  const signUp = `${cloud.url}/identitytoolkit.googleapis.com/v1/accounts:signUp`;
  idToken = (await post(signUp, { email: 'ada@example.com', password: 'secret' })).idToken!;
  shell = await Shell.signedIn();
});
afterEach(() => fetch(`${cloud.url}/sandbox/faults`, { method: 'DELETE' }));
afterAll(async () => {
  await shell.kill();
  await cloud.close();
  await gateway.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

test('a clip reaches the library although the application was killed while it was made', async () => {
  // Nobody hears of the finished clip before the kill.
  await misbehave(STATUS, { status: 503, times: 1000 });
  void shell.makeClip('survivor');
  await vi.waitFor(async () => {
    expect(await shell.status('survivor')).toMatchObject({
      status: 'pending',
      providerTaskKind: 'videos',
    });
  }, PATIENCE);
  await shell.kill();
  expect(clips('survivor')).toEqual([]);
  await fetch(`${cloud.url}/sandbox/faults`, { method: 'DELETE' });

  shell = await Shell.signedIn();
  await vi.waitFor(
    async () => expect(await shell.status('survivor')).toMatchObject({ status: 'success' }),
    PATIENCE,
  );
  expect(clips('survivor')).toEqual(['ftyp']);
  expect(await shell.makeClip('survivor')).toMatchObject({ value: { status: 'success' } });
  expect(await submissions('survivor')).toBe(1);
});

test('a request whose answer the killed application never got is not sent again', async () => {
  await misbehave(CREATE, { stall: true });
  void shell.makeClip('unknown');
  await vi.waitFor(async () => expect(await submissions('unknown')).toBe(1), PATIENCE);
  await shell.kill();

  shell = await Shell.signedIn();
  const errorMessage = expect.stringContaining('closed before the model service answered');
  expect(await shell.status('unknown')).toMatchObject({ status: 'error', errorMessage });
  expect(await shell.makeClip('unknown')).toMatchObject({ ok: false, message: errorMessage });
  expect(await submissions('unknown')).toBe(1);
});

test('a clip that could not be found is looked for again at the next sign-in', async () => {
  await misbehave(STATUS, { status: 404 });
  expect(await shell.makeClip('lost')).toMatchObject({ ok: false, statusCode: 404 });
  expect(clips('lost')).toEqual([]);
  await shell.ask('ensure-managed-provider', { idToken });
  await vi.waitFor(() => expect(clips('lost')).toEqual(['ftyp']), PATIENCE);
  expect(await submissions('lost')).toBe(1);
});

test('the same job sent twice at once is submitted once', async () => {
  const [first, second] = await Promise.all([shell.makeClip('twin'), shell.makeClip('twin')]);
  expect(first).toMatchObject({
    value: { resultUrl: expect.stringContaining('/library/videos/') },
  });
  expect(second).toMatchObject({ value: { status: 'pending' } });
  expect(await submissions('twin')).toBe(1);
  expect(clips('twin')).toHaveLength(1);
});

test.each([
  { name: 'refused key while polling', route: STATUS, fault: { status: 401 } },
  { name: 'too many polls', route: STATUS, fault: { status: 429, retryAfter: 1 } },
  { name: 'lost polls', route: STATUS, fault: { drop: true, times: 3 } },
  { name: 'polls answered with nonsense', route: STATUS, fault: { nonsense: true, times: 2 } },
  { name: 'broken download', route: CONTENT, fault: { cut: true } },
  { name: 'web page in place of the clip', route: CONTENT, fault: { nonsense: true } },
  { name: 'refused key at the start', route: CREATE, fault: { status: 401 } },
])('$name: the clip arrives and is paid once', async ({ name, route, fault }) => {
  await misbehave(route, fault);
  expect(await shell.makeClip(name)).toMatchObject({ ok: true });
  expect(await submissions(name)).toBe(1);
  expect(clips(name)).toEqual(['ftyp']);
});

test.each([
  { name: 'lost answer', fault: { cut: true }, paid: 1, message: /broke before it answered/ },
  { name: 'no task', fault: { nonsense: true }, paid: 0, message: /returned no task ID/ },
  { name: 'busy', fault: { status: 429 }, paid: 0, message: /limit reached. Try again shortly/ },
])('$name: the failure is told, and told again', async ({ name, fault, paid, message }) => {
  await misbehave(CREATE, fault);
  for (const _ of [1, 2]) {
    const answer = { ok: false, message: expect.stringMatching(message) };
    expect(await shell.makeClip(name)).toMatchObject(answer);
  }
  expect(await submissions(name)).toBe(paid);
});
