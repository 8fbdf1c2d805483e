/*
 * Drives one application without its window through failing services, a slow host, a full disk, a
 * rival backend, a long sleep and a restored library, and checks how each card ends and how many
 * orders were sent for it. `addCard` puts a node on the page and saves the project, `press`
 * orders, `atRest` waits for the end and `countOrders` asks the sandbox what arrived. The
 * application and the picture host are shared by the tests, which therefore compare counts with an
 * earlier value or look for their own card. A restart replaces the shell and the page, but handles
 * of existing cards go on working.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import {
  afterAll,
  afterEach,
  beforeAll,
  beforeEach,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest';
import { PNG } from '../server/testing/media-samples.ts';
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
/**
 * For waits on real processes: looks every 100 ms and throws after 50 seconds.
 */
const PATIENCE = { timeout: 50_000, interval: 100 };
/**
 * Asking whether a task is done and fetching what it made are separate routes, so a fault can keep
 * a task unfinished or change only its result.
 */
const FAL_STATUS = 'GET /fal/queue/:owner/:app/requests/:id/status';
const FAL_RESULT = 'GET /fal/queue/:owner/:app/requests/:id';
const OPENAI_ORDER = 'POST /openai/v1/images/generations';
const CHARGED = expect.stringContaining('may have been charged');

let application: Awaited<ReturnType<typeof openApplication>>;
let host: Awaited<ReturnType<typeof startHost>>;
/**
 * Mounted while the file loads, not in `beforeAll`, because `test.skipIf` below needs to know
 * whether there is a disk when the tests are being collected.
 */
const disk = mountSmallDisk('32m');

beforeAll(async () => {
  // Must come first, since `openApplication` puts the address of the host into the environment of
  // the shell.
  host = await startHost();
  application = await openApplication();
});
afterAll(async () => {
  // The application goes before the disk that its library may lie on. The question marks cover a
  // setup that failed halfway.
  await application?.close();
  host?.close();
  disk?.remove();
});
beforeEach(() => {
  for (const level of ['debug', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockReturnValue();
  }
});
afterEach(() => application.world.removeFaults());

/** Starts a host for finished pictures that fails to deliver the second one, and holds the slow one back. */
async function startHost() {
  const picture = Buffer.from(PNG.split(',')[1]!, 'base64');
  // Padded to more than 2,000,000 bytes, so that it can't fit into the 1,000,000 that the full
  // disk test leaves free.
  const large = Buffer.concat([picture, Buffer.alloc(2_000_000)]);
  const deliveries: string[] = [];
  // Settles once and for good: after `releaseSlow`, later requests for `/slow` are answered
  // without delay.
  const slow = Promise.withResolvers<void>();
  const server = createServer(async ({ url = '' }, response) => {
    // Noted on arrival, before any waiting, so a test can see that a download has begun while its
    // answer is still held back.
    deliveries.push(url);
    if (url === '/slow') await slow.promise;
    const status = url === '/2' ? 502 : 200;
    response.writeHead(status, { 'Content-Type': 'image/png' });
    response.end(url === '/large' ? large : picture);
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { url, deliveries, releaseSlow: slow.resolve, close: () => server.close() };
}

/**
 * Starts the application without its window, with a project and a movable clock. Its library is on the
 * small disk, if there is one.
 */
async function openApplication() {
  const folder = mkdtempSync(join(tmpdir(), 'paid-once-'));
  const library = join(folder, 'library');
  if (disk) symlinkSync(disk.folder, library);
  const world = await startWorld(folder, KEYS);
  const clock = createMovedClock(folder);
  const files = { MORLAVEX_FILES_URL: host.url };
  const environment = { ...world.environment, ...clock.environment, ...files };
  // These variables are read anew at each call, not captured when a card is added. That is why
  // `press`, `status` and the others reach the new shell and page after `start` has run again.
  let shell: Shell;
  let page: Page;
  let workflowId: string | undefined;
  let cards = 0;

  async function start() {
    // The page is tied to the shell it was opened with. If its callbacks used `shell` instead, a
    // page left over from before a restart would talk to the new shell and take itself for alive.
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
    library,
    environment,
    kill: () => shell.kill(),
    /** Closes the application as a person does. */
    quit: () => shell.close(),
    killBackend: () => shell.killChild('backend'),
    async close() {
      await shell.kill();
      await world.close();
    },

    /** Adds a card with a prompt of its own, and saves the project. */
    async addCard(fields: Partial<WorkflowNode>) {
      const id = `fox-${++cards}`;
      // The full stop ends the id for `countOrders`, which searches for the prompt as a part of
      // the notes: `Picture of fox-1.` is not found in `Picture of fox-12.`, as it would be
      // without the stop.
      const prompt = `Picture of ${id}.`;
      const node = makeNode(id, fields.videoModel ? 'Video' : 'Image', {
        prompt,
        aspectRatio: '16:9',
        ...fields,
      });
      page.canvas.edit({ kind: 'add', nodes: [node] });
      // Saved before anything is ordered, because the status questions need the id of the project,
      // and a page opened after a restart finds the cards through it.
      workflowId = (await page.project.save())?.id;
      expect(workflowId).toBeDefined();

      return {
        press: () => page.generateNode(id),
        cancel: () => page.cancelGeneration(id),
        async status() {
          const jobId = page.canvas.getNode(id)?.generationJobId;
          const envelope = await shell.ask('generation-status', { nodeId: id, workflowId, jobId });
          // A failed or missing answer becomes `undefined`, so waits that run while a backend is
          // restarting keep asking instead of throwing.
          return envelope?.ok ? (envelope.value as GenerationStatusResponse) : undefined;
        },
        node: () => page.canvas.getNode(id),
        /** Waits until the card is no longer being generated, and returns its node. */
        atRest: () =>
          vi.waitUntil(() => {
            // Yields the node itself as the truthy value. A node that is missing counts as not yet
            // at rest.
            const node = page.canvas.getNode(id);
            return node && !isNodeAtWork(node) && node;
          }, PATIENCE),
        /** Counts the orders, without status requests, which some services take on the same route. */
        countOrders: async () =>
          (await world.orders()).filter(({ notes }) => JSON.stringify(notes).includes(prompt))
            .length,
        /** Whether the stored queue knows that the order was sent. Each job has its own line. */
        async isNotedAsSent() {
          const envelope = await shell.ask('read-queue', { workflowId });
          const lines = envelope?.ok ? String(envelope.value).split('\n') : [];
          // Both marks must be on one line, or the sent order of another card would count. The
          // quotes keep `"fox-1"` from matching `"fox-12"`.
          return lines.some((line) => line.includes(`"${id}"`) && line.includes('"isSent":true'));
        },
      };
    },
  };
}

test('a service fails after it has taken the order: the result comes, or the person is warned', async () => {
  const { world, addCard } = application;
  for (const route of ['POST /runware/v1', OPENAI_ORDER]) {
    await world.addFault('providers', route, { fail: 503 });
  }
  // The ids of its tasks are chosen before the order, so the result can still be fetched.
  const known = await addCard({ imageModel: 'runware-ideogram-4-turbo' });
  const unknown = await addCard({ imageModel: 'gpt-image-2' });
  known.press();
  unknown.press();
  expect(await known.atRest()).toMatchObject({ status: 'success' });
  expect(await unknown.atRest()).toMatchObject({ status: 'error', errorMessage: CHARGED });
  expect([await known.countOrders(), await unknown.countOrders()]).toEqual([1, 1]);
});

test('a finished picture that arrives slowly after a restart is not "Queued", and hides no other', async () => {
  const { world, addCard, start, quit } = application;
  const imageModel = 'fal-nano-banana-pro';
  const answerWith = (path: string) =>
    world.addFault('providers', FAL_RESULT, { answer: { images: [{ url: host.url + path }] } });
  const slow = await addCard({ imageModel });
  const quick = await addCard({ imageModel });
  await answerWith('/slow');
  slow.press();
  await vi.waitUntil(() => host.deliveries.includes('/slow'), PATIENCE);
  // Planted again so that the restarted application gets the same slow link when it fetches the
  // result once more.
  await answerWith('/slow');
  await quit();
  await start();
  await vi.waitUntil(() => slow.node()?.status === 'loading', PATIENCE);
  expect(await slow.status()).toMatchObject({ status: 'pending', label: 'Saving image' });
  // Ordered while the first download still hangs, and it must finish before `releaseSlow`. So one
  // slow picture may not block the saving of others.
  quick.press();
  expect(await quick.atRest()).toMatchObject({ status: 'success' });
  host.releaseSlow();
  expect(await slow.atRest()).toMatchObject({ status: 'success' });
  expect(await slow.countOrders()).toBe(1);
});

// Its fourth picture is looked for a while longer, and would meet faults that are meant for other cards.
test('one of four links is dead: the card gets the others, also when it was given up', async () => {
  const { world, clock, addCard } = application;
  const images = [1, 2, 3, 4].map((number) => ({ url: `${host.url}/${number}` }));
  await world.addFault('providers', FAL_RESULT, { answer: { images }, times: 1000 });
  const fields = { imageModel: 'fal-nano-banana-pro', variationCount: 4 };
  const cards = [await addCard(fields), await addCard(fields)];
  for (const card of cards) card.press();
  for (const { status } of cards) {
    // Pictures 1, 3 and 4 are saved, while the host answers 502 for `/2`. The second card is given
    // up only in this state, when its order is already done and has brought results.
    await vi.waitUntil(
      async () => (await status())?.label?.startsWith('3 pictures are here'),
      PATIENCE,
    );
  }
  cards[1]!.cancel();
  // Moves the clock five minutes every half second, so an hour of waiting for the dead link passes
  // in about six seconds.
  const hurry = setInterval(() => clock.move(5 * MINUTE), 500);
  onTestFinished(() => clearInterval(hurry));
  for (const { atRest, countOrders } of cards) {
    // `atRest` alone is not enough: a card that was given up can be at rest before its pictures
    // are shown, so the wait goes on until it reports success.
    const card = await vi.waitUntil(async () => {
      const node = await atRest();
      return node.status === 'success' && node;
    }, PATIENCE);
    expect(card.resultUrls).toHaveLength(3);
    expect(card.generationErrorDetails?.action).toMatch(/^Image 2 was made/);
    expect(await countOrders()).toBe(1);
  }
});

test.skipIf(!disk)('a full disk costs nothing, and a result that came too late waits', async () => {
  const { world, clock, addCard } = application;
  const { press, status, atRest, countOrders } = await addCard({
    imageModel: 'fal-nano-banana-pro',
  });
  disk!.fill();
  press();
  expect(await atRest()).toMatchObject({ errorMessage: expect.stringMatching(/disk is full/) });
  // With no room on the disk the order is refused before it is sent. The same card is pressed
  // again below, so the final count of 1 covers both presses.
  expect(await countOrders()).toBe(0);

  disk!.makeRoom();
  const images = [{ url: `${host.url}/large` }];
  await world.addFault('providers', FAL_RESULT, { answer: { images }, times: 1000 });
  // The space is enough for the records, but not for the picture.
  disk!.fill(1_000_000);
  const deliveries = () => host.deliveries.filter((url) => url === '/large').length;
  press();
  await vi.waitUntil(() => deliveries() > 0, PATIENCE);
  // Questions about the status must not each set off another download. Ten of them may leave no
  // more than three deliveries in all.
  for (let asked = 0; asked < 10; asked += 1) await status();
  expect(deliveries()).toBeLessThan(4);
  expect(await status()).toMatchObject({ status: 'pending' });
  disk!.makeRoom();
  // Room alone does not bring the picture at once. The clock is moved on so that the next attempt
  // falls due within the patience of the test.
  clock.move(10 * MINUTE);
  expect(await atRest()).toMatchObject({ status: 'success' });
  expect(await countOrders()).toBe(1);
});

test('a second backend on the same library leaves the orders of the first alone', async () => {
  const { world, library, addCard } = application;
  const { press, status, atRest, countOrders } = await addCard({ imageModel: 'gpt-image-2' });
  // Far longer than any wait here, so the order stays unanswered until `removeFaults` lets the
  // answer through.
  await world.addFault('providers', OPENAI_ORDER, { delayMs: 10 * MINUTE });
  const { length } = await world.orders();
  press();
  // The second backend may start only when the order has arrived, since it is meant to find one
  // that is sent but unfinished.
  await vi.waitUntil(async () => (await world.orders()).length > length, PATIENCE);
  const program = join(import.meta.dirname, '../server/index.ts');
  const environment = { ...application.environment, LIBRARY_DIR: library, PORT: '0' };
  const second = spawn(process.execPath, [program], { env: environment });
  onTestFinished(() => {
    second.kill('SIGKILL');
  });
  const url = await new Promise<string>((found) => {
    let output = '';
    second.stdout.on('data', (text) => {
      output += text;
      const [, address] = /running on (\S+)\n/.exec(output) ?? [];
      if (address) found(address);
    });
  });
  // It looks for unfinished orders before it answers its first request.
  await fetch(url);
  expect(await status()).toMatchObject({ status: 'pending' });
  await world.removeFaults();
  expect(await atRest()).toMatchObject({ status: 'success' });
  expect(await countOrders()).toBe(1);
});

test('a computer sleeps for a day: what was ordered comes all the same', async () => {
  const { world, clock, addCard } = application;
  const statusRoutes = [
    ['providers', FAL_STATUS],
    ['cloud', 'POST /managed/media/video/status'],
  ] as const;
  const unfinished = { answer: { status: 'IN_PROGRESS' }, times: 1000 };
  await world.addFault('providers', FAL_STATUS, unfinished);
  await world.addFault('cloud', statusRoutes[1][1], { status: 503, times: 1000 });
  const cards = [
    await addCard({ imageModel: 'fal-nano-banana-pro' }),
    await addCard({ videoModel: 'morlavex-veo-3.1-lite' }),
  ];
  for (const { press } of cards) press();
  for (const { status } of cards) {
    // Once the task has an id, the order can be followed up by a new backend. Without one, killing
    // the backend would leave it unknown whether the service had taken it.
    await vi.waitUntil(async () => (await status())?.providerTaskId, PATIENCE);
  }
  application.killBackend();
  for (const { status } of cards) {
    await vi.waitUntil(async () => (await status())?.status === 'pending', PATIENCE);
  }
  // 30 × 60 minutes, which is 30 hours, passes in one step while both tasks are unfinished.
  clock.move(30 * 60 * MINUTE);
  for (const [server, route] of statusRoutes) {
    const asked = await world.countRequests(server, route);
    // Asks for at least two further requests, because a single one may have been under way when
    // the clock jumped.
    const isAskedAgain = async () => (await world.countRequests(server, route)) > asked + 1;
    await vi.waitUntil(isAskedAgain, PATIENCE);
  }
  for (const { status } of cards) expect(await status()).toMatchObject({ status: 'pending' });
  await world.removeFaults();
  clock.move(10 * MINUTE);
  for (const { atRest, countOrders } of cards) {
    expect(await atRest()).toMatchObject({ status: 'success' });
    expect(await countOrders()).toBe(1);
  }
});

/** Copies a library that is in use. The files of its databases can't be copied singly. */
function copyLibrary(library: string) {
  const copy = `${library}-copy`;
  // Leaves out the databases and their companions, such as `app.db-wal` and `app.db-shm`. A write
  // between two of these copies would leave files that don't belong together.
  const filter = (path: string) => !/\.db(?:-\w+)?$/.test(path);
  cpSync(library, copy, { recursive: true, dereference: true, filter });
  for (const name of readdirSync(library).filter((file) => file.endsWith('.db'))) {
    const db = new DatabaseSync(join(library, name));
    // SQLite writes one consistent database, including changes that are still in the write-ahead
    // log. It refuses a target that already has content, so the filter above must have skipped the
    // file.
    db.prepare('VACUUM INTO ?').run(join(copy, name));
    db.close();
  }
  return copy;
}

test('an older copy of the library is put back: what was sent waits for the person', async () => {
  const { world, library, addCard } = application;
  const { press, isNotedAsSent, atRest, countOrders } = await addCard({
    imageModel: 'fal-nano-banana-pro',
  });
  // Taken after the project was saved but before the order, so the copy knows the card and nothing
  // of what is sent next.
  const copy = copyLibrary(library);
  const unfinished = { answer: { status: 'IN_PROGRESS' }, times: 1000 };
  await world.addFault('providers', FAL_STATUS, unfinished);
  press();
  await vi.waitUntil(isNotedAsSent, PATIENCE);
  await application.kill();
  // If the library is a link to the small disk, this removes only the link, and the copy then
  // becomes an ordinary folder in its place.
  rmSync(library, { recursive: true });
  cpSync(copy, library, { recursive: true });

  await application.start();
  expect(await atRest()).toMatchObject({ status: 'error', errorMessage: CHARGED });
  expect(await countOrders()).toBe(1);
});

test('who cancels a picture and closes at once does not pay for it', async () => {
  const { world, quit, addCard } = application;
  const { press, cancel } = await addCard({ imageModel: 'fal-nano-banana-pro' });
  // Fal cancels only tasks that wait, and only once it has said which task it is.
  await world.addFault('providers', FAL_STATUS, { answer: { status: 'IN_QUEUE' }, times: 1000 });
  // The answer that names the task takes two seconds, so the card is cancelled, and the
  // application told to close, before the id is known. `quit` therefore has to wait for that
  // answer and pass the cancellation on before it ends; `kill` would leave no time for it.
  await world.addFault('providers', 'POST /fal/queue/*endpoint', { delayMs: 2000 });
  const { length } = await world.orders();
  const cancelled = await world.cancellations();
  press();
  await vi.waitUntil(async () => (await world.orders()).length > length, PATIENCE);
  cancel();
  await quit();
  expect(await world.cancellations()).toBe(cancelled + 1);
});
