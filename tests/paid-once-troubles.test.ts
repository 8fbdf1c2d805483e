import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, rmSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { PNG } from '../server/testing/media-samples.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import type { GenerationStatusResponse } from '../shared/generation-answers.ts';
import { isNodeAtWork, type WorkflowNode } from '../shared/workflow-node.ts';
import { mountSmallDisk } from './kit/full-disk.ts';
import { makeNode } from './kit/make-node.ts';
import { createMovedClock } from './kit/moved-clock.ts';
import { openPage, type Page } from './kit/paid-once-page.ts';
import { startWorld } from './kit/paid-once-world.ts';
import { Shell } from './kit/shell.ts';

const KEYS = {
  FAL_API_KEY: 'secret-of-fal-4711',
  OPENAI_API_KEY: 'sk-secret-of-openai-4711',
  RUNWARE_API_KEY: 'secret-of-runware-4711',
};
const MINUTE = 60_000;
const PATIENCE = { timeout: 40_000, interval: 100 };
const FAL_STATUS = 'GET /fal/queue/:owner/:app/requests/:id/status';
const FAL_RESULT = 'GET /fal/queue/:owner/:app/requests/:id';
const CHARGED = expect.stringContaining('may have been charged');

beforeEach(() => {
  for (const level of ['debug', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockReturnValue();
  }
});

/** Starts the application without its window, with a project and a movable clock. */
async function openApplication(folder = temporaryFolder('paid-once'), settings: object = {}) {
  const world = await startWorld(folder, KEYS);
  const clock = createMovedClock(folder);
  let shell: Shell;
  let page: Page;
  let workflowId: string | undefined;
  onTestFinished(async () => {
    await shell.kill();
    await world.close();
  });

  async function start() {
    const environment = { ...world.environment, ...clock.environment, ...settings };
    const own = new Shell({ userDataFolder: folder, environment });
    shell = own;
    expect(await own.ask('sign-in-exchange', { idToken: world.idToken })).toMatchObject({
      ok: true,
    });
    page = await openPage(
      (name, payload) => own.ask(name, payload),
      () => own.isAlive,
      workflowId,
    );
  }
  await start();

  return {
    world,
    clock,
    start,
    library: join(folder, 'library'),
    kill: () => shell.kill(),
    close: () => shell.close(),
    killBackend: () => shell.killChild('backend'),
    cancel: () => page.cancelGeneration('fox'),
    queue: () => shell.ask('read-queue', { workflowId }),

    async addNode(fields: Partial<WorkflowNode>) {
      const node = makeNode('fox', fields.videoModel ? 'Video' : 'Image', {
        prompt: 'A fox',
        aspectRatio: '16:9',
        ...fields,
      });
      page.canvas.edit({ kind: 'add', nodes: [node] });
      workflowId = (await page.project.save())?.id;
    },
    press: () => page.generateNode('fox'),
    async status() {
      const jobId = page.canvas.getNode('fox')?.generationJobId;
      const envelope = await shell.ask('generation-status', { nodeId: 'fox', workflowId, jobId });
      return envelope?.ok ? (envelope.value as GenerationStatusResponse) : undefined;
    },
    /** Waits until the node is no longer being generated, and returns it. */
    cardAtRest: () =>
      vi.waitUntil(() => {
        const node = page.canvas.getNode('fox');
        return node && !isNodeAtWork(node) && node;
      }, PATIENCE),
    /** Counts the orders, without status requests, which some services take on the same route. */
    countOrders: async () =>
      (await world.orders()).filter(({ notes }) => JSON.stringify(notes).includes('A fox')).length,
  };
}

test.each([
  // The ids of its tasks are chosen before the order, so the result can still be fetched.
  { imageModel: 'runware-ideogram-4-turbo', card: { status: 'success' } },
  { imageModel: 'gpt-image-2', card: { status: 'error', errorMessage: CHARGED } },
])('$imageModel fails after it has taken the order', async ({ imageModel, card }) => {
  const { world, addNode, press, cardAtRest, countOrders } = await openApplication();
  await addNode({ imageModel });
  for (const route of ['POST /runware/v1', 'POST /openai/v1/images/generations']) {
    await world.addFault('providers', route, { fail: 503 });
  }
  press();
  expect(await cardAtRest()).toMatchObject(card);
  expect(await countOrders()).toBe(1);
});

/** Starts a host for finished pictures that fails to deliver the second one. */
async function startHost(size = 0) {
  const picture = Buffer.from(PNG.split(',')[1]!, 'base64');
  const body = Buffer.concat([picture, Buffer.alloc(size)]);
  const host = createServer(({ url }, response) => {
    response.writeHead(url === '/2' ? 502 : 200, { 'Content-Type': 'image/png' }).end(body);
  }).listen(0, '127.0.0.1');
  onTestFinished(() => {
    host.close();
  });
  await once(host, 'listening');
  return { host, url: `http://127.0.0.1:${(host.address() as AddressInfo).port}` };
}

test.each([{ isCancelled: false }, { isCancelled: true }])(
  'one of four links is dead: the card gets the others (given up: $isCancelled)',
  async ({ isCancelled }) => {
    const { url } = await startHost();
    const application = await openApplication(undefined, { MORLAVEX_FILES_URL: url });
    const { world, clock, status, cardAtRest } = application;
    const images = [1, 2, 3, 4].map((number) => ({ url: `${url}/${number}` }));
    await world.addFault('providers', FAL_RESULT, { answer: { images }, times: 1000 });
    await application.addNode({ imageModel: 'fal-nano-banana-pro', variationCount: 4 });
    application.press();
    await vi.waitUntil(
      async () => (await status())?.label?.startsWith('3 pictures are here'),
      PATIENCE,
    );
    if (isCancelled) application.cancel();
    const hurry = setInterval(() => clock.move(MINUTE), 1000);
    onTestFinished(() => clearInterval(hurry));
    await vi.waitUntil(async () => (await cardAtRest()).status === 'success', PATIENCE);
    const card = await cardAtRest();
    expect(card.resultUrls).toHaveLength(3);
    expect(card.generationErrorDetails?.action).toMatch(/^Image 2 was made/);
    expect(await application.countOrders()).toBe(1);
  },
);

const disk = mountSmallDisk('8m');
afterAll(() => disk?.remove());

test.skipIf(!disk)('a full disk costs nothing, and a result that came too late waits', async () => {
  const folder = temporaryFolder('paid-once');
  symlinkSync(disk!.folder, join(folder, 'library'));
  const { host, url } = await startHost(2_000_000);
  const application = await openApplication(folder, { MORLAVEX_FILES_URL: url });
  const { world, clock, press, status, cardAtRest, countOrders } = application;
  await application.addNode({ imageModel: 'fal-nano-banana-pro' });
  disk!.fill();
  press();
  expect(await cardAtRest()).toMatchObject({ errorMessage: expect.stringMatching(/disk is full/) });
  expect(await countOrders()).toBe(0);

  disk!.makeRoom();
  const images = [{ url: `${url}/1` }];
  await world.addFault('providers', FAL_RESULT, { answer: { images }, times: 1000 });
  // The space is enough for the records, but not for the picture.
  disk!.fill(1_000_000);
  let deliveries = 0;
  host.on('request', () => {
    deliveries += 1;
  });
  press();
  await vi.waitUntil(() => deliveries > 0, PATIENCE);
  // Gives the window time for several status requests, one per second.
  await new Promise((done) => setTimeout(done, 8000));
  expect(deliveries).toBeLessThan(4);
  expect(await status()).toMatchObject({ status: 'pending' });
  disk!.makeRoom();
  clock.move(10 * MINUTE);
  expect(await cardAtRest()).toMatchObject({ status: 'success' });
  expect(await countOrders()).toBe(1);
});

test('a second backend on the same library leaves the orders of the first alone', async () => {
  const application = await openApplication();
  const { world, library, status, cardAtRest } = application;
  await application.addNode({ imageModel: 'gpt-image-2' });
  const order = 'POST /openai/v1/images/generations';
  await world.addFault('providers', order, { delayMs: 6000 });
  application.press();
  await vi.waitUntil(async () => (await world.orders()).length === 1, PATIENCE);
  const program = join(import.meta.dirname, '../server/index.ts');
  const environment = { ...world.environment, LIBRARY_DIR: library, PORT: '0' };
  const second = spawn(process.execPath, [program], { env: environment });
  onTestFinished(() => {
    second.kill('SIGKILL');
  });
  await vi.waitFor(async () => {
    const [output] = await once(second.stdout, 'data');
    expect(String(output)).toContain('running on');
  }, PATIENCE);
  // Gives the application time to look for unfinished orders after its start.
  await new Promise((done) => setTimeout(done, 1000));
  expect(await status()).toMatchObject({ status: 'pending' });
  expect(await cardAtRest()).toMatchObject({ status: 'success' });
  expect(await status()).toMatchObject({ status: 'success' });
});

test.each([
  {
    server: 'providers',
    route: FAL_STATUS,
    fault: { answer: { status: 'IN_PROGRESS' } },
    fields: { imageModel: 'fal-nano-banana-pro' },
  },
  {
    server: 'cloud',
    route: 'POST /managed/media/video/status',
    fault: { status: 503 },
    fields: { videoModel: 'morlavex-veo-3.1-lite' },
  },
] as const)('a computer sleeps for a day: $fields comes all the same', async (given) => {
  const { server, route, fault, fields } = given;
  const application = await openApplication();
  const { world, clock, status, cardAtRest } = application;
  await application.addNode(fields);
  await world.addFault(server, route, { ...fault, times: 1000 });
  application.press();
  await vi.waitUntil(async () => (await status())?.providerTaskId, PATIENCE);
  application.killBackend();
  await vi.waitUntil(async () => (await status())?.status === 'pending', PATIENCE);
  clock.move(30 * 60 * MINUTE);
  // Gives it time for a few more status requests.
  await new Promise((done) => setTimeout(done, 6000));
  expect(await status()).toMatchObject({ status: 'pending' });
  await world.removeFaults();
  clock.move(10 * MINUTE);
  expect(await cardAtRest()).toMatchObject({ status: 'success' });
  expect(await application.countOrders()).toBe(1);
});

test('an older copy of the library is put back: what was sent waits for the person', async () => {
  const application = await openApplication();
  const { world, library, queue, cardAtRest } = application;
  await application.addNode({ imageModel: 'fal-nano-banana-pro' });
  const copy = `${library}-copy`;
  await application.kill();
  cpSync(library, copy, { recursive: true });
  await application.start();
  const unfinished = { answer: { status: 'IN_PROGRESS' }, times: 1000 };
  await world.addFault('providers', FAL_STATUS, unfinished);
  application.press();
  await vi.waitUntil(async () => JSON.stringify(await queue()).includes('isSent'), PATIENCE);
  await application.kill();
  rmSync(library, { recursive: true });
  cpSync(copy, library, { recursive: true });

  await application.start();
  expect(await cardAtRest()).toMatchObject({ status: 'error', errorMessage: CHARGED });
  expect(await application.countOrders()).toBe(1);
});

test('who cancels a picture and closes at once does not pay for it', async () => {
  const application = await openApplication();
  const { world, press, cancel, close } = application;
  await application.addNode({ imageModel: 'fal-nano-banana-pro' });
  // Fal cancels only tasks that wait, and only once it has said which task it is.
  await world.addFault('providers', FAL_STATUS, { answer: { status: 'IN_QUEUE' }, times: 1000 });
  await world.addFault('providers', 'POST /fal/queue/*endpoint', { delayMs: 2000 });
  press();
  await vi.waitUntil(async () => (await application.countOrders()) === 1, PATIENCE);
  cancel();
  await close();
  expect(await world.cancellations()).toBe(1);
});
