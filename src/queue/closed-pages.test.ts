/*
 * Plays random sessions in which cards are added, generated, and cut off by closed or killed
 * pages, and checks that no picture is paid twice, left waiting or lost. The variables up here act
 * as server and browser storage: they outlast a page, while openPage loads the app's modules anew.
 * Time moves through pass, on a faked clock. Each card has a prompt of its own, so a prompt that
 * stands twice in paid was paid twice.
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

const seeds = chooseSeeds('PAGES_TEST_PLAYS', 6);
const STEPS = 25;
/** One that the Morlavex account pays, which the page orders itself, and one with an own key. */
const MODELS = ['morlavex-nano-banana-2', 'fal-nano-banana-pro'];

const createPage = (): LoadedPage => ({
  session: new Map(),
  window: new EventTarget(),
  isGone: false,
});

/**
 * A holder rather than the page itself: installPages receives it once, and openPage then swaps the
 * page inside.
 */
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
let library = createLibrary();
/**
 * A first value only; play replaces all three from its seed, so that a seed brings the same
 * choices again.
 */
let { chance, between, pick } = createRandom(0);

/** Like the backend, refuses what is being made already, and lets nobody wait for longer than three seconds. */
async function orderWithOwnKey(wish: Wish) {
  // Only a picture still being made is refused. A second order after readyAt goes through and is
  // paid, which is what the test would catch.
  const isSame = ({ prompt, readyAt }: (typeof orders)[number]) =>
    prompt === wish.prompt && readyAt > Date.now();
  if (orders.some(isSame)) throw new Error(`A generation is ${ALREADY_RUNNING}.`);
  paid.push(wish.prompt);
  // An order of 10 seconds is answered after 3 as "pending", and the page must ask for its status
  // later. One of 2 seconds is answered as "success" at once when it is ready.
  const ms = between(500, 25_000);
  const now = Date.now();
  orders.push({ ...wish, generationStartedAt: new Date(now).toISOString(), readyAt: now + ms });
  await pause(Math.min(ms, 3000));
  return findStatus(wish);
}

function findStatus({ nodeId, jobId }: Pick<Wish, 'nodeId' | 'jobId'>) {
  // The newest order wins. A jobId picks that job's order; without one, the last order of the node
  // counts.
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
    // Counted before the wait, so a page that is killed meanwhile has still paid. Unlike the order
    // with an own key, nothing here refuses a repeated prompt.
    paid.push(String(body?.prompt));
    await pause(between(500, 25_000));
    return { data: [{ b64_json: 'iVBORw0KGgo=' }] };
  }
  if (path === '/api/workflows' && body) return library.saveProject(body);
  if (path === '/api/workflows/recent') return library.library.recent(5);
  // The prefix has 15 characters, so "/api/workflows/abc" loads "abc". The check for "recent" must
  // stay above, or it would be loaded as a project.
  if (path.startsWith('/api/workflows/')) return library.library.load(path.slice(15));
  if (path.startsWith('/api/assets/')) return { url: `/library/images/${paid.length}.png` };
  return { status: 'none' };
}

async function request(address: string, { body }: { body?: string } = {}) {
  // With a delay on the way there and another on the way back, a page can vanish before the
  // backend acts, or after it has acted but before the answer arrives.
  await pause(between(1, 40));
  const { pathname } = new URL(address, 'http://127.0.0.1');
  // A failure becomes a value here, so that it too travels back with a delay, as a 409 with its
  // message and code.
  const found = await answer(pathname, body ? JSON.parse(body) : undefined).catch((error) => error);
  await pause(between(1, 40));
  return found instanceof Error
    ? Response.json(
        { error: found.message, code: (found as { code?: string }).code },
        { status: 409 },
      )
    : Response.json(found);
}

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
    navigator: { onLine: true },
    fetch: request,
  };
  for (const [name, value] of Object.entries(globals)) vi.stubGlobal(name, value);
}

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Loads the modules anew, and opens the last project. */
async function openPage() {
  const page = createPage();
  running.page = page;
  // The new page must be in place before the imports below run. The reset gives them fresh stores,
  // as a reload does.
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
  const queue = await import('./index.ts');
  project.watch();
  canvas.subscribe((state, before) => {
    // Waits for a timer, so that resuming begins after the notice of the opened project has gone
    // round.
    if (state.openings !== before.openings) setTimeout(queue.resumeGenerations);
  });
  project.switchAccount('ada');
  await pass(1500);
  return { page, canvas, generateNodes: queue.generateNodes };
}

async function play(seed: number) {
  ({ chance, between, pick } = createRandom(seed));
  library = createLibrary();
  paid = [];
  orders = [];
  stored.clear();
  // Must be there before the first page loads, since the provider store recalls its entries from
  // this key when it is created.
  stored.set('apiProviders_status', JSON.stringify({ fal: { status: 'valid' } }));
  let cards = 0;
  let lost = 0;
  let tab = await openPage();

  const add = () => {
    cards += 1;
    const order = {
      prompt: `fox ${cards}`,
      imageModel: pick(MODELS),
      aspectRatio: '1:1',
      resolution: '1K',
    };
    tab.canvas.edit({ kind: 'add', nodes: [makeNode(`card ${cards}`, 'Image', order)] });
  };
  /** The next page is the same tab, loaded again, or another one that has waited for this. */
  const leave = async (isKilled: boolean) => {
    const { length } = tab.canvas.getState().nodes;
    // A closed page can still save on this event; a killed one gets no such chance. That is why
    // cards missing after a kill aren't counted as lost.
    if (!isKilled) tab.page.window.dispatchEvent(new Event('pagehide'));
    // Lets the work that pagehide has started get under way before the page counts as gone.
    await pass(0);
    tab.page.isGone = true;
    tab = await openPage();
    if (!isKilled) lost += length - tab.canvas.getState().nodes.length;
  };
  const steps: Record<string, () => unknown> = {
    add,
    /** Nobody generates a card that shows a result, an error or that it is being made. */
    generate() {
      const node = pick(tab.canvas.getState().nodes.filter(({ status }) => status === 'idle'));
      if (node) tab.generateNodes([node.id]);
    },
    close: () => leave(false),
    kill: () => leave(true),
  };

  for (let card = 0; card < 3; card += 1) add();
  await pass(6000);
  for (let step = 0; step < STEPS; step += 1) {
    await steps[pick(chance(0.6) ? ['generate', 'add'] : Object.keys(steps))]!();
    // From no wait at all to longer than the slowest picture, which takes 25 seconds, so the next
    // step can meet an order that is barely sent, in the making or done.
    await pass(pick([0, 30, 300, 1000, 8000, 40_000]));
  }
  // Longer than any picture takes, so a card that is still at work afterwards is stuck.
  await pass(60_000);
  const waiting = tab.canvas
    .getState()
    .nodes.filter(isNodeAtWork)
    .map(({ prompt }) => prompt);
  // Ends the last page and its timers, so that it can't pay into the next play's list.
  tab.page.isGone = true;
  vi.clearAllTimers();
  return { prompts: paid, waiting, lost };
}

test(
  'whatever is ordered, and however often the page is closed and opened, each picture is paid once',
  async () => {
    prepareBrowser();
    for (const seed of seeds) {
      const { prompts, ...left } = await play(seed);
      // A play that ordered next to nothing would pass the comparison below without proving
      // anything.
      expect(prompts.length).toBeGreaterThan(1);
      // Keeps the repeats: "fox 1", "fox 2", "fox 1" leaves one "fox 1".
      const twice = prompts.filter((prompt, index) => prompts.indexOf(prompt) !== index);
      // The seed is on both sides so that a failure shows which play to repeat.
      expect({ seed, twice, ...left }).toEqual({ seed, twice: [], waiting: [], lost: 0 });
    }
  },
  60_000 + seeds.length * 10_000,
);
