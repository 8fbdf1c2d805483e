/*
 * Plays random sessions in which several tabs share one account, and checks that no prompt is paid
 * twice and no card stays at work. Each tab has its own copy of the app's modules, while locks,
 * channels, storage and the backend are fakes that all tabs share. As there is one set of globals,
 * `running.page` tells the fakes whose code is running, so it must be set before a tab does
 * anything. A seed decides the course of a play, and `pass` moves its time on.
 */
import { expect, test, vi } from 'vitest';
import { ALREADY_RUNNING } from '../../shared/generation-answers.ts';
import type { ProjectAccount } from '../../shared/library-documents.ts';
import { pause } from '../../shared/pause.ts';
import { isNodeAtWork } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { chooseSeeds, createRandom } from '../../tests/kit/random.ts';
import { installPages, type LoadedPage } from '../../tests/kit/several-pages.ts';
import { createLibrary } from '../workflow/testing.ts';

const seeds = chooseSeeds('TABS_TEST_PLAYS', 4);
const STEPS = 25;
/** One that the Morlavex account pays, which the page orders itself, and one with an own key. */
const MODELS = ['morlavex-nano-banana-2', 'fal-nano-banana-pro'];

/**
 * The session storage is handed in, because a reloaded tab keeps its own and a duplicated one
 * starts with a copy.
 */
const createPage = (session = new Map<string, string>()): LoadedPage => ({
  session,
  window: new EventTarget(),
  isGone: false,
});

const running = { page: createPage() };
const stored = new Map<string, string>();
/** The prompts of all pictures that were paid. */
let paid: string[] = [];

interface Wish {
  nodeId: string;
  jobId?: string;
  prompt: string;
  imageModel: string;
}
/** What was ordered with the own key. */
let orders: (Wish & { generationStartedAt: string; readyAt: number })[] = [];
/**
 * The library and the random functions are replaced at the start of each play, so the fakes have
 * to read these variables at the time of use.
 */
let library = createLibrary();
let { chance, between, pick } = createRandom(0);

/** Locks as browsers have them: a closed page holds none. */
const held = new Map<string, LoadedPage>();
/**
 * A killed page never releases its locks. Its entry may stay in the map, but counts as free once
 * the page is gone.
 */
const isHeld = (name: string) => held.get(name)?.isGone === false;
const locks = {
  async request(name: string, ...given: unknown[]) {
    const { page } = running;
    const work = given.at(-1) as (lock: object | null) => unknown;
    // The options may be left out. Then this is the callback itself, which has no `ifAvailable`,
    // so the request waits.
    const [options] = given as [{ ifAvailable?: boolean }];
    do {
      await pause(1);
      if (isHeld(name) && options.ifAvailable) return work(null);
    } while (isHeld(name));
    // Nothing is awaited between the last check and this line, so two pages can't both take the
    // lock.
    held.set(name, page);
    try {
      return await work({ name });
    } finally {
      // Work of a closed page may end after another page has taken the lock, which must then stay.
      if (held.get(name) === page) held.delete(name);
    }
  },
  async query() {
    await pause(1);
    return { held: [...held.keys()].filter(isHeld).map((name) => ({ name })) };
  },
};

const channels = new Set<Channel>();
class Channel extends EventTarget {
  name: string;
  /**
   * A channel belongs to the page that was running when it was made.
   */
  page = running.page;
  constructor(name: string) {
    super();
    this.name = name;
    channels.add(this);
  }
  postMessage(data: unknown) {
    const sender = running.page;
    for (const channel of channels) {
      if (channel === this || channel.name !== this.name) continue;
      // The delivery is scheduled with the receiver as the running page. The sender is put back
      // after the loop, because its own code goes on from there.
      running.page = channel.page;
      setTimeout(() => channel.dispatchEvent(new MessageEvent('message', { data })), 2);
    }
    running.page = sender;
  }
  close() {
    channels.delete(this);
  }
}

/** Like the backend, refuses what is being made already, and lets nobody wait for longer than three seconds. */
async function orderWithOwnKey(wish: Wish) {
  const isSame = ({ prompt, readyAt }: (typeof orders)[number]) =>
    prompt === wish.prompt && readyAt > Date.now();
  if (orders.some(isSame)) throw new Error(`A generation is ${ALREADY_RUNNING}.`);
  // Counted before the wait, so a picture is paid even if the page that ordered it closes
  // meanwhile.
  paid.push(wish.prompt);
  const ms = between(500, 25_000);
  const now = Date.now();
  orders.push({ ...wish, generationStartedAt: new Date(now).toISOString(), readyAt: now + ms });
  // An order that takes 500 ms is answered with its picture. One that takes 25,000 ms is answered
  // as pending after 3000, and the page has to ask for its status later.
  await pause(Math.min(ms, 3000));
  return findStatus(wish);
}

function findStatus({ nodeId, jobId }: Pick<Wish, 'nodeId' | 'jobId'>) {
  // A node may have been ordered several times, so the latest order counts. A job id, if given, is
  // more exact than the node.
  const order = orders.findLast((one) => (jobId ? one.jobId === jobId : one.nodeId === nodeId));
  if (!order) return { status: 'none' };
  const { prompt, imageModel: model, generationStartedAt, readyAt } = order;
  const common = { prompt, model, generationStartedAt };
  return readyAt > Date.now()
    ? { status: 'pending', ...common }
    : { status: 'success', resultUrl: `/library/images/${order.jobId}.png`, ...common };
}

/** The backend of the page, and the gateway that draws the pictures. */
async function answer(path: string, body: Record<string, unknown> | undefined) {
  if (path === '/api/generate-image') return orderWithOwnKey(body as never);
  if (path === '/api/generation-statuses') return (body as { nodes: Wish[] }).nodes.map(findStatus);
  if (path.endsWith('/images/generations')) {
    // Unlike orders with the own key, these are neither refused when repeated nor found by a
    // status request. Only the tabs themselves can keep them from being paid twice.
    paid.push(String(body?.prompt));
    await pause(between(500, 25_000));
    return { data: [{ b64_json: 'iVBORw0KGgo=' }] };
  }
  if (path === '/api/workflows' && body) return library.saveProject(body);
  // Has to come before the next line, whose prefix matches this path too.
  if (path === '/api/workflows/recent') return library.library.recent(5);
  if (path.startsWith('/api/workflows/')) return library.library.load(path.slice(15));
  if (path.startsWith('/api/assets/')) return { url: `/library/images/${paid.length}.png` };
  return { status: 'none' };
}

async function request(address: string, { body }: { body?: string } = {}) {
  // Random delays both ways let requests of different tabs overtake each other.
  await pause(between(1, 40));
  const { pathname } = new URL(address, 'http://127.0.0.1');
  // An error is kept as a value, so that it also takes the way back and arrives as an answer with
  // status 409.
  const found = await answer(pathname, body ? JSON.parse(body) : undefined).catch((error) => error);
  await pause(between(1, 40));
  return found instanceof Error
    ? Response.json(
        { error: found.message, code: (found as { code?: string }).code },
        { status: 409 },
      )
    : Response.json(found);
}

// Resetting the modules doesn't remove these mocks, so they hold in every tab.
vi.mock('../ui/alerts.tsx', () => ({ showNote: () => () => {}, showAlert() {} }));
vi.mock('../ui/sounds/ui-cues.ts', () => ({ playSuccessCue() {} }));
vi.mock('../generation/measure-results.ts', () => ({
  createResultMeasurement: () => async () => {},
  createVideoMeasurement: () => async () => {},
}));

function prepareBrowser() {
  for (const level of ['error', 'warn', 'debug', 'log'] as const) {
    vi.spyOn(console, level).mockReturnValue();
  }
  installPages(running, stored);
  const globals = {
    document: { visibilityState: 'visible', addEventListener() {}, querySelector: () => null },
    location: new URL('http://127.0.0.1'),
    navigator: { onLine: true, locks },
    BroadcastChannel: Channel,
    fetch: request,
  };
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Loads the modules anew, as each tab does, and opens the last project. */
async function openTab(page = createPage()) {
  running.page = page;
  // Without this, the imports below would return the modules of the previous tab, and both tabs
  // would share one canvas and queue.
  vi.resetModules();
  const { setBrowserAccount } = await import('../backend/browser/account.ts');
  const ada: ProjectAccount = { id: 'ada', email: '', displayName: '', photoURL: '' };
  setBrowserAccount({
    current: () => ada,
    known: () => [],
    idToken: async () => 'token',
    ensureManagedProvider: async () => {},
  });
  const { prepareManagedSession } = await import('../backend/browser/managed-session.ts');
  const credentials = { media: { apiKey: 'key' } };
  const gateway = { baseUrl: 'http://127.0.0.1', userId: 'ada' };
  prepareManagedSession()({ managedProvider: { ...gateway, status: 'ready', credentials } });
  await import('../backend/browser/index.ts');
  const { canvas } = await import('../document/store.ts');
  const { project } = await import('../workflow/index.ts');
  const { followOtherTabs } = await import('../workflow/other-tabs.ts');
  const queue = await import('./index.ts');

  /** Lets the person do something in this tab. */
  const act = (work: () => unknown) => {
    running.page = page;
    return work();
  };
  act(() => {
    project.watch();
    followOtherTabs();
    queue.followClosedTabs();
    // Subscribed before the account is switched, so that the first opening is noticed too. The
    // timer lets the change of state finish before generations are resumed.
    canvas.subscribe((state, before) => {
      if (state.openings !== before.openings) setTimeout(queue.resumeGenerations);
    });
    project.switchAccount('ada');
  });
  await pass(1500);
  return { page, canvas, project, act, generateNodes: queue.generateNodes };
}

type Tab = Awaited<ReturnType<typeof openTab>>;

async function play(seed: number) {
  // Everything the tabs share starts afresh, so that a play depends on its seed and not on the
  // plays before it.
  ({ chance, between, pick } = createRandom(seed));
  library = createLibrary();
  paid = [];
  orders = [];
  for (const kept of [stored, held, channels]) kept.clear();
  stored.set('apiProviders_status', JSON.stringify({ fal: { status: 'valid' } }));
  let cards = 0;
  let front: Tab | undefined;

  const show = (tab: Tab) => {
    if (front !== tab) tab.act(() => tab.page.window.dispatchEvent(new Event('focus')));
    front = tab;
  };
  const add = (tab: Tab) => {
    // The number makes each prompt unique, so a prompt that was paid twice means a card that was
    // paid twice.
    cards += 1;
    const order = {
      prompt: `fox ${cards}`,
      imageModel: pick(MODELS),
      aspectRatio: '1:1',
      resolution: '1K',
    };
    const nodes = [makeNode(`card ${cards}`, 'Image', order)];
    show(tab);
    tab.act(() => tab.canvas.edit({ kind: 'add', nodes }));
  };
  /** Nobody generates a card that shows a result, an error or that it is being made. */
  const generate = (tab: Tab, id?: string) => {
    show(tab);
    // Each tab knows just its own canvas: a card may still be idle here although another tab has
    // ordered it.
    const idle = tab.canvas.getState().nodes.filter(({ status }) => status === 'idle');
    const node = id ? idle.find((one) => one.id === id) : pick(idle);
    if (node && !tab.project.store.getState().trouble) tab.act(() => tab.generateNodes([node.id]));
    return node?.id;
  };

  const tabs = [await openTab()];
  for (let card = 0; card < 3; card += 1) add(tabs[0]!);
  // Gives the first tab time to save its three cards before the second one opens the project.
  await pass(6000);
  tabs.push(await openTab());

  const end = (tab: Tab, isKilled: boolean) => {
    if (!isKilled) tab.act(() => tab.page.window.dispatchEvent(new Event('pagehide')));
    tabs.splice(tabs.indexOf(tab), 1);
    // Lets the handlers of `pagehide` run before the page counts as gone. A killed page gets no
    // such event, so it can't tidy up.
    return pass(0).then(() => {
      tab.page.isGone = true;
      for (const channel of channels) if (channel.page === tab.page) channel.close();
    });
  };
  const steps: Record<string, (tab: Tab) => unknown> = {
    add,
    generate: (tab) => generate(tab),
    async generateInBoth(tab) {
      const id = generate(tab);
      // Either at once or 300 ms later, when the first order may still be under way. The same tab
      // can be picked again.
      await pass(pick([0, 300]));
      if (id) generate(pick(tabs), id);
    },
    async reload(tab) {
      await end(tab, false);
      tabs.push(await openTab(createPage(tab.page.session)));
    },
    async kill(tab) {
      await end(tab, true);
      tabs.push(await openTab(createPage(tab.page.session)));
    },
    async close(tab) {
      // One tab has to remain, since every step picks one.
      if (tabs.length > 1) await end(tab, false);
    },
    async duplicate(tab) {
      if (tabs.length < 4) tabs.push(await openTab(createPage(new Map(tab.page.session))));
    },
  };
  for (let step = 0; step < STEPS; step += 1) {
    // The other choice is among all seven steps, these three included.
    const usual = ['generate', 'generateInBoth', 'add'];
    await steps[pick(chance(0.6) ? usual : Object.keys(steps))]!(pick(tabs));
    // The waits are both shorter and longer than a generation, which takes up to 25 seconds, so
    // tabs also close in the middle of one.
    await pass(pick([0, 30, 300, 1000, 8000, 40_000]));
  }
  // Longer than any generation takes, so a card that is still at work now would wait forever.
  await pass(60_000);
  const waiting = tabs
    .flatMap(({ canvas }) => canvas.getState().nodes)
    .filter(isNodeAtWork)
    .map(({ prompt }) => prompt);
  // Goes through a copy, because ending a tab removes it from the list.
  for (const tab of [...tabs]) await end(tab, true);
  vi.clearAllTimers();
  return { prompts: paid, waiting };
}

test(
  'whatever several tabs order, reload and close, each picture is paid once',
  async () => {
    prepareBrowser();
    for (const seed of seeds) {
      const { prompts, waiting } = await play(seed);
      // A play in which hardly anything was ordered would prove nothing.
      expect(prompts.length).toBeGreaterThan(1);
      // Keeps each repeated prompt after its first place: of fox 1, fox 2, fox 1 it keeps the
      // last.
      const twice = prompts.filter((prompt, index) => prompts.indexOf(prompt) !== index);
      // The seed is compared along with the rest so that a failure shows which play to repeat.
      expect({ seed, twice, waiting }).toEqual({ seed, twice: [], waiting: [] });
    }
  },
  60_000 + seeds.length * 10_000,
);
