/*
 * Runs the tutorial guide with a canvas and a project over a library for tests, with a map as
 * storage and a mocked account service. openWindow stands for one start of the application:
 * calling it again in the same test with the same library acts as a restart or a second tab, since
 * the storage map is shared as well. The tests follow the way in and out of the lesson, what
 * happens when a failure or another wish comes between, and how the stored record is brought
 * together with the account's news.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../shared/failure.ts';
import { makeNode } from '../../tests/kit/make-node.ts';
import { forgetAccount } from '../backend/kept-for-account.ts';
import { createCanvas } from '../document/store.ts';
import { createProject } from '../workflow/project.ts';
import { createLibrary } from '../workflow/testing.ts';
import { QUICKSTART_TUTORIAL } from './quickstart.ts';
import { createTutorialGuide } from './tutorial.ts';

/**
 * Holds the account, the lesson and its version. Tests that plant or read a record need exactly
 * this key, so it has to change together with the version.
 */
const KEY = 'morlavex.onboarding.ada.quickstart-image-to-video.v5';
const steps = QUICKSTART_TUTORIAL.steps.map(({ id }) => id);

vi.stubGlobal('window', new EventTarget());
const memory = new Map<string, string>();
const storage = {
  getItem: (key: string) => memory.get(key) ?? null,
  setItem: (key: string, value: string) => void memory.set(key, value),
  removeItem: (key: string) => void memory.delete(key),
};
// The same map serves as the global and as the guide's dependency, so both ways of reaching the
// storage see the same entries.
vi.stubGlobal('localStorage', storage);

beforeEach(() => {
  // The map outlives a test, so records of 'ada' must go before the next one. Within a test they
  // stay, which is what makes a restart possible.
  memory.clear();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/** A window with a signed-in account, and an account service that can be made to fail. */
async function openWindow(library = createLibrary(), onboarding?: unknown) {
  const canvas = createCanvas();
  const project = createProject(canvas, library.library);
  const sendProgress = vi.fn(async (): Promise<Record<string, unknown>> => ({}));
  const tell = vi.fn();
  const surroundings = { canvas, project, storage, sendProgress, tell, track: vi.fn() };
  const guide = createTutorialGuide(surroundings);
  await project.switchAccount('ada');
  // Comes after the switch, so that the guide hears of the account when the project already
  // belongs to it. Without `onboarding` the account service has told nothing.
  guide.follow('ada', onboarding);
  const draw = (id: string) => canvas.edit({ kind: 'add', nodes: [makeNode(id)] });
  // Completes the first steps in their order, so the current one is then steps[count]: take(3)
  // leads to steps[3], the fourth.
  const take = (count: number) => {
    for (const id of steps.slice(0, count)) guide.completeTutorialStep(id);
  };
  const progress = () => guide.store.getState().record.state;
  const sent = () => sendProgress.mock.calls.flat().map(({ action }: { action: string }) => action);
  return { ...surroundings, guide, library, draw, take, progress, sent };
}

type World = Awaited<ReturnType<typeof leaveLesson>>;

test('the lesson has a canvas of its own, and the way out leads back to the work', async () => {
  const { guide, canvas, draw, progress, library } = await openWindow();
  draw('work');
  await guide.startTutorial();
  expect(canvas.getState()).toMatchObject({ title: 'Quickstart · Hummingbird', nodes: [] });
  // The work was saved before the empty practice canvas took its place.
  expect(library.nth(1).nodes).toHaveLength(1);
  expect(guide.isPracticing()).toBe(true);
  expect(progress()).toMatchObject({ status: 'in_progress', currentStepId: steps[0] });

  guide.completeTutorialStep('image_node_created');
  draw('practice');
  await guide.exitTutorial();
  expect(canvas.getState().nodes).toMatchObject([{ id: 'work' }]);
  expect(guide.isPracticing()).toBe(false);

  await guide.startTutorial();
  // The way out has kept the practice canvas, and the one completed step still counts, so the
  // lesson goes on at the second.
  expect(canvas.getState().nodes).toMatchObject([{ id: 'practice' }]);
  expect(progress().currentStepId).toBe(steps[1]);
});

test('the way out of a lesson that was opened as a project leads back as well', async () => {
  const { guide, canvas, project, draw } = await openWindow();
  await guide.startTutorial();
  draw('practice');
  await project.save();
  const lesson = canvas.getState().workflowId ?? '';
  await project.startNew();
  draw('work');
  // Opened by the project and not by the guide: startTutorial is not what leaves 'work' here, yet
  // the way out must still find it.
  await project.open(lesson);
  await guide.exitTutorial();
  expect(canvas.getState().nodes).toMatchObject([{ id: 'work' }]);
});

test('nothing is replaced that can’t be saved', async () => {
  const { guide, canvas, draw, tell, library } = await openWindow();
  draw('work');
  // Takes effect although the project already exists, because it holds this same library object
  // and looks up its save when it needs it.
  library.library.save = async () => {
    throw new Failure('No space left.');
  };
  await guide.startTutorial();
  expect(canvas.getState().nodes).toHaveLength(1);
  expect(guide.store.getState().error).toBe(
    'Save this canvas before starting the tutorial. Your work was not replaced.',
  );
  expect(tell).toHaveBeenCalledOnce();
});

/** An account with two projects and a lesson that was left after three steps. */
async function leaveLesson() {
  const world = await openWindow();
  const { guide, canvas, project, draw, take } = world;
  draw('third');
  await project.save();
  const third = canvas.getState().workflowId ?? '';
  await project.startNew();
  draw('work');
  await guide.startTutorial();
  draw('practice');
  take(3);
  await guide.exitTutorial();
  const openThird = async () => {
    // Lets the first request start.
    await undefined;
    return project.open(third);
  };
  return { ...world, openThird };
}

// In each case the second wish is made before the first is done. `shown` is the first node of the
// canvas that must be left at the end: 'third' after going out and opening another project, not
// 'work'.
test.each([
  {
    what: 'out, pressed twice',
    shown: 'work',
    act: async ({ guide }: World) => {
      await guide.startTutorial();
      await Promise.all([guide.exitTutorial(), guide.exitTutorial()]);
    },
  },
  {
    what: 'out, then another project',
    shown: 'third',
    act: async ({ guide, draw, openThird }: World) => {
      await guide.startTutorial();
      // Gives the way out something to save while the third project is already being asked for.
      draw('more');
      await Promise.all([guide.exitTutorial(), openThird()]);
    },
  },
  {
    what: 'in, then another project',
    shown: 'third',
    act: ({ guide, openThird }: World) => Promise.all([guide.startTutorial(), openThird()]),
  },
  {
    what: 'out and in again',
    shown: 'practice',
    act: async ({ guide }: World) => {
      await guide.startTutorial();
      await Promise.all([guide.exitTutorial(), guide.startTutorial()]);
    },
  },
])('of two quick wishes the last one holds: $what', async ({ act, shown }) => {
  const world = await leaveLesson();
  await act(world);
  expect(world.canvas.getState().nodes[0]?.id).toBe(shown);
  // Three steps were done before the lesson was left, so it must still stand at the fourth, and no
  // quick change may count as a restart.
  expect(world.progress()).toMatchObject({ restartCount: 0, currentStepId: steps[3] });
});

test('a lesson that can’t be saved stays open, and says why', async () => {
  const { guide, canvas, draw, library, tell } = await leaveLesson();
  await guide.startTutorial();
  draw('more');
  const { save } = library.library;
  library.library.save = async () => {
    throw new Failure('No space left.');
  };
  await guide.exitTutorial();
  // The node that could not be saved is still there too, so nothing drawn since the last save is
  // lost.
  expect(canvas.getState().nodes).toMatchObject([{ id: 'practice' }, { id: 'more' }]);
  expect(guide.isPracticing()).toBe(true);
  expect(tell).toHaveBeenCalledExactlyOnceWith(
    'The tutorial could not be saved. It is still open so your progress is not lost.',
  );

  // With saving possible again the same way out works, so the failed attempt must not leave the
  // guide stuck.
  library.library.save = save;
  await guide.exitTutorial();
  expect(canvas.getState().nodes).toMatchObject([{ id: 'work' }]);
});

test('a practice canvas that can’t be read just now costs no progress', async () => {
  const { guide, library, progress, canvas } = await leaveLesson();
  // Fails for one read only. A canvas that can't be read must not be taken for one that is gone,
  // since that would begin the lesson anew and raise restartCount to 1.
  vi.spyOn(library.library, 'load').mockRejectedValueOnce(new Failure('The backend starts again'));
  await guide.startTutorial();
  expect(progress()).toMatchObject({ restartCount: 0, currentStepId: steps[3] });
  await guide.startTutorial();
  expect(canvas.getState().nodes).toMatchObject([{ id: 'practice' }]);
});

test('a start that is cut off leaves no second practice canvas behind', async () => {
  const { guide, library } = await openWindow();
  const { save } = library.library;
  // Resolves once the practice canvas is in the library, while the save itself never returns. The
  // start thus hangs between storing the canvas and going on, as if the window had been closed
  // there.
  const begun = new Promise<void>((isSaved) => {
    library.library.save = async (project) => {
      await save(project);
      isSaved();
      return new Promise(() => {});
    };
  });
  // Not awaited, because this start never ends.
  void guide.startTutorial();
  await begun;

  library.library.save = save;
  const next = await openWindow(library);
  await next.guide.startTutorial();
  expect(next.progress().status).toBe('in_progress');
  // The second start has to take up the canvas that the first one stored; a new one would make
  // two.
  expect(library.projects.size).toBe(1);
});

test('a lesson is not begun for somebody else who signs in meanwhile', async () => {
  const { guide, canvas, project, progress } = await openWindow();
  // Left running, so that the account changes in the middle of the start.
  const starting = guide.startTutorial();
  await project.switchAccount('ben');
  guide.follow('ben', undefined);
  await starting;
  expect(progress().status).toBe('not_started');
  // The canvas shown now is that of 'ben', and the start begun for 'ada' must not put a lesson on
  // it.
  expect(canvas.getState().workflowId).toBeUndefined();
});

test('a lesson goes on after a restart of the application, and anew when its canvas is gone', async () => {
  const first = await openWindow();
  await first.guide.startTutorial();
  first.draw('practice');
  first.take(3);
  await first.project.save();

  const second = await openWindow(first.library);
  // True without another start, because the project opens the practice canvas again by itself.
  expect(second.guide.isPracticing()).toBe(true);
  expect(second.progress().currentStepId).toBe(steps[3]);

  await second.project.remove(second.canvas.getState().workflowId ?? '');
  await second.guide.startTutorial();
  // With its canvas removed the lesson can't go on, so this start counts as a restart: a new
  // title, the first step and a restartCount of 1.
  expect(second.canvas.getState().title).toBe('Quickstart · Hummingbird 2');
  expect(second.progress()).toMatchObject({ currentStepId: steps[0], restartCount: 1 });
});

test('a closed welcome stays closed after a restart, until the account signs out', async () => {
  const isDismissed = async () => (await openWindow()).guide.store.getState().isWelcomeDismissed;
  (await openWindow()).guide.dismissWelcome();
  // The second window has a guide of its own, so it can know of the closed welcome only from what
  // was kept outside the first.
  expect(await isDismissed()).toBe(true);
  forgetAccount();
  expect(await isDismissed()).toBe(false);
});

test('a second tab that only hears of the account takes nothing from the lesson in the first', async () => {
  // Opened before the lesson begins, so this tab's own record still says that nothing was started.
  const second = await openWindow();
  const first = await openWindow(second.library);
  await first.guide.startTutorial();
  first.draw('practice');
  first.take(3);
  await first.project.save();
  // A timer fires only after the waiting promises have run, so the first tab has sent its progress
  // by then.
  await new Promise((done) => setTimeout(done));
  const tutorials = [{ ...entry, status: 'in_progress', completedSteps: at(3) }];
  // This brings the three steps but no practice canvas. If the tab wrote its own record over the
  // stored one, the first tab's canvas would be forgotten and the next start would begin anew.
  second.guide.follow('ada', { tutorials, rewards: [] });

  const later = await openWindow(second.library);
  await later.guide.startTutorial();
  expect(later.canvas.getState().nodes).toMatchObject([{ id: 'practice' }]);
  expect(later.progress()).toMatchObject({ restartCount: 0, currentStepId: steps[3] });
});

test('each step is told once, and what did not arrive comes again', async () => {
  vi.useFakeTimers();
  try {
    const { guide, sendProgress, take, sent, progress } = await openWindow();
    sendProgress.mockRejectedValueOnce(new Failure('Away'));
    // Unlike the first failure this one is final: an update refused with 422 is dropped, or it
    // would hold up the others behind it.
    sendProgress.mockRejectedValueOnce(new Failure('Refused', { statusCode: 422 }));
    const rewards = [
      { rewardId: QUICKSTART_TUTORIAL.rewardId, granted: true, grantedAt: '2026-12-31T10:00:00Z' },
    ];
    await guide.startTutorial();
    take(10);
    sendProgress.mockResolvedValue({ onboarding: { tutorials: [], rewards } });
    guide.finishMorlyLater();
    // The lesson is finished here, but the reward counts as granted only when an answer of the
    // account service lists it.
    expect(progress().rewardStatus).toBe('syncing');
    await vi.advanceTimersByTimeAsync(4999);
    expect(sent()).toEqual(['started']);
    // At 5000 ms the queue starts again: 'started' goes out a second time and is refused, then the
    // ten steps and 'completed' follow in order. That makes thirteen calls with the first.
    await vi.advanceTimersByTimeAsync(1);
    expect(sent()).toEqual([
      'started',
      'started',
      ...Array(10).fill('step_completed'),
      'completed',
    ]);
    expect(guide.store.getState().record.pendingServerUpdates).toEqual([]);
    expect(progress()).toMatchObject({ status: 'completed', rewardStatus: 'granted' });
  } finally {
    // Later tests wait for a real setTimeout, which would never fire if a failed check left the
    // fake timers in place.
    vi.useRealTimers();
  }
});

test('an account service that knows no lessons is asked once, and told after the next start', async () => {
  const { guide, sendProgress, take, library } = await openWindow();
  sendProgress.mockRejectedValue(new Failure('Not found', { statusCode: 404 }));
  await guide.startTutorial();
  take(2);
  await new Promise((done) => setTimeout(done));
  expect(sendProgress).toHaveBeenCalledOnce();
  // The start and the two steps stay in storage, although after the first 404 nothing more was
  // sent.
  expect(JSON.parse(memory.get(KEY) ?? '').pendingServerUpdates).toHaveLength(3);

  // This window's account service answers normally, so the three stored updates go out in their
  // old order.
  const again = await openWindow(library);
  await new Promise((done) => setTimeout(done));
  expect(again.sent()).toEqual(['started', 'step_completed', 'step_completed']);
});

/**
 * Has to stand above the table below, which is evaluated as the module loads. Tests further up may
 * use it as well, since their bodies run later.
 */
const entry = {
  tutorialId: QUICKSTART_TUTORIAL.id,
  version: 5,
  completedSteps: {},
  restartCount: 0,
};
const at = (count: number) =>
  Object.fromEntries(steps.slice(0, count).map((id) => [id, '2026-12-31T10:00:00Z']));

// The first entry has no status and the third has 'paused', yet startedAt leads to in_progress and
// skippedAt to skipped. Two completed steps put the first one at steps[2].
test.each([
  {
    what: 'goes on where another device has left it',
    tutorials: [{ ...entry, startedAt: '2026-12-31T10:00:00Z', completedSteps: at(2) }],
    state: { status: 'in_progress', currentStepId: steps[2] },
  },
  {
    what: 'counts for nothing in another version',
    tutorials: [{ ...entry, version: 4, status: 'completed' }],
    state: { status: 'not_started', currentStepId: steps[0] },
  },
  {
    what: 'keeps a status that it knows',
    tutorials: [{ ...entry, status: 'paused', skippedAt: '2026-12-31T10:00:00Z' }],
    state: { status: 'skipped' },
  },
])('the account’s progress $what', async ({ tutorials, state }) => {
  const { progress } = await openWindow(createLibrary(), { tutorials, rewards: [] });
  expect(progress()).toMatchObject(state);
});

test('older news of the account takes no step back', async () => {
  const { guide, take, progress } = await openWindow();
  await guide.startTutorial();
  take(4);
  // Lets the four steps be sent first, so that they are not kept merely because they still wait in
  // the queue.
  await new Promise((done) => setTimeout(done));
  const tutorials = [{ ...entry, status: 'in_progress', completedSteps: at(3) }];
  guide.follow('ada', { tutorials, rewards: [] });
  // The account names three steps and the record has four; the longer progress holds, which makes
  // the fifth step current.
  expect(progress().currentStepId).toBe(steps[4]);
});

test('a lesson that was finished just before a power cut stays finished', async () => {
  const { guide, take, library } = await openWindow();
  await guide.startTutorial();
  take(10);
  // The browser writes its storage to the disk only every few seconds.
  const onDisk = memory.get(KEY) ?? '';
  // The ten steps are recorded here, but not all of them have been told, and the finish is still
  // to come.
  expect(JSON.parse(onDisk).pendingServerUpdates).not.toEqual([]);
  guide.finishMorlyLater();
  await new Promise((done) => setTimeout(done));
  // Puts back the storage from before the finish, as if the later writes had been lost.
  memory.set(KEY, onDisk);
  const completedAt = '2026-12-31T10:00:00Z';
  const told = { ...entry, startedAt: completedAt, completedSteps: at(10) };
  const finished = { ...told, status: 'completed', completedAt };
  const after = await openWindow(library, { tutorials: [finished], rewards: [] });
  expect(after.progress().status).toBe('completed');
  // The account already knows all that was waiting in the old record, so none of it is sent again.
  expect(after.sent()).toEqual([]);

  // What the account doesn't know yet is still newer.
  memory.set(KEY, onDisk);
  // Here the account lacks the tenth step, so the record's ten hold and there is still something
  // to send.
  const earlier = { ...told, status: 'in_progress', completedSteps: at(9) };
  const online = await openWindow(library, { tutorials: [earlier], rewards: [] });
  expect(online.progress().currentStepId).toBe(steps[10]);
  expect(online.sent()).not.toEqual([]);
});

// One record without a state, one that doesn't parse and one with version 4 under the key of
// version 5: each counts as no record, and none may make the start fail.
test.each([
  '{"schemaVersion":1}',
  'no JSON',
  JSON.stringify({ schemaVersion: 1, state: { tutorialId: QUICKSTART_TUTORIAL.id, version: 4 } }),
])('a record that can’t be read begins anew: %s', async (stored) => {
  memory.set(KEY, stored);
  const { progress } = await openWindow();
  expect(progress().status).toBe('not_started');
});
