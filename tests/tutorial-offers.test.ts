/*
 * Drives one running application through several new accounts and checks when it offers the
 * tutorials, where the card lies, and when it keeps quiet. The tests share the application and its
 * storage, so each signs up anew instead of starting from nothing. What the page remembers is
 * changed in localStorage and takes effect through reload. arriveWithProject brings an account to
 * a canvas with work on it, and startNewCanvas goes from there to an empty one.
 */
import { renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { startApplication } from './kit/application.ts';
import { askShell } from './kit/ask-shell.ts';
import { findBarriers } from './kit/axe.ts';
import { makeNode } from './kit/make-node.ts';
import { signUpAnew } from './kit/new-account.ts';
import { runApplication } from './kit/run-application.ts';

const CARD = 'onboarding-blank-canvas-card';
const NOTICE = 'onboarding-existing-user-card';

/**
 * The application is replaced when a test restarts it, so the helpers read running.application at
 * each call. A window kept from before the restart would be a closed one.
 */
const running = runApplication({ isShared: true, isNewcomer: true });
const { find } = running;

/** Waits until the last project has been looked for, and opened if there is one. */
const waitForProject = () =>
  running.application.window.locator('[data-testid="canvas"][aria-busy="false"]').waitFor();

/** Loads the page anew, after a change to what it keeps. */
async function reload(change = '') {
  // The wait for "load" begins before the reload is triggered, otherwise the event could pass
  // unseen. The timeout lets evaluate return before its page goes away, and the braces keep the
  // constants of the change out of the global scope.
  const { window } = running.application;
  const loaded = window.waitForEvent('load');
  await window.evaluate(`{ ${change}; setTimeout(() => location.reload()) }`);
  await loaded;
  await waitForProject();
}

/** Signs up, and finds a project that was made before. */
async function arriveWithProject(ageMs = 0) {
  // The account has to exist before the cloud can be told its age. The project is saved through
  // the shell, behind the back of the page, so the page is loaded again to open it and to learn of
  // the age.
  const { window } = running.application;
  const email = await signUpAnew(window);
  await waitForProject();
  const account = { method: 'POST', body: JSON.stringify({ email, ageMs }) };
  await fetch(`${running.profile.cloud.url}/sandbox/account`, account);
  const node = makeNode('a', 'Text', { prompt: 'A fox' });
  await askShell(window, 'save-workflow', { title: 'Foxes', nodes: [node] });
  await reload();
  await find('canvas-node-card').waitFor();
}

async function startNewCanvas() {
  await find('topbar-projects').click();
  await find('projects-new').click();
  await find('empty-hint').waitFor();
}

/** What lies at the edges of the window, or opens there. */
const NEIGHBOURS = [
  'empty-hint',
  'queue-indicator',
  'ask-morly-button',
  'new-agent-panel',
  'alert',
  'history-panel',
  'account-button',
  'topbar',
];

/** Which of its neighbours the card covers, if it is to be seen at all. */
const findCovered = () =>
  running.application.window.evaluate<string[]>(`(() => {
    const find = (id) => document.querySelector('[data-testid="' + id + '"]');
    const card = find('${CARD}');
    if (!card || getComputedStyle(card).visibility === 'hidden') return [];
    const own = card.getBoundingClientRect();
    const popups = [...document.querySelectorAll(':popover-open')];
    return [...${JSON.stringify(NEIGHBOURS)}.map(find), ...popups].flatMap((element) => {
      if (!element) return [];
      // The hint is as large as the window, its words are not.
      const range = document.createRange();
      range.selectNodeContents(element);
      const isHint = element.dataset.testid === 'empty-hint';
      const box = (isHint ? range : element).getBoundingClientRect();
      const isApart = box.right <= own.left || box.left >= own.right ||
        box.bottom <= own.top || box.top >= own.bottom;
      return isApart ? [] : [element.dataset.testid ?? element.className];
    });
  })()`);

test('a new account is told of the tutorials beside its work, and offered them on an empty canvas', async () => {
  await arriveWithProject();
  await find(NOTICE).getByText('Tutorials are available').waitFor();
  expect(await findBarriers(running.application.window)).toEqual([]);
  await find('browse-tutorials').click();
  await find('tutorials-settings').waitFor();
  // Opening the tutorials from the notice counts as an answer to it, so it has to go by itself.
  await find(NOTICE).waitFor({ state: 'detached' });
  await running.application.window.keyboard.press('Escape');

  await startNewCanvas();
  await find(CARD).getByText('Build your first image-to-video shot').waitFor();
  expect(await findBarriers(running.application.window)).toEqual([]);
  // Button to the panel it opens. Each panel comes out at an edge where the card might lie.
  const ways = {
    'ask-morly-button': 'new-agent-panel',
    'queue-history-button': 'queue-indicator',
    'toolbar-history': 'history-panel',
  };
  for (const [width, height] of [
    [1024, 700],
    [1440, 900],
    [2560, 1440],
  ] as const) {
    // Nine combinations in all, three sizes with three panels. The overlap is polled after a panel
    // opens, because panel and card may still be moving.
    await running.application.window.setViewportSize({ width, height });
    expect(await findCovered()).toEqual([]);
    for (const [button, opened] of Object.entries(ways)) {
      await find(button).click();
      await find(opened).waitFor();
      await expect.poll(findCovered, { message: `${button} at ${width}` }).toEqual([]);
      // Closes the panel, so that the next button is pressed with nothing else open.
      await running.application.window.keyboard.press('Escape');
    }
    // findCovered also returns an empty list while the card is hidden, so a card that gives way to
    // a panel passes above. This wait makes sure that it is back afterwards.
    await find(CARD).waitFor();
  }

  // A canvas that can't be made leaves the card, which says so.
  const projects = join(running.profile.libraryDir, 'workflows');
  // An ordinary file takes the place of the projects folder, so nothing can be created inside it.
  // Both names have to be restored before the test goes on, since the restart below opens a
  // project again.
  renameSync(projects, `${projects}-away`);
  writeFileSync(projects, '');
  await find('blank-canvas-start').click();
  await find(CARD).getByText('The tutorial canvas could not be created').waitFor();
  await find('alert').waitFor();
  expect(await findCovered()).toEqual([]);
  rmSync(projects);
  renameSync(`${projects}-away`, projects);

  await find('blank-canvas-skip').click();
  await find(CARD).waitFor({ state: 'detached' });
  // Skipping has to outlast the process, not just the page. The restarted application opens the
  // project with a card on it, where the empty-canvas offer has no place, so a new canvas is made
  // before looking.
  await running.application.stop();
  running.application = await startApplication(running.profile);
  await find('canvas-node-card').waitFor();
  await startNewCanvas();
  // Counting doesn't wait for anything. startNewCanvas has already waited for the hint of the
  // empty canvas, which gives the count its moment.
  expect([await find(CARD).count(), await find(NOTICE).count()]).toEqual([0, 0]);

  // Six hours later.
  await reload(`
    const key = Object.keys(localStorage).find((key) => key.includes('onboarding-blank-canvas'));
    localStorage.setItem(key, String(localStorage.getItem(key) - 6 * 3_600_000));
  `);
  // The stored time now lies 6 × 3,600,000 = 21,600,000 ms further back, enough for the offer to
  // return. It still stays away from a canvas with work on it and comes with the next empty one.
  await find('canvas-node-card').waitFor();
  await expect.poll(() => find(CARD).count()).toBe(0);
  await startNewCanvas();
  await find('blank-canvas-start').getByText('Start Quickstart').click();
  await find('topbar-title').getByText('Quickstart · Hummingbird').waitFor();
  await find(CARD).waitFor({ state: 'detached' });
});

test('a new account sees how far it is, and goes on from there', async () => {
  const records = () =>
    running.application.window.evaluate<string[]>(
      "Object.keys(localStorage).filter((key) => key.startsWith('morlavex.onboarding.'))",
    );
  // Accounts of earlier tests have left their records in the same storage. The keys are noted
  // before signing up, so that the one that is new afterwards belongs to this account.
  const others = await records();
  await arriveWithProject();
  const own = (await records()).find((key) => !others.includes(key));
  // Merges the change into the stored state and loads the page anew, which makes it read the
  // record, then opens the tab. Fields that aren't named in the change are left as they are.
  const reachTab = async (change: Record<string, unknown>) => {
    await reload(`
      const key = ${JSON.stringify(own)};
      const record = JSON.parse(localStorage.getItem(key));
      Object.assign(record.state, ${JSON.stringify(change)});
      localStorage.setItem(key, JSON.stringify(record));
    `);
    await find('account-button').click();
    await find('account-tab-tutorials').click();
  };
  const steps = ['image_node_created', 'image_prompt_filled', 'image_result_applied'];
  const status = () => find('tutorial-quickstart-status').textContent();
  const at = new Date().toISOString();

  // Three finished steps out of ten give "3/10", and the progress bar has to report the same 3 to
  // assistive technology. A lesson that was skipped can be started again.
  await reachTab({ status: 'skipped', startedAt: at, skippedAt: at, completedStepIds: steps });
  await expect.poll(status).toBe('3/10');
  await expect
    .poll(() => find('tutorial-quickstart-progress').getAttribute('aria-valuenow'))
    .toBe('3');
  await expect.poll(() => find('tutorial-quickstart-restart').count()).toBe(1);
  expect(await findBarriers(running.application.window)).toEqual([]);

  // Adds no finished steps, so "Complete" follows from the status and not from a count that has
  // reached ten.
  await reachTab({ status: 'completed', completedAt: at, rewardStatus: 'granted' });
  await expect.poll(status).toBe('Complete');
  await find('tutorial-quickstart-reward').getByText('Unlocked permanently').waitFor();
  await find('tutorial-quickstart-replay').click();
  await find('settings').waitFor({ state: 'detached' });
  // The first test has already made a canvas of this name in the shared application, hence the 2.
  await find('topbar-title').getByText('Quickstart · Hummingbird 2').waitFor();
});

test('who begins without the lesson works in a bright window', async () => {
  await signUpAnew(running.application.window);
  await find('onboarding-coachmark').waitFor();
  await addCard(running.application.window, { x: 300, y: 200, type: 'text' });
  await find('canvas-node').waitFor();
  // Waiting for "hidden" is also satisfied when the layer is removed from the page.
  await find('onboarding-layer').waitFor({ state: 'hidden' });
});

test('a new account has the tutorials to itself: the next one on the machine is not asked for it', async () => {
  await arriveWithProject();
  await find(NOTICE).waitFor();
  // A second account signs up on the same machine, while the first still had its notice open. Its
  // empty canvas is awaited before the count, which would otherwise be zero merely because nothing
  // had loaded.
  await signUpAnew(running.application.window);
  await find('empty-hint').waitFor();
  expect([await find(CARD).count(), await find(NOTICE).count()]).toEqual([0, 0]);
});

test('an old account is left alone', async () => {
  // Thirty days, 2,592,000,000 ms. The account is otherwise set up like the new ones, so its age
  // alone makes the difference.
  const MONTH_MS = 30 * 86_400_000;
  await arriveWithProject(MONTH_MS);
  await startNewCanvas();
  expect([await find(CARD).count(), await find(NOTICE).count()]).toEqual([0, 0]);
});
