/*
 * These tests drive a project through a canvas and a library kept in memory, the way a window
 * would: draw, save, open, sign in and out. A restart, a crash or a second window is simply
 * another window opened on the same library, so whatever it shows must have come through that
 * library. Time is faked, so drafts, autosaves and slow answers happen only when a test moves the
 * clock. Failing or slow libraries are made by replacing single functions. For steps that overlap,
 * the call is started without waiting, the clock is moved, and only then is the result awaited.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { createCanvas } from '../document/store.ts';
import { getLastModelForType, rememberLastModelForType } from '../models/model-memory.ts';
import { createProject } from './project.ts';
import type { ProjectLibrary } from './project-library.ts';
import { createLibrary } from './testing.ts';

/**
 * The delay comes before the reading, so the answer holds what is stored when the 800 ms are over,
 * not what was there when loading began.
 */
const slowToLoad = (library: ProjectLibrary): ProjectLibrary => ({
  ...library,
  load: (id) => later(800).then(() => library.load(id)),
});

/** A page with this library. Opening a second one is like a restart. */
function openWindow(library: ProjectLibrary, tell?: (sentence: string) => void) {
  // Each window gets a canvas of its own, and nothing is signed in or watched yet. A test that
  // needs drafts or autosaves while somebody draws has to call `watch` itself.
  const canvas = createCanvas();
  const project = createProject(canvas, library, tell);
  const draw = (id: string) => canvas.edit({ kind: 'add', nodes: [makeNode(id)] });
  const shown = () => canvas.getState().nodes.map(({ id }) => id);
  return { canvas, project, draw, shown };
}

/**
 * It is async, so that the failure arrives as a rejected promise, as from a real library, and not
 * as an exception in the middle of the call.
 */
const full = async () => {
  throw new Failure('No space left.');
};
/**
 * Under the fake clock this ends only when a test advances the timers. Awaiting it directly, or a
 * call that depends on it, would hang the test.
 */
const later = (ms: number) => new Promise((done) => setTimeout(done, ms));

// The stub of `window` is a bare event target, which is enough for the pointer events that a test
// sends. Expected failures would otherwise fill the output through the console.
beforeEach(() => {
  vi.stubGlobal('window', new EventTarget());
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
});

// Neither the project nor a draft can be stored here, so signing out has to ask. The same window
// is asked twice: a refusal must leave everything in place for the second attempt.
test('an account signs out with changes that are kept nowhere only when told so', async () => {
  const { library, nth } = createLibrary();
  // The draft fails only after 500 ms, so the question can't be there at once.
  const slowlyFull = () => later(500).then(full);
  const { project, draw, shown } = openWindow({
    ...library,
    save: full,
    appendDraft: slowlyFull,
  });
  await project.switchAccount('ada');
  draw('a');
  const answer = async (isAccepted: boolean) => {
    // This isn't awaited yet, because it ends only after the question is answered. The 2000 ms
    // below leave time for the slow draft to fail, and then the answer is given through the store.
    const leaving = project.prepareSignOut();
    await vi.advanceTimersByTimeAsync(2000);
    project.store.getState().decideOnLoss?.(isAccepted);
    return leaving;
  };
  expect(await answer(false)).toBe(false);
  expect(shown()).toEqual(['a']);
  // An empty object matches a trouble of either kind, but not `undefined`. The check is that there
  // is one, not which.
  expect(project.store.getState()).toMatchObject({ accountId: 'ada', trouble: {}, isKept: false });
  expect(await answer(true)).toBe(true);
  expect(shown()).toEqual([]);

  // With a library that works nobody answers a question, so a sign-out that asked one would hang
  // here. The window before has stored nothing, which is why "b" is in the first project.
  const { project: sound, draw: drawSoundly } = openWindow(library);
  await sound.switchAccount('ada');
  drawSoundly('b');
  expect(await sound.prepareSignOut()).toBe(true);
  expect(nth(1).nodes).toMatchObject([{ id: 'b' }]);
});

// In both cases "b" is drawn while "a" is still on its way. The window must keep "b", and the
// person must be told where "a" went: to the list if it was saved, or back at a later start if it
// was only a draft.
test.each([
  { last: 'a saved project', isSaved: true, told: 'in the list of projects' },
  { last: 'a canvas that was never saved', isSaved: false, told: 'comes back' },
])('what is drawn before $last is open stays, and so does the other', async (situation) => {
  const { library, projects } = createLibrary();
  const before = openWindow(library);
  await before.project.switchAccount('ada');
  before.project.watch();
  before.draw('a');
  if (situation.isSaved) await before.project.save();
  // Enough time for the watched canvas to be written to a draft, which is all that remains of "a"
  // when it wasn't saved.
  await vi.advanceTimersByTimeAsync(400);

  // The drafts are slow as well. Otherwise the unsaved "a" would be there before anything could be
  // drawn, and the second case would test nothing.
  const readUnsaved = () => later(800).then(library.readUnsaved);
  const tell = vi.fn();
  const { project, draw, shown } = openWindow({ ...slowToLoad(library), readUnsaved }, tell);
  project.watch();
  // Not awaited, so that the next line draws while the account's canvas is still loading.
  const starting = project.switchAccount('ada');
  draw('b');
  await vi.advanceTimersByTimeAsync(4000);
  await starting;
  expect(shown()).toEqual(['b']);
  // Comparing the whole list of calls also makes sure that nothing else was told.
  expect(tell.mock.calls).toEqual([[expect.stringContaining(situation.told)]]);
  await project.save();

  const next = openWindow(library);
  await next.project.switchAccount('ada');
  // A saved "a" stays in the list, and the project saved last, "b", opens. An unsaved "a" has
  // priority over the saved "b", because otherwise it might not be seen again.
  expect(next.shown()).toEqual([situation.isSaved ? 'b' : 'a']);
  await next.project.save();
  // Both nodes are stored in the end, once each. A lost canvas would give 1, and one that was
  // saved twice would give 3.
  expect([...projects.values()].flatMap(({ nodes }) => nodes)).toHaveLength(2);
});

// Twenty steps of 100 ms make a drag of two seconds, far longer than the 400 ms after which other
// tests find a draft.
test('a drag writes no draft before it ends', async () => {
  const { library, drafts } = createLibrary();
  const { canvas, project, draw } = openWindow(library);
  await project.switchAccount('ada');
  const stop = project.watch();
  draw('a');
  for (let step = 0; step < 20; step += 1) {
    // A plain event has no `buttons`, so the property is added by hand. It marks the pointer as
    // pressed during the movement.
    window.dispatchEvent(Object.assign(new Event('pointermove'), { buttons: 1 }));
    canvas.edit({ kind: 'move', ids: ['a'], dx: 1, dy: 0 });
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(drafts.size).toBe(0);
  window.dispatchEvent(new Event('pointerup'));
  await vi.advanceTimersByTimeAsync(600);
  const [kept] = drafts.values();
  // The 20 steps of 1 have become a single kept change with the final position, x = 20, instead of
  // one entry for each step.
  expect(kept?.changes).toMatchObject([{ draft: { nodes: [{ x: 20 }] } }]);
  stop();
});

// "b" was open last, so the start sets out to load it, which takes 800 ms. The new canvas is asked
// for after 100 ms, and the late answer must not replace it.
test('of a start and a wish that overlap, the wish counts', async () => {
  const { library } = createLibrary();
  const before = openWindow(library);
  await before.project.switchAccount('ada');
  before.draw('a');
  await before.project.startNew();
  before.draw('b');
  await before.project.save();
  const { project, shown } = openWindow(slowToLoad(library));
  const starting = project.switchAccount('ada');
  await vi.advanceTimersByTimeAsync(100);
  await project.startNew();
  await vi.advanceTimersByTimeAsync(4000);
  await starting;
  expect(shown()).toEqual([]);
});

// "b" is drawn 100 ms into a load of 800 ms. Unlike at a start, the person has asked for the other
// project, so it does open, and "b" becomes a project of its own instead of being dropped.
test('what is drawn while another project opens is saved as well', async () => {
  const { library, nth } = createLibrary();
  const before = openWindow(library);
  before.draw('a');
  await before.project.save();
  const { project, draw, shown } = openWindow(slowToLoad(library));
  const opening = project.open(nth(1).id);
  await vi.advanceTimersByTimeAsync(100);
  draw('b');
  await vi.advanceTimersByTimeAsync(4000);
  expect(await opening).toBe(true);
  expect(shown()).toEqual(['a']);
  expect(nth(2).nodes).toMatchObject([{ id: 'b' }]);
});

// The undo shows that the canvas was left alone: had it been loaded again, "b" and the history
// would be gone. Only a version that somebody else has saved is reason to load it.
test('opening the open project again changes nothing, unless somebody else has saved it', async () => {
  const { library, nth } = createLibrary();
  const mine = openWindow(library);
  mine.draw('a');
  await mine.project.save();
  mine.draw('b');
  expect(await mine.project.open(nth(1).id)).toBe(true);
  expect(mine.canvas.undo()).toBe(true);
  expect(mine.shown()).toEqual(['a']);
  // Saved before the other window joins in, so that this one has no changes of its own that could
  // conflict with "c".
  await mine.project.save();

  const theirs = openWindow(library);
  await theirs.project.open(nth(1).id);
  theirs.draw('c');
  await theirs.project.save();
  expect(await mine.project.open(nth(1).id)).toBe(true);
  expect(mine.shown()).toEqual(['a', 'c']);
});

test('what is saved while the open project is opened again stays, and the next save is no conflict', async () => {
  const { library, nth } = createLibrary();
  const { project, draw, shown } = openWindow({
    ...library,
    // Here the reading comes first and the delay after it, the reverse of `slowToLoad`. The answer
    // is therefore out of date when it arrives: it holds only "a", although "b" has been saved
    // meanwhile.
    async load(id) {
      const found = await library.load(id);
      await later(800);
      return found;
    },
  });
  draw('a');
  await project.save();
  const opening = project.open(nth(1).id);
  await vi.advanceTimersByTimeAsync(100);
  draw('b');
  await project.save();
  await vi.advanceTimersByTimeAsync(4000);
  expect(await opening).toBe(true);
  expect(shown()).toEqual(['a', 'b']);
  draw('c');
  // "a" was revision 1 and "b" revision 2, so this must be 3. If the late answer had set the
  // window back to revision 1, the library would refuse this save as a conflict.
  expect(await project.save()).toMatchObject({ revision: 3 });
});

// The second save is asked for before the first has answered. If both were sent with the same
// knowledge, the second would make another project or be refused. Revision 2 with both nodes shows
// that it waited.
test('quick saves follow one another, each with the revision that the one before answered', async () => {
  const { library, nth } = createLibrary();
  const { canvas, project, draw } = openWindow(library);
  draw('a');
  const first = project.save();
  draw('b');
  await Promise.all([first, project.save()]);
  expect(nth(1)).toMatchObject({
    revision: 2,
    nodes: [{ id: 'a' }, { id: 'b' }],
  });
  expect(canvas.hasUnsavedChanges()).toBe(false);
});

test('whoever signs in next is not told that a project of the last person could not be opened', async () => {
  const { library } = createLibrary();
  // The test holds the promise itself, so it can let the load fail at exactly the moment when the
  // other account is already signed in.
  const opening = Promise.withResolvers<never>();
  const tell = vi.fn();
  const { project } = openWindow({ ...library, load: () => opening.promise }, tell);
  await project.switchAccount('ada');
  const opened = project.open('film');
  await project.switchAccount('bob');
  opening.reject(new Failure('Damaged', { code: 'DAMAGED_FILE' }));
  // The request still ends, with `false`, so whoever awaits it isn't left hanging. Only the
  // message is withheld, since it concerns ada's project and bob is looking at the screen.
  expect(await opened).toBe(false);
  expect(tell).not.toHaveBeenCalled();
});

test('a damaged last project is told of, and the next one opens', async () => {
  const { library, nth } = createLibrary();
  const before = openWindow(library);
  await before.project.switchAccount('ada');
  before.draw('a');
  await before.project.startNew();
  before.draw('b');
  await before.project.save();
  const damaged = nth(2).id;
  // The original is taken out first, because the replacement calls it. Calling `library.load` from
  // inside would call the replacement again without end.
  const { load } = library;
  library.load = async (id) => {
    if (id === damaged) throw new Failure('Damaged', { code: 'DAMAGED_FILE' });
    return load(id);
  };
  const tell = vi.fn();
  const after = openWindow(library, tell);
  await after.project.switchAccount('ada');
  // The start doesn't stop at the damaged "b". It goes on to "a", so the person has a canvas to
  // work with.
  expect(after.shown()).toEqual(['a']);
  expect(tell).toHaveBeenCalledWith(expect.stringContaining('your last project is damaged'));
});

test('a library that has gone since is missed once, and not by whoever has deleted their only project', async () => {
  const { library, projects } = createLibrary();
  const before = openWindow(library);
  await before.project.switchAccount('ada');
  before.draw('a');
  await before.project.save();
  // The projects vanish without `remove`, so the account still remembers the id of one that no
  // longer exists.
  projects.clear();
  const tell = vi.fn();
  // Two starts, but one message: the first start has to forget the missing project, or every later
  // one would complain again.
  for (const _start of [1, 2]) await openWindow(library, tell).project.switchAccount('ada');
  expect(tell.mock.calls).toEqual([[expect.stringContaining('no longer in the library')]]);

  const next = openWindow(library);
  await next.project.switchAccount('ada');
  next.draw('b');
  const saved = await next.project.save();
  // Deleted through the project, so the account's memory of it is cleared too. The start that
  // follows finds an empty library, but has nothing to miss.
  await next.project.remove(saved?.id ?? '');
  expect(projects.size).toBe(0);
  await openWindow(library, tell).project.switchAccount('ada');
  // The count still includes the message from the first half, so one call means that nothing was
  // added.
  expect(tell).toHaveBeenCalledOnce();
});

// Nothing here calls `save`. Leaving the canvas has to do it, once through `startNew` for "a" and
// once through `open` for "b".
test('what was drawn is saved before another canvas opens, and comes back with its project', async () => {
  const { library, nth } = createLibrary();
  const { canvas, project, draw, shown } = openWindow(library);
  draw('a');
  await project.startNew();
  expect(shown()).toEqual([]);
  draw('b');
  expect(await project.open(nth(1).id)).toBe(true);
  expect(shown()).toEqual(['a']);
  expect(nth(2).nodes).toMatchObject([{ id: 'b' }]);
  // The history belongs to the canvas that was left. An undo that reached back into it would mix
  // two projects.
  expect(canvas.undo()).toBe(false);
});

// The windows are abandoned without any farewell, so only what was written within the 400 ms can
// come back. The first round has just a draft, the second a saved project with a draft on top.
test('a killed window loses nothing older than a moment, saved before or not', async () => {
  const { library } = createLibrary();
  const before = openWindow(library);
  await before.project.switchAccount('ada');
  before.project.watch();
  before.draw('a');
  await vi.advanceTimersByTimeAsync(400);

  const after = openWindow(library);
  await after.project.switchAccount('ada');
  expect(after.shown()).toEqual(['a']);
  // The restored canvas must still count as unsaved. Otherwise nothing would prompt a save, and it
  // would remain a mere draft.
  expect(after.canvas.hasUnsavedChanges()).toBe(true);
  await after.project.save();
  after.project.watch();
  after.draw('b');
  await vi.advanceTimersByTimeAsync(400);

  const last = openWindow(library);
  await last.project.switchAccount('ada');
  expect(last.shown()).toEqual(['a', 'b']);
});

test('two unnamed canvases stay two, and one without nodes is none', async () => {
  const { library, nth } = createLibrary();
  const windows = [openWindow(library), openWindow(library)];
  for (const { project } of windows) {
    await project.switchAccount('ada');
    project.watch();
  }
  windows[0]?.draw('a');
  windows[1]?.draw('b');
  await vi.advanceTimersByTimeAsync(400);
  const after = openWindow(library);
  await after.project.switchAccount('ada');
  // Which of the two canvases comes first doesn't matter here, only that they aren't merged. After
  // this one is saved, the next start has to bring the other, hence the sorted comparison.
  expect(after.shown()).toHaveLength(1);
  await after.project.save();
  const last = openWindow(library);
  await last.project.switchAccount('ada');
  expect([...after.shown(), ...last.shown()].sort()).toEqual(['a', 'b']);

  last.project.watch();
  await last.project.startNew();
  // Moving the view is a change as well, but a canvas without nodes isn't worth keeping. If it
  // left a draft, the next start would show that instead of the project opened last.
  last.canvas.edit({ kind: 'viewport', viewport: { x: 9, y: 9, zoom: 1 } });
  await vi.advanceTimersByTimeAsync(400);
  await last.project.open(nth(1).id);
  const again = openWindow(library);
  await again.project.switchAccount('ada');
  expect(again.canvas.getState().workflowId).toBe(nth(1).id);
});

// Emptying a canvas may be a mistake, so time alone must not store it over the film. Only an
// explicit save does.
test('a film comes back after everything was deleted, until the empty canvas is saved', async () => {
  const { library, nth } = createLibrary();
  const before = openWindow(library);
  await before.project.switchAccount('ada');
  before.project.watch();
  before.draw('a');
  // Long enough at rest for an autosave, so "a" is in the project. "b" then gets only 400 ms and
  // exists just in the draft.
  await vi.advanceTimersByTimeAsync(6000);
  before.draw('b');
  await vi.advanceTimersByTimeAsync(400);
  before.canvas.edit({ kind: 'remove', ids: ['a', 'b'] });
  await vi.advanceTimersByTimeAsync(6000);
  // The changes count as kept although the project still holds "a" and the canvas is empty, so the
  // person isn't warned of a loss.
  expect(before.project.store.getState().isKept).toBe(true);
  expect(nth(1).nodes).toMatchObject([{ id: 'a' }]);

  const after = openWindow(library);
  await after.project.switchAccount('ada');
  // "a" comes from the project and "b" from the draft. The deletion of both has left neither of
  // them harmed.
  expect(after.shown()).toEqual(['a', 'b']);
  after.project.watch();
  after.canvas.edit({ kind: 'remove', ids: ['a', 'b'] });
  await after.project.save();
  expect(nth(1).nodes).toEqual([]);
  const last = openWindow(library);
  await last.project.switchAccount('ada');
  expect(last.shown()).toEqual([]);

  // The undo comes after the empty canvas was saved. It has to reach a new draft, since the
  // project itself now has no nodes.
  after.canvas.undo();
  await vi.advanceTimersByTimeAsync(400);
  const undone = openWindow(library);
  await undone.project.switchAccount('ada');
  expect(undone.shown()).toEqual(['a', 'b']);
});

test('an emptied canvas is left without a trace, and its project opens whole again', async () => {
  const { library, nth } = createLibrary();
  const { canvas, project, draw, shown } = openWindow(library);
  await project.switchAccount('ada');
  project.watch();
  draw('a');
  await project.save();
  canvas.edit({ kind: 'remove', ids: ['a'] });
  // This project is already open and has unsaved changes, which would usually stay as they are.
  // With no nodes left, the stored version is loaded instead.
  expect(await project.open(nth(1).id)).toBe(true);
  expect(shown()).toEqual(['a']);

  await project.startNew();
  draw('b');
  await vi.advanceTimersByTimeAsync(400);
  // A draft with "b" exists by now. Leaving the emptied canvas has to clear it away, or the next
  // start would bring "b" back in place of the project.
  canvas.edit({ kind: 'remove', ids: ['b'] });
  expect(await project.open(nth(1).id)).toBe(true);
  const after = openWindow(library);
  await after.project.switchAccount('ada');
  expect(after.shown()).toEqual(['a']);
});

// `trouble` tells that the save failed, and `isKept` how bad that is. `watch` isn't called, so the
// draft must come about without it.
test('a save that fails says so, and whether the changes are at least in a draft', async () => {
  const { library } = createLibrary();
  const { project, draw } = openWindow({ ...library, save: full });
  draw('a');
  expect(await project.save()).toBeUndefined();
  expect(project.store.getState()).toMatchObject({ trouble: { kind: 'failed' }, isKept: true });
  // Now the drafts fail too. What was kept by the first window still opens, but nothing new can be
  // stored, so `isKept` turns false.
  const after = openWindow({ ...library, save: full, appendDraft: full });
  await after.project.switchAccount('ada');
  expect(after.shown()).toEqual(['a']);
  expect(await after.project.save()).toBeUndefined();
  expect(after.project.store.getState()).toMatchObject({ trouble: {}, isKept: false });
});

test('what is drawn while the first save is under way comes back with its project', async () => {
  const { library, drafts } = createLibrary();
  const { save } = library;
  const slow: ProjectLibrary = {
    ...library,
    // The project is stored at once, and only the answer takes a second. In that time the window
    // doesn't yet know which project "b" belongs to.
    async save(document) {
      const saved = await save(document);
      await later(1000);
      return saved;
    },
  };
  const before = openWindow(slow);
  await before.project.switchAccount('ada');
  before.project.watch();
  before.draw('a');
  before.project.save();
  before.draw('b');
  // 1000 ms until the save answers, and 400 more for the draft of "b" to be written for the
  // project that now has an id.
  await vi.advanceTimersByTimeAsync(1400);
  expect(drafts.get('')).toBeUndefined();

  const after = openWindow(library);
  await after.project.switchAccount('ada');
  expect(after.shown()).toEqual(['a', 'b']);
});

test('a save whose answer was lost is repeated, and makes neither a conflict nor a second project', async () => {
  const { library, projects, nth } = createLibrary();
  let isCut = true;
  const { project, draw } = openWindow({
    ...library,
    // The document is stored before the failure is thrown, so the library is one step ahead of
    // what the window knows.
    async save(document) {
      const result = await library.save(document);
      if (isCut) throw new Failure('Interrupted. Try again.');
      return result;
    },
  });
  // The first round loses the answer to the creation of the project, which could lead to a second
  // one. The next loses the answer to an update, which could look like a conflict.
  for (const id of ['a', 'b']) {
    isCut = true;
    draw(id);
    expect(await project.save()).toBeUndefined();
    isCut = false;
    expect(await project.save()).toBeDefined();
  }
  expect(projects.size).toBe(1);
  expect(nth(1).nodes).toMatchObject([{ id: 'a' }, { id: 'b' }]);
});

/**
 * Two windows with the same project. Both have changed "a", and the other one has saved first, so the save
 * in this one was refused.
 */
async function disagree(tell?: (sentence: string) => void) {
  // The order matters: both windows start from the same revision, both change, and the other one
  // saves first. It ends up with "a" and "b", this one with "a" and "c". The result gives the
  // library along with this window.
  const stored = createLibrary();
  const mine = openWindow(stored.library, tell);
  mine.draw('a');
  await mine.project.save();
  const theirs = openWindow(stored.library);
  await theirs.project.open(stored.nth(1).id);
  for (const { canvas } of [theirs, mine]) {
    canvas.edit({ kind: 'patch', id: 'a', patch: { prompt: canvas === mine.canvas ? 'c' : 'b' } });
  }
  theirs.draw('b');
  await theirs.project.save();
  mine.draw('c');
  expect(await mine.project.save()).toBeUndefined();
  return { ...stored, ...mine };
}

test('a project that changed elsewhere is not saved over, and both ways out keep what they say', async () => {
  const { nth, project } = await disagree();
  expect(project.store.getState().trouble?.kind).toBe('changed-elsewhere');
  // Starting anew would have to save first, which the conflict forbids. It is refused, so that the
  // canvas isn't lost.
  expect(await project.startNew()).toBe(false);

  await project.resolveConflict('copy');
  expect(nth(2).nodes).toHaveLength(2);
  expect(nth(1).nodes).toMatchObject([{ id: 'a' }, { id: 'b' }]);
});

// Both calls start before either has finished, so the second must notice that the conflict is
// already being settled.
test('"Keep mine as a copy" that is pressed twice makes one copy', async () => {
  const { projects, project } = await disagree();
  await Promise.all([project.resolveConflict('copy'), project.resolveConflict('copy')]);
  expect([...projects.values()].map(({ title }) => title)).toEqual([
    'Untitled Canvas',
    'Untitled Canvas (copy)',
  ]);
});

test('after a conflict the other version can be taken instead, and be saved again', async () => {
  const { nth, project, draw } = await disagree();
  await project.resolveConflict('reload');
  expect(project.store.getState().trouble).toBeUndefined();
  draw('d');
  // Taking the other version includes its revision. With the old one, this save would be refused
  // again.
  expect(await project.save()).toBeDefined();
  expect(nth(1).nodes).toMatchObject([{ id: 'a' }, { id: 'b' }, { id: 'd' }]);
});

// The failed reload must leave both the canvas and the choice as they were, or the copy could no
// longer be made.
test('when the other version is gone by then, that is said, and ours can still be kept', async () => {
  const tell = vi.fn();
  const { projects, nth, project } = await disagree(tell);
  projects.clear();
  expect(await project.resolveConflict('reload')).toBe(false);
  expect(tell).toHaveBeenCalledWith('The project could not be opened.');
  expect(await project.resolveConflict('copy')).toBe(true);
  expect(nth(1).nodes).toMatchObject([{ id: 'a' }, { id: 'c' }]);
});

test('nodes of a newer version are not shown, and no save loses them', async () => {
  const { library, projects, nth } = createLibrary();
  // A type that `NodeType` doesn't know, with a field of its own. The whole object has to survive,
  // not just its id.
  const newer = { id: 'n', type: 'Hologram', depth: 3 };
  projects.set('new', { id: 'new', revision: 1, title: 'New', nodes: [makeNode('a'), newer] });
  const canvas = createCanvas();
  const tell = vi.fn();
  const project = createProject(canvas, library, tell);
  await project.open('new');
  expect(tell).toHaveBeenCalledWith(expect.stringContaining('newer version'));
  canvas.edit({ kind: 'add', nodes: [makeNode('b')] });
  await project.save();
  // The unknown node is put back after the ones on the canvas, although the canvas itself has
  // never shown it.
  expect(projects.get('new')?.nodes).toMatchObject([{ id: 'a' }, { id: 'b' }, newer]);

  await project.startNew();
  canvas.edit({ kind: 'add', nodes: [makeNode('c')] });
  await project.save();
  // A list matches only at equal length, so this also proves that the unknown node stayed with its
  // own project.
  expect(nth(2).nodes).toMatchObject([{ id: 'c' }]);
});

test('nothing is saved behind the back of somebody who is asked whether to save', async () => {
  const { library, projects } = createLibrary();
  const { canvas, project, draw } = openWindow(library);
  project.watch();
  draw('a');
  const release = project.holdAutosave();
  // Far longer than an autosave otherwise waits. After the release, the save that was held back
  // has to follow on its own, without another change.
  await vi.advanceTimersByTimeAsync(20_000);
  expect(projects.size).toBe(0);
  release();
  await vi.advanceTimersByTimeAsync(5000);
  expect(canvas.hasUnsavedChanges()).toBe(false);
});

test('what comes for a project after it was left is there when it opens again, also after a restart', async () => {
  const { library, nth } = createLibrary();
  const first = openWindow(library);
  await first.project.switchAccount('ada');
  first.draw('a');
  await first.project.startNew();
  const { id } = nth(1);
  const fill = (prompt: string) => () => [{ kind: 'patch' as const, id: 'a', patch: { prompt } }];
  // The function looks at the nodes it is given and returns no edits if "b" is already there, so
  // applying it more than once adds nothing.
  const add = ({ nodes }: { nodes: readonly { id: string }[] }) =>
    nodes.length > 1 ? [] : [{ kind: 'add' as const, nodes: [makeNode('b')] }];
  // Both changes concern the same stored project at the same time. If each loaded it and wrote it
  // back independently, the later one would erase the earlier.
  await Promise.all([
    first.project.changeStoredProject(id, fill('Lake')),
    first.project.changeStoredProject(id, add),
  ]);
  expect(first.shown()).toEqual([]);

  const second = openWindow(library);
  await second.project.switchAccount('ada');
  await second.project.open(id);
  expect(second.canvas.getState().nodes).toMatchObject([{ id: 'a', prompt: 'Lake' }, { id: 'b' }]);

  // A new canvas is opened at the same moment.
  await second.project.startNew();
  // The change arrives while the project is on its way to the canvas. Written only to the stored
  // version, it could be missing from what is already loaded.
  const opening = second.project.open(id);
  await Promise.all([opening, second.project.changeStoredProject(id, fill('River'))]);
  expect(second.canvas.getNode('a')?.prompt).toBe('River');
});

test('each account finds its own canvas again', async () => {
  const { library } = createLibrary();
  const { project, draw, shown } = openWindow(library);
  await project.switchAccount('ada');
  draw('a');
  await project.save();
  await project.switchAccount(undefined);
  expect(shown()).toEqual([]);
  await project.switchAccount('ada');
  expect(shown()).toEqual(['a']);
});

test('each project begins with the usual models, whatever was used in the last one', async () => {
  const { project } = openWindow(createLibrary().library);
  // The memory of models is shared by the whole module and not tied to a canvas, so a new project
  // has to clear it explicitly.
  rememberLastModelForType('Image', 'gemini-pro');
  await project.startNew();
  expect(getLastModelForType('Image')).toBeUndefined();
});

test('a deleted project makes room for a new canvas, and is forgotten', async () => {
  const { library, nth } = createLibrary();
  const { canvas, project, draw } = openWindow(library);
  await project.switchAccount('ada');
  draw('a');
  await project.save();
  const { id } = nth(1);
  const cards: (string | undefined)[] = [];
  // Notes the project id at each state without nodes. The first one must still be the deleted
  // project's, which shows that the nodes go before the canvas lets go of its project.
  canvas.subscribe(({ nodes, workflowId }) => nodes.length === 0 && cards.push(workflowId));
  await project.remove(id);
  // The nodes have to be deleted, so that their generations are cancelled.
  expect(cards[0]).toBe(id);
  expect(canvas.getState()).toMatchObject({ nodes: [], workflowId: undefined });
  expect(await library.getLastWorkflowId('ada')).toBeUndefined();
});

test('a new canvas that is saved while the window closes opens again', async () => {
  const { library } = createLibrary();
  await library.save({ id: 'older', title: '', nodes: [] });
  library.setLastWorkflowId('older', 'ada');
  // A page that is going can still send a save, but its own storage no longer answers.
  const setLastWorkflowId = () => new Promise<never>(() => {});
  // The account's memory still names "older", since this promise never settles and nothing is
  // written. The save must not wait for it, and the next start must prefer the newer project all
  // the same.
  const closing = openWindow({ ...library, setLastWorkflowId });
  await closing.project.switchAccount('ada');
  await closing.project.startNew();
  closing.draw('a');
  closing.project.save();
  await vi.advanceTimersByTimeAsync(100);

  const next = openWindow(library);
  await next.project.switchAccount('ada');
  expect(next.canvas.getNode('a')).toBeDefined();
});

// Drafts and saves follow different rules here: a moving view doesn't hold back the draft, but it
// does hold back the save.
test('a save waits until a movement rests, but not for ever', async () => {
  const { library, projects, drafts } = createLibrary();
  const { project, canvas, draw } = openWindow(library);
  await project.switchAccount('ada');
  project.watch();
  draw('a');
  const move = async (ms: number) => {
    for (let passed = 0; passed < ms; passed += 100) {
      canvas.edit({ kind: 'viewport', viewport: { x: passed, y: 0, zoom: 1 } });
      await vi.advanceTimersByTimeAsync(100);
    }
  };
  // 70 changes, 100 ms apart, leave no pause. One second of rest afterwards is enough for the
  // save.
  await move(7000);
  expect([projects.size, drafts.size]).toEqual([0, 1]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(projects.size).toBe(1);

  projects.clear();
  // The movement doesn't rest once in 36 seconds, yet the project is stored. There is a limit to
  // the waiting, and it lies beyond the 7 seconds above.
  await move(36_000);
  expect(projects.size).toBe(1);
});

test('whether an account had a canvas is known once that is open, and not when it fails to open', async () => {
  const { library } = createLibrary();
  const arrive = async (changed: Partial<ProjectLibrary> = {}) => {
    const opened = openWindow({ ...library, ...changed });
    await opened.project.switchAccount('ada');
    return { ...opened, hadCanvas: opened.project.store.getState().hadCanvas };
  };
  const { project, draw, hadCanvas } = await arrive();
  expect(hadCanvas).toBe(false);
  draw('a');
  await project.save();
  // Still false after the save, because the value describes the moment of signing in and not the
  // present.
  expect(project.store.getState().hadCanvas).toBe(false);
  expect((await arrive()).hadCanvas).toBe(true);
  // `full` fails without a code, so `isAway` is false for it and the start ends instead of trying
  // again. Unknown must stay `undefined`: `false` would claim that the account is new.
  expect((await arrive({ load: full })).hadCanvas).toBe(undefined);
  library.clearLastWorkflowId('ada');
  // Without a remembered project the start turns to the others in the library, and failing to open
  // those doesn't prove that there was no canvas either.
  expect((await arrive({ load: full })).hadCanvas).toBe(undefined);
  expect((await arrive({ recent: full })).hadCanvas).toBe(undefined);
});

/** Two windows with the same saved project, in which there is one card. */
async function openTwice() {
  const stored = createLibrary();
  const [mine, theirs] = [openWindow(stored.library), openWindow(stored.library)];
  mine.draw('a');
  await mine.project.save();
  await theirs.project.open(stored.nth(1).id);
  return { ...stored, mine, theirs };
}

const describe = ({ canvas }: ReturnType<typeof openWindow>, prompt: string) =>
  canvas.edit({ kind: 'patch', id: 'a', patch: { prompt } });

test('a window that comes to the front asks which version to open if there is another one', async () => {
  const { nth, mine, theirs } = await openTwice();
  const isAsked = async ({ project }: typeof mine) => {
    await project.lookForOtherVersion();
    return project.isChangedElsewhere();
  };
  describe(theirs, 'A heron');
  await theirs.project.save();
  // The window that saved must recognise its own version. Only the other one has a question to
  // answer, and its canvas stays untouched until then.
  expect([await isAsked(theirs), await isAsked(mine)]).toEqual([false, true]);
  expect(mine.canvas.getNode('a')?.prompt).toBe('');
  await mine.project.resolveConflict('reload');
  expect(mine.canvas.getNode('a')?.prompt).toBe('A heron');
  expect(await isAsked(mine)).toBe(false);
  mine.draw('b');
  await mine.project.save();
  expect(nth(1).nodes).toMatchObject([{ prompt: 'A heron' }, { id: 'b' }]);
});

test('words typed after somebody else has saved the project outlast the end of their window', async () => {
  const { library, nth, mine, theirs } = await openTwice();
  theirs.draw('b');
  await theirs.project.save();
  const stopWatching = mine.project.watch();
  // This window hasn't heard of "b", so its draft builds on a version that is no longer the stored
  // one.
  describe(mine, 'A fox');
  await vi.advanceTimersByTimeAsync(400);
  stopWatching();

  const next = openWindow(library);
  await next.project.open(nth(1).id);
  expect(next.canvas.getNode('a')).toMatchObject({ prompt: 'A fox' });
  expect(next.project.isChangedElsewhere()).toBe(true);
  await next.project.resolveConflict('copy');
  expect(nth(1).nodes).toMatchObject([{ prompt: '' }, { id: 'b' }]);
  // The copy contains "b", which the window of the draft never had: the kept change is laid over
  // the newer project. The original keeps its empty prompt.
  expect(nth(2).nodes).toMatchObject([{ prompt: 'A fox' }, { id: 'b' }]);
});

test('a saved canvas that an older copy has replaced is asked about, also after a crash', async () => {
  const { library, projects, nth, theirs } = await openTwice();
  // A clone, so that it holds the state of this moment, whatever the next save does to the stored
  // object.
  const older = structuredClone(nth(1));
  describe(theirs, 'A fox');
  await theirs.project.save();
  // The stored revision now goes backwards, from 2 to 1. Looking only for a higher one would miss
  // this.
  projects.set(older.id, older);
  await theirs.project.lookForOtherVersion();
  expect(theirs.project.isChangedElsewhere()).toBe(true);

  const next = openWindow(library);
  await next.project.open(older.id);
  // The stored project no longer contains this text, and a new window has only the library to go
  // by. It must have been kept there apart from the project.
  expect(next.canvas.getNode('a')?.prompt).toBe('A fox');
  expect(next.project.isChangedElsewhere()).toBe(true);
});

test('a server that was lost for a moment makes no conflict, and opens no other project', async () => {
  const { library, nth, mine } = await openTwice();
  const unreachable = new Failure('Unreachable', { code: 'BACKEND_UNREACHABLE' });
  // The functions are exchanged on the library that the windows already hold, so the failure
  // reaches them without opening new ones.
  const { save, load } = library;
  describe(mine, 'A fox');
  // The project is saved, but this window doesn't hear of it.
  library.save = (project) => save(project).then(() => Promise.reject(unreachable));
  await mine.project.save();
  expect(mine.project.store.getState().trouble?.kind).toBe('failed');
  library.save = save;
  describe(mine, 'Two foxes');
  // Unlike a plain repetition, the canvas has changed since the lost answer. The stored version
  // differs from it, but comes from this same window, so it may be saved over.
  await mine.project.save();
  expect(mine.project.store.getState().trouble).toBeUndefined();
  expect(nth(1).nodes).toMatchObject([{ prompt: 'Two foxes' }]);

  await mine.project.switchAccount('ada');
  await mine.project.open(nth(1).id);
  // A newer project is there as bait. Created in a window without an account, it doesn't become
  // ada's last one, but a start that gave up on the right project could open it.
  await openWindow(library).project.createEmpty('Another');
  library.load = () => Promise.reject(unreachable);
  const next = openWindow(library);
  const starting = next.project.switchAccount('ada');
  await vi.advanceTimersByTimeAsync(5000);
  // Five seconds of failures with this code don't end the start. It keeps trying, and succeeds
  // within a second once the library answers.
  expect(next.project.store.getState().isOpening).toBe(true);
  library.load = load;
  await vi.advanceTimersByTimeAsync(1000);
  await starting;
  expect(next.shown()).toEqual(['a']);
});
