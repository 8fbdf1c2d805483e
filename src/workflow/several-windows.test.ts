/*
 * Plays random sessions in up to four windows that share one library and one browser storage, and
 * checks that the words and results still wanted at the end are in some stored project. Each play
 * is driven by a seed, runs on fake time, and keeps its own record of what was written beside the
 * real canvases. All windows live in one JavaScript environment, so `running.page` says whose turn
 * it is, and work for a window goes through `letDo`, which sets it. After the steps, the windows
 * are closed and fresh ones open and save all projects, so that leftover drafts get into the
 * library before the comparison.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../shared/pause.ts';
import type { WorkflowNode } from '../../shared/workflow-node.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { chooseSeeds, createRandom } from '../../tests/kit/random.ts';
import { installPages, type LoadedPage } from '../../tests/kit/several-pages.ts';
import * as browserDrafts from '../backend/browser/drafts.ts';
import type { CanvasChange, CanvasDocument } from '../document/document.ts';
import { addImageResults } from '../document/results/image-results.ts';
import { createCanvas } from '../document/store.ts';
import { createProject } from './project.ts';
import type { ProjectLibrary } from './project-library.ts';
import { createLibrary } from './testing.ts';

const seeds = chooseSeeds('WINDOWS_TEST_PLAYS', 25);
const STEPS = 40;
/** Words are kept after this time, however their window ends. */
const KEPT_AFTER_MS = 400;

/** One load of the page, in a tab or in the desktop application, whose `tabId` is empty. */
interface Page extends LoadedPage {
  tabId: string;
  isNew: boolean;
}

const createPage = (tabId: string, session = new Map<string, string>(), isNew = true): Page => ({
  tabId,
  isNew,
  session,
  window: new EventTarget(),
  isGone: false,
});

const running = { page: createPage('') };
let tabs: Page[] = [];
const stored = new Map<string, string>();

// The getters read `running.page` at each access. Plain values would tie the mocked tab to
// whichever page was current when the module was first loaded.
vi.mock('../backend/browser/tab.ts', () => ({
  tab: {
    get id() {
      return running.page.tabId;
    },
    get isNew() {
      return running.page.isNew;
    },
  },
  findOtherTabs: async () => {
    const others = new Set(tabs.filter((tab) => tab !== running.page).map(({ tabId }) => tabId));
    return others;
  },
}));

beforeEach(() => {
  for (const level of ['error', 'warn'] as const) vi.spyOn(console, level).mockReturnValue();
  installPages(running, stored);
});

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/** Lets a page do something, and waits until it is done. */
async function letDo<Result>(page: Page, work: () => Result | Promise<Result>) {
  running.page = page;
  // The work starts from a timer, and fake time stands still unless it is advanced. Waiting for
  // `done` alone would hang, so the loop below moves time on by 10 ms until the work has ended.
  const done = new Promise<Result>((end) => setTimeout(async () => end(await work())));
  let isDone = false;
  done.then(() => {
    isDone = true;
  });
  while (!isDone) await pass(10);
  return done;
}

type Library = ReturnType<typeof createLibrary>;

/** The library as a page reaches it: answers take a while, and never come to a page that has gone. */
function reach({ tabId }: Page, { library, saveProject }: Library): ProjectLibrary {
  // The library has finished its work before the 15 ms begin. A page that ends in between has its
  // project stored without hearing of it.
  async function answer<Answer>(work: Promise<Answer>) {
    const found = await work;
    await pause(15);
    return found;
  }
  const reached: ProjectLibrary = {
    ...library,
    save: (project) => answer(library.save(structuredClone(project))),
    load: (id) => answer(library.load(id)),
  };
  // A window with an empty `tabId` uses the drafts of the test library. Tabs use the real browser
  // drafts, which end up in the storage that they share.
  if (!tabId) return reached;
  return {
    ...reached,
    async save(project) {
      const saved = await answer(saveProject(structuredClone(project)));
      // Runs only after the answer has arrived, so a tab that goes before that leaves its draft
      // behind, although the project was saved.
      browserDrafts.removeSavedDraft(saved.id, project.opening as never, saved.revision);
      return saved;
    },
    appendDraft: async (change) => browserDrafts.appendDraft(change),
    readDraft: browserDrafts.readDraft,
    readUnsaved: browserDrafts.readUnsavedDrafts,
    discardDraft: async (...draft) => browserDrafts.discardDraft(...draft),
  };
}

async function openWindow(page: Page, library: Library) {
  const canvas = createCanvas();
  const project = createProject(canvas, reach(page, library));
  if (page.tabId) tabs.push(page);
  await letDo(page, async () => {
    project.watch();
    await project.switchAccount('ada');
  });
  return { page, canvas, project };
}

type Window = Awaited<ReturnType<typeof openWindow>>;

/** The words and results of a canvas. */
const contentOf = ({
  title,
  nodes,
  groups,
}: Pick<CanvasDocument, 'title' | 'nodes' | 'groups'>) => {
  const texts = nodes.map(({ prompt, title, resultUrl, resultUrls }) => [
    prompt,
    title,
    resultUrl,
    resultUrls,
  ]);
  // Finds the names in the serialized text, wherever they are. A card with the prompt `word3` and
  // the result `/library/result7.png` gives `word3` and `result7`.
  return new Set(JSON.stringify([title, groups, texts]).match(/\b(?:word|result)\d+/g));
};

test.each([
  { name: 'in cards of their own', isShared: false },
  { name: 'in the same cards', isShared: true },
])(
  'whatever several windows write and make $name is there in the end',
  async ({ isShared }) => {
    // The seed is on both sides of each comparison, so a failure shows which play to repeat.
    // Conflict questions are allowed only when the windows share cards.
    for (const seed of seeds) {
      const { lost, questions } = await play(seed, isShared);
      expect({ seed, lost }).toEqual({ seed, lost: [] });
      if (!isShared) expect({ seed, questions }).toEqual({ seed, questions: 0 });
    }
  },
  10_000 + seeds.length * 1000,
);

async function play(seed: number, isShared: boolean) {
  const { chance, pick } = createRandom(seed);
  const library = createLibrary();
  const { projects } = library;
  stored.clear();
  tabs = [];
  /** When each word was written, or result received, that nobody has replaced or deleted since. */
  const wanted = new Map<string, number>();
  // Maps a card to the id of its tab rather than to its window, so a reloaded tab still finds its
  // own cards.
  const owners = new Map<string, string>();
  let count = 0;
  let questions = 0;

  const first = await openWindow(createPage('tab 1'), library);
  const windows = [first];

  const nodesOf = ({ canvas, page }: Window) =>
    canvas.getState().nodes.filter(({ id }) => isShared || owners.get(id) === page.tabId);

  // Compares the canvas before and after, so the record follows what the edit really did. If
  // `word5` replaces `word2`, only `word5` is wanted. Undoing that brings `word2` back, but it
  // isn't wanted again, since an undo passes no name.
  function edit({ page, canvas }: Window, change: CanvasChange | undefined, name?: string) {
    return letDo(page, () => {
      const before = contentOf(canvas.getState());
      if (change) canvas.edit(change);
      else canvas.undo();
      const after = contentOf(canvas.getState());
      for (const word of before) if (!after.has(word)) wanted.delete(word);
      if (name && after.has(name)) wanted.set(name, Date.now());
    });
  }

  // Words, results and duplicated tabs draw on the same counter, so no number is used twice. The
  // first three cards take 1 to 3, which keeps later tabs apart from `tab 1` and `tab 2`.
  const newWord = () => `word${++count}`;
  const add = (own: Window) => {
    const word = newWord();
    owners.set(`card of ${word}`, own.page.tabId);
    const node = makeNode(`card of ${word}`, 'Image', { prompt: word });
    return edit(own, { kind: 'add', nodes: [node] }, word);
  };
  const patch = (
    own: Window,
    change: (node: WorkflowNode) => Partial<WorkflowNode>,
    word?: string,
  ) => {
    // Without a card to choose from, the step does nothing.
    const node = pick(nodesOf(own));
    return node && edit(own, { kind: 'patch', id: node.id, patch: change(node) }, word);
  };

  async function answer({ page, project }: Window) {
    if (project.store.getState().trouble?.kind !== 'changed-elsewhere') return;
    questions += 1;
    await letDo(page, () => project.resolveConflict('copy'));
  }

  async function end(own: Window, isKilled: boolean) {
    windows.splice(windows.indexOf(own), 1);
    if (isKilled) {
      // A killed window gets no `pagehide`, so the newest words may be lost. One written 300 ms
      // ago is no longer expected, while one from 1000 ms ago must survive. This applies to young
      // words from all windows.
      for (const [word, at] of wanted) if (Date.now() - at < KEPT_AFTER_MS) wanted.delete(word);
    } else await letDo(own.page, () => void own.page.window.dispatchEvent(new Event('pagehide')));
    // Set after `pagehide` was handled, since the page must still be able to write its last
    // changes then.
    own.page.isGone = true;
    tabs = tabs.filter((tab) => tab !== own.page);
  }

  async function start(page: Page) {
    const next = await openWindow(page, library);
    windows.push(next);
    return next;
  }
  // Loads the same tab again: it keeps its id and the very same session storage, and isn't new.
  const again = ({ tabId, session }: Page) => start(createPage(tabId, session, false));

  const steps: Record<string, (own: Window) => unknown> = {
    add,
    write(own) {
      const prompt = newWord();
      return patch(own, () => ({ prompt }), prompt);
    },
    name(own) {
      const title = newWord();
      return patch(own, () => ({ title }), title);
    },
    move: (own) => patch(own, ({ x }) => ({ x: x + 10 })),
    connect(own) {
      const nodes = nodesOf(own);
      const [parent] = nodes;
      // The first card becomes the parent of the chosen one. If the chosen card is the first
      // itself, the patch is empty, so that no card becomes its own parent.
      return patch(own, ({ id }) => (parent && id !== parent.id ? { parentIds: [parent.id] } : {}));
    },
    remove(own) {
      // Takes the second card, so this step never removes a window's last one.
      const node = nodesOf(own)[1];
      return node && edit(own, { kind: 'remove', ids: [node.id] });
    },
    undo: (own) => edit(own, undefined),
    async generate({ page, canvas }) {
      const { id } = pick(nodesOf({ page, canvas } as Window)) ?? {};
      const result = `result${++count}`;
      if (!id) return;
      await letDo(page, () => {
        canvas.changeWithoutUndo({
          kind: 'patch',
          id,
          patch: { status: 'loading', generationJobId: result },
        });
        // The result comes two seconds later, when the card may have been deleted or another
        // project opened. It is wanted only from the moment it is put on the card.
        setTimeout(() => {
          if (!canvas.getNode(id)) return;
          const made = (node: WorkflowNode) =>
            addImageResults(node, [`/library/${result}.png`], {});
          canvas.changeWithoutUndo({
            kind: 'patch',
            id,
            patch: (node) => ({ ...made(node), status: 'success', generationJobId: undefined }),
          });
          wanted.set(result, Date.now());
        }, 2000);
      });
    },
    // The save is started but not waited for, so the following steps can fall into the middle of
    // it. `front` and `open` do the same.
    save: ({ page, project }) => letDo(page, () => void project.save()),
    front: ({ page, project }) => letDo(page, () => void project.loadNewerVersion()),
    async open({ page, project }) {
      const id = pick([...projects.keys()]);
      if (id) await letDo(page, () => void project.open(id));
    },
    async reload(own) {
      const { workflowId } = own.canvas.getState();
      await end(own, false);
      const next = await again(own.page);
      // An orderly reload has to come back to the project that was open. After a kill, this isn't
      // demanded.
      if (workflowId)
        expect({ seed, id: next.canvas.getState().workflowId }).toEqual({ seed, id: workflowId });
    },
    async kill(own) {
      await end(own, true);
      await again(own.page);
    },
    async close(own) {
      // One window has to stay, since the next step picks from the list.
      if (windows.length > 1) await end(own, false);
    },
    async duplicate({ page }) {
      // The new tab gets a copy of the session storage, as when a browser duplicates a tab. From
      // then on, each has its own.
      if (page.tabId && windows.length < 4)
        await start(createPage(`tab ${++count}`, new Map(page.session), false));
    },
    away: () => pass(60_000),
  };
  // `write` is listed twice to come up more often. With even picks it makes up 0.6 × 2/8 + 0.4 ×
  // 1/16, or 17.5 percent of the steps, against 2.5 percent for `kill`.
  const usual = ['add', 'write', 'write', 'name', 'move', 'generate', 'save', 'front'];

  for (let card = 0; card < 3; card += 1) await add(first);
  await letDo(first.page, () => first.project.save());
  await start(createPage(chance(0.5) ? '' : 'tab 2'));
  for (let step = 0; step < STEPS; step += 1) {
    await steps[pick(chance(0.6) ? usual : Object.keys(steps))]!(pick(windows));
    // The short pauses let the next step begin while library calls are still running. The longest
    // one is enough for a generation to finish.
    await pass(pick([0, 10, 300, 1000, 6000]));
  }

  await pass(10_000);
  // Goes through a copy, because `end` takes each window out of the list.
  for (const own of [...windows]) {
    await answer(own);
    await end(own, false);
  }
  // Closed tabs may have left several drafts, which come back one after the other.
  for (const tabId of ['', 'last', 'last', 'last', 'last']) {
    const own = await start(createPage(tabId));
    // The ids are copied first, since answering a question or saving can add projects to the map
    // during the loop.
    for (const id of [...projects.keys()]) {
      await letDo(own.page, () => own.project.open(id));
      await answer(own);
      await letDo(own.page, () => own.project.save());
    }
    await end(own, false);
  }
  // Timers that are left over would otherwise run during the play of the next seed.
  vi.clearAllTimers();
  const found = new Set(
    [...projects.values()].flatMap((project) => [...contentOf(project as never)]),
  );
  // It doesn't matter which project holds a word, so one that ended up in a copy counts as kept.
  return { lost: [...wanted.keys()].filter((word) => !found.has(word)), questions };
}
