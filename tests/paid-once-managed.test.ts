/*
 * Runs the shell against a local gateway and cloud, makes requests fail or kills the shell midway,
 * and checks what the status answers, the library folder and the gateway's request log say
 * afterwards. One folder, gateway, cloud and account serve the whole run, while `shell` is
 * replaced when a test starts the application again. Orders pass through the cloud to the gateway,
 * so a fault in the cloud can strike before or after the gateway has counted one. Tests find their
 * orders by prompt, so prompts must not repeat between tests, and each test must leave a signed-in
 * shell for the next.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { startCloud } from '../sandbox/cloud/server.ts';
import { startGateway } from '../sandbox/gateway/server.ts';
import { drawClipsOnce } from './kit/draw-clips-once.ts';
import { Shell } from './kit/shell.ts';

const PNG = await sharp({
  create: { width: 8, height: 8, channels: 3, background: 'teal' },
})
  .png()
  .toBuffer();
const CREATE = 'POST /managed/media/video/create';
const STATUS = 'POST /managed/media/video/status';
const CONTENT = 'POST /managed/media/video/content';

let folder: string;
let gateway: Awaited<ReturnType<typeof startGateway>>;
let cloud: Awaited<ReturnType<typeof startCloud>>;
let idToken: string;
/**
 * The shell that was started last. `start` overwrites it without ending the old one, so a test
 * must kill the old shell first or keep its own reference to it.
 */
let shell: Shell;

function start() {
  shell = new Shell({
    userDataFolder: folder,
    environment: { ...process.env, APP_BACKEND_BASE_URL: cloud.url },
    // There is no backend, so the address leads nowhere.
    backendUrl: cloud.url,
  });
}

const exchange = async () =>
  expect(await shell.ask('sign-in-exchange', { idToken })).toMatchObject({ ok: true });

function signIn() {
  start();
  return exchange();
}

/**
 * The name becomes the prompt and part of the job and node ids, so one string finds the clip in
 * the status, the gateway's log and the library. Asking twice with one name repeats the same job
 * instead of ordering another clip.
 */
const makeClip = (name: string, videoModel = 'morlavex-veo-3.1-lite') =>
  shell.ask('video-generation', {
    videoModel,
    prompt: name,
    duration: 4,
    jobId: `job ${name}`,
    nodeId: `node ${name}`,
    workflowId: 'workflow',
  });

/**
 * A failed or absent answer is returned as it is instead of throwing, so a poll that expects a
 * certain status just tries again while the shell is still starting.
 */
async function statusOf(name: string) {
  const node = { nodeId: `node ${name}`, workflowId: 'workflow', jobId: `job ${name}` };
  const envelope = await shell.ask('generation-status', node);
  return envelope?.ok ? envelope.value : envelope;
}

const libraryDir = () => join(folder, 'library');

async function post(url: string, body: object) {
  const response = await fetch(url, { method: 'POST', body: JSON.stringify(body) });
  expect(response.status).toBe(200);
  return response.json() as Promise<Record<string, string>>;
}
const misbehave = (route: string, fault: object) =>
  post(`${cloud.url}/sandbox/faults`, { route, ...fault });

/**
 * Compares the whole prompt. The log is not emptied between tests, so the number covers the entire
 * run, including what a shell sent before it was killed.
 */
async function submissions(prompt: string) {
  const received = await fetch(`${gateway.url}/sandbox/requests`);
  // The gateway notes the prompt of what it is asked to make, and of nothing else.
  const requests = (await received.json()) as { notes: { prompt?: string } }[];
  return requests.filter(({ notes }) => notes.prompt === prompt).length;
}

/** The clips of the library's history that were made from the prompt. */
function clips(prompt: string) {
  const videos = join(libraryDir(), 'videos');
  // Goes from the sidecar to the media file it names and returns bytes 4 to 7. In an MP4 file the
  // first four bytes are the size of a box and the next four its type, so a real clip yields
  // `ftyp`, and a web page saved in its place would yield other letters.
  return readdirSync(videos)
    .filter((name) => name.endsWith('.json') && !name.startsWith('.'))
    .map((name) => JSON.parse(readFileSync(join(videos, name), 'utf8')))
    .filter((sidecar) => sidecar.prompt === prompt)
    .map(({ filename }) => readFileSync(join(videos, filename)).subarray(4, 8).toString());
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'paid-once-'));
  // `clips` lists this folder and would throw if it were absent, and the first test calls it
  // before anything has been saved.
  mkdirSync(join(libraryDir(), 'videos'), { recursive: true });
  drawClipsOnce(folder);
  const dataDir = join(folder, 'sandbox');
  gateway = await startGateway({ dataDir });
  cloud = await startCloud({ dataDir, gatewayUrl: gateway.url });
  const signUp = `${cloud.url}/identitytoolkit.googleapis.com/v1/accounts:signUp`;
  idToken = (await post(signUp, { email: 'ada@example.com', password: 'secret' })).idToken!;
  await signIn();
});
// The promise is returned so that the next test waits for it. Otherwise a fault with `times: 1000`
// would strike that test's requests too. Stubbed variables must go as well, because `start` copies
// `process.env` into each new shell.
afterEach(() => {
  vi.unstubAllEnvs();
  return fetch(`${cloud.url}/sandbox/faults`, { method: 'DELETE' });
});
afterAll(async () => {
  await shell.kill();
  await cloud.close();
  await gateway.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
});

test.each([
  { videoModel: 'morlavex-veo-3.1-lite', statusRoute: STATUS, providerTaskKind: 'videos' },
  {
    videoModel: 'morlavex-gemini-omni-1.1',
    statusRoute: 'POST /managed/media/interactions/status',
    providerTaskKind: 'interactions',
  },
])('a clip of $videoModel outlives the application that asked for it', async (given) => {
  const { videoModel, statusRoute, providerTaskKind } = given;
  const name = `survivor of ${videoModel}`;
  // Nobody hears of the finished clip before the kill.
  await misbehave(statusRoute, { status: 503, times: 1000 });
  void makeClip(name, videoModel);
  // A known kind of task shows that the service's answer has reached the application. A kill
  // before that would test the other case, in which nobody can tell what became of the order.
  await expect.poll(() => statusOf(name)).toMatchObject({ status: 'pending', providerTaskKind });
  await shell.kill();
  expect(clips(name)).toEqual([]);
  // Has to come before the new shell, whose questions about the clip would otherwise be answered
  // with 503 as well.
  await fetch(`${cloud.url}/sandbox/faults`, { method: 'DELETE' });

  await signIn();
  await expect.poll(() => statusOf(name)).toMatchObject({ status: 'success' });
  expect(clips(name)).toEqual(['ftyp']);
  expect(await submissions(name)).toBe(1);
});

test('an application takes over what another one on its library was making when it ended', async () => {
  await misbehave(STATUS, { status: 503, times: 1000 });
  // The gateway still counts this order, but its answer never reaches the shell. So one clip has a
  // task that can be asked about, and the other has none.
  await misbehave('POST /managed/media/interactions/create', { stall: true });
  void makeClip('accepted');
  void makeClip('unanswered', 'morlavex-gemini-omni-1.1');
  await expect.poll(() => statusOf('accepted')).toMatchObject({ providerTaskKind: 'videos' });
  await expect.poll(() => submissions('unanswered')).toBe(1);
  // `signIn` puts the second shell into `shell`, so this reference is the only way left to end the
  // first. Until then both run on one library, and the second must report the orders as pending,
  // not as failed.
  const ended = shell;
  await signIn();
  for (const name of ['accepted', 'unanswered']) {
    expect(await statusOf(name)).toMatchObject({ status: 'pending' });
  }
  await ended.kill();
  await fetch(`${cloud.url}/sandbox/faults`, { method: 'DELETE' });
  await expect.poll(() => statusOf('accepted')).toMatchObject({ status: 'success' });
  // Read once, without polling: when the accepted clip has arrived, the fate of the other order
  // must be settled already.
  expect(await statusOf('unanswered')).toMatchObject({
    status: 'error',
    errorMessage: expect.stringContaining('may have been charged'),
  });
  expect(clips('accepted')).toEqual(['ftyp']);
  expect([await submissions('accepted'), await submissions('unanswered')]).toEqual([1, 1]);
});

test('a picture of the library becomes part of the next one', async () => {
  const request = { imageModel: 'morlavex-nano-banana-2', nodeId: 'picture' };
  const make = async (fields: object) => {
    const envelope = await shell.ask('image-generation', { ...request, ...fields });
    expect(envelope).toMatchObject({ ok: true });
    return (envelope as { value: { resultUrl: string } }).value.resultUrl;
  };
  const first = await make({ prompt: 'first' });
  // The address of the first result is passed where image data could stand, so the application has
  // to read the picture from its own library.
  const second = await make({ prompt: 'second', imageBase64: [first], aspectRatio: '16:9' });
  const { width, height } = await sharp(join(folder, second)).metadata();
  expect([width, height]).toEqual([1792, 1024]);
  expect(await shell.ask('generation-status', { nodeId: 'picture' })).toMatchObject({
    value: { status: 'success', resultUrl: second },
  });
});

test('a picture behind a link outlives a broken host and the application', async () => {
  let isHostWell = false;
  const host = createServer((_, response) => {
    response.writeHead(isHostWell ? 200 : 502, { 'Content-Type': 'image/png' }).end(PNG);
  }).listen(0, '127.0.0.1');
  onTestFinished(() => {
    host.close();
  });
  await once(host, 'listening');
  const hostUrl = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
  const url = `${hostUrl}/picture`;
  // Only a service that a setting names may lie on this computer.
  vi.stubEnv('MORLAVEX_FILES_URL', hostUrl);
  // A running shell keeps the environment it was started with, so the stubbed address takes effect
  // only after a restart.
  await shell.kill();
  await signIn();
  const route = 'POST /v1/images/generations';
  await post(`${gateway.url}/sandbox/faults`, { route, answer: { data: [{ url }] } });
  const request = { imageModel: 'morlavex-nano-banana-2', nodeId: 'linked', prompt: 'linked' };
  // Listens before the picture is ordered, so that the first download can't slip by unnoticed.
  // Once it has come, the host has answered 502 at least once, and the status must still be
  // pending.
  const asked = once(host, 'request');
  void shell.ask('image-generation', request);
  const expectStatus = (status: string) =>
    expect
      .poll(() => shell.ask('generation-status', { nodeId: 'linked' }))
      .toMatchObject({ ok: true, value: { status } });
  await asked;
  await expectStatus('pending');
  await shell.kill();

  isHostWell = true;
  await signIn();
  await expectStatus('success');
});

test('a request whose answer the killed application never got is not sent again', async () => {
  await misbehave(CREATE, { stall: true });
  void makeClip('unknown');
  // The kill has to wait until the gateway has the order. Killed earlier, the shell might not have
  // sent it at all, and the count of 1 at the end would prove nothing.
  await expect.poll(() => submissions('unknown')).toBe(1);
  await shell.kill();

  await signIn();
  const errorMessage = expect.stringContaining('stopped before the model service answered');
  expect(await statusOf('unknown')).toMatchObject({ status: 'error', errorMessage });
  expect(await submissions('unknown')).toBe(1);
});

test('what is ordered before the account service has answered waits, and can be given up', async () => {
  const expectWaiting = () =>
    expect
      .poll(() => statusOf('early'))
      .toMatchObject({ status: 'pending', label: 'Connecting to your account' });
  await shell.kill();
  start();
  void makeClip('early');
  await expectWaiting();
  await shell.kill();

  start();
  // `early` repeats the job that the killed shell left waiting, with the same ids. It must still
  // be submitted only once, although two shells were asked for it, while the cancelled order must
  // never reach the gateway.
  const [early, givenUp] = [makeClip('early'), makeClip('given up')];
  await expectWaiting();
  const order = { nodeId: 'node given up', workflowId: 'workflow', jobId: 'job given up' };
  await shell.ask('cancel-generation', order);
  expect(await givenUp).toMatchObject({ ok: false, message: 'Generation cancelled' });
  await exchange();
  expect(await early).toMatchObject({ ok: true });
  expect([await submissions('early'), await submissions('given up')]).toEqual([1, 0]);
});

test('a clip that could not be found for a moment comes all the same', async () => {
  await misbehave(STATUS, { status: 404 });
  expect(await makeClip('lost')).toMatchObject({ ok: true });
  expect(clips('lost')).toEqual(['ftyp']);
  expect(await submissions('lost')).toBe(1);
});

test('the same job sent twice at once is submitted once', async () => {
  // Both calls carry the same job id. The first waits for the clip, while the second is answered
  // with the pending state of the job that is already under way.
  const [first, second] = await Promise.all([makeClip('twin'), makeClip('twin')]);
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
  expect(await makeClip(name)).toMatchObject({ ok: true });
  // Also holds for the key refused at the start: the refused attempt is not counted by the
  // gateway, so the repeated one is the first it sees.
  expect(await submissions(name)).toBe(1);
  expect(clips(name)).toEqual(['ftyp']);
});

// `paid` is what the gateway counts. An answer that is cut off comes after the order went through,
// hence 1, while nonsense and 429 are sent in place of passing it on, hence 0. The application
// can't tell the first two apart, so they share a message.
test.each([
  { name: 'lost answer', fault: { cut: true }, paid: 1, message: /broke before it answered/ },
  { name: 'no task', fault: { nonsense: true }, paid: 0, message: /broke before it answered/ },
  { name: 'busy', fault: { status: 429 }, paid: 0, message: /limit reached. Try again shortly/ },
])('$name: the failure is told, and told again', async ({ name, fault, paid, message }) => {
  await misbehave(CREATE, fault);
  const errorMessage = expect.stringMatching(message);
  expect(await makeClip(name)).toMatchObject({ ok: false, message: errorMessage });
  // The failure must be kept with the job, because a page that missed the first answer learns of
  // it only by asking for the status.
  expect(await statusOf(name)).toMatchObject({ status: 'error', errorMessage });
  expect(await submissions(name)).toBe(paid);
});
