import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { signUp } from './kit/application.ts';
import { runApplication } from './kit/run-application.ts';

/**
 * Buttons are found without being listed: whatever is visible is pressed, then whatever appeared by
 * that, and so on. Only a new place that no button leads to needs a line here.
 */
const starts: Record<string, (window: Page) => Promise<void>> = {
  'the empty canvas': async () => {},
  // Buttons lead to these two as well, but only before or after the canvas has saved itself.
  'the question about unsaved changes': async (window) => {
    const question = window.getByRole('alertdialog');
    while (!(await question.isVisible())) {
      await add(window, 'text');
      await window.getByTestId('topbar-settings').click();
      await window.getByTestId('topbar-settings-new').click();
      await question.or(window.getByTestId('empty-hint')).waitFor();
    }
  },
  'a saved project': async (window) => {
    await add(window, 'text');
    await window.keyboard.press('Control+s');
    await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
    await window.getByTestId('topbar-projects').click();
    await window.getByTestId('project-row').first().hover();
  },
  'the menu of the canvas': async (window) => {
    await add(window, 'text');
    await window.mouse.click(200, 700, { button: 'right' });
  },
  'the menu of a double click': (window) => window.mouse.dblclick(700, 300),
  'a text': (window) => add(window, 'text'),
  'an image': (window) => add(window, 'image'),
  'the menu of a node': async (window) => {
    await add(window, 'text');
    await window.getByTestId('canvas-node').click({ button: 'right' });
  },
  'the menu of a selection': async (window) => {
    await add(window, 'image');
    await window.keyboard.press('Control+d');
    await window.keyboard.press('Control+a');
    await window.getByTestId('canvas-node-card').last().click({ button: 'right' });
  },
};

async function add(window: Page, type: 'text' | 'image') {
  await window.mouse.dblclick(700, 300);
  await window.getByTestId(`context-menu-item-${type}`).click();
  await window.getByTestId('context-menu-add-nodes').waitFor({ state: 'detached' });
}

const running = runApplication({
  isShared: true,
  isSignedIn: true,
  prepare: ({ env, folder }) => {
    env.MORLAVEX_SANDBOX_MICROPHONE = '1';
    // The system's own question for a file would take the window's input.
    env.MORLAVEX_SANDBOX_DIALOGS = join(folder, 'dialogs');
    const notes = join(folder, 'notes.txt');
    writeFileSync(notes, 'A boat in the rain');
    writeFileSync(env.MORLAVEX_SANDBOX_DIALOGS, JSON.stringify({ filePaths: [notes] }));
  },
});
/** The system's own window, which leaves the page as it is. */
let asksForFile = false;

beforeAll(() => {
  running.application.window.on('filechooser', () => {
    asksForFile = true;
  });
});

/** This one only explains, and does that before it is pressed. */
const pressed = new Set<string>([testId('mcp-connect-access')]);

/** Of what comes in lists, one stands for all. */
const families = [
  'api-provider-console',
  'api-provider-delete',
  'api-provider-validate',
  'api-provider-model',
  'model-picker-provider',
  'model-picker-option',
  'model-picker-favorite',
  'node-library-item',
  'topbar-zoom',
];
const kindOf = (button: string) =>
  families.find((family) => button.startsWith(`[data-testid="${family}-`)) ?? button;
const isNew = (button: string) => !pressed.has(kindOf(button));

/** What these do is seen on the clipboard, or depends on it. */
const clipboardEntries = ['copy', 'paste'].map((item) => testId(`context-menu-item-${item}`));

test('every button does something', { timeout: 600_000 }, async () => {
  const idle: string[] = [];
  const places: Place[] = Object.keys(starts).map((start) => ({ way: [start] }));
  // Last, since whoever signs out leaves the projects behind whose buttons are known by then.
  const waysOut: Place[] = [];
  for (let turn = 0; turn < places.length + waysOut.length; turn += 1) {
    if (turn === places.length) places.push(...waysOut.splice(0));
    const { way, buttons, isWayOut } = places[turn]!;
    if (!buttons) {
      await startAnew();
      await walk(way);
    }
    const found = (buttons ?? (await visibleButtons())).filter(isNew);
    let closed = '';
    if (found.some(isMenuEntry)) {
      await goTo(way);
      closed = await appearanceWithoutMenu();
    }
    for (const button of found) {
      if (!isNew(button)) continue;
      if (button === testId('sign-out') && !isWayOut) {
        waysOut.push({ way, buttons: [button], isWayOut: true });
        continue;
      }
      pressed.add(kindOf(button));
      await goTo(way, button);
      const isUseful = isMenuEntry(button)
        ? await doesMoreThanClose(button, closed)
        : await changesSomething(button);
      if (isUseful) places.push({ way: [...way, button], buttons: await visibleButtons() });
      else idle.push([...way, button].join(' → '));
    }
  }
  expect(idle).toEqual([]);
});

/** One of the starts, and the buttons that lead on from there. */
type Way = readonly [start: string, ...buttons: string[]];

interface Place {
  way: Way;
  buttons?: string[];
  isWayOut?: boolean;
}

/** How the window looks when it has just been opened. */
let fresh = '';

async function goTo(way: Way, button?: string) {
  await holdAnswers([...way, button].includes(stopsAnswer));
  await clearCanvas();
  if (!(await looksFresh())) await startAnew();
  await walk(way);
  if (!button || (await find(button).isVisible())) return;
  // Some depend on what can't be seen, such as whether anything has been saved yet.
  await startAnew();
  await walk(way);
}

/** Is there only until the assistant has answered. */
const stopsAnswer = testId('new-agent-cancel-run');
let areAnswersHeld = false;

/** Lets the assistant's model think for as long as somebody wants to stop it. */
async function holdAnswers(areHeld: boolean) {
  if (areHeld === areAnswersHeld) return;
  areAnswersHeld = areHeld;
  const fault = { route: 'POST /chat/completions', delayMs: 600_000, times: 100 };
  await fetch(
    `${running.profile.gateway.url}/sandbox/faults`,
    areHeld ? { method: 'POST', body: JSON.stringify(fault) } : { method: 'DELETE' },
  );
}

async function walk([start, ...buttons]: Way) {
  await starts[start]?.(running.application.window);
  for (const button of buttons) await press(button);
}

async function startAnew() {
  await reload();
  await clearCanvas();
  fresh = await running.application.window.evaluate(SIGHT);
}

async function clearCanvas() {
  const { window } = running.application;
  for (const key of ['Escape', 'Escape', 'Control+a', 'Delete']) await window.keyboard.press(key);
  await window.evaluate(MOVE_BACK);
}

/** The canvas follows new nodes, and a new start of the page leaves it there. */
const MOVE_BACK = `{
  const world = document.querySelector('[data-canvas-world]');
  const { e: deltaX, f: deltaY } = new DOMMatrix(world?.style.transform);
  // By lines, as wheels do: a trackpad also hides the ring around the pointer.
  const { DOM_DELTA_LINE: deltaMode } = WheelEvent;
  world?.dispatchEvent(new WheelEvent('wheel', { deltaX, deltaY, deltaMode, bubbles: true }));
  new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)));
}`;

/** Whether nothing is left of the last presses; menus need a moment to go. */
async function looksFresh() {
  for (const end = Date.now() + 300; ; ) {
    if ((await running.application.window.evaluate(SIGHT)) === fresh) return true;
    if (Date.now() > end) return false;
  }
}

async function reload() {
  const { window } = running.application;
  const loaded = window.waitForEvent('load');
  // Whatever was switched on goes off again. The page reloads itself: from outside it would be closed.
  await window.evaluate(`for (const key of Object.keys(localStorage)) {
    if (key.startsWith('morlavex-')) localStorage.removeItem(key);
  }
  setTimeout(() => location.reload());`);
  await loaded;
  const canvas = window.locator('[data-testid="canvas"][aria-busy="false"]');
  const signIn = window.getByLabel('Password');
  await canvas.or(signIn).first().waitFor();
  // The way out has been pressed as well.
  if (!(await signIn.isVisible())) return;
  await signUp(window, `${crypto.randomUUID()}@example.com`);
  hasAgreed = false;
}

/** All that one press could leave to the next: the page but for news, which pass, and its settings. */
const SIGHT = `{
  const page = document.documentElement.cloneNode(true);
  delete page.dataset.changed;
  for (const news of page.querySelectorAll('[role="tooltip"], [role="status"]')) news.remove();
  const settings = Object.entries(localStorage).filter(([key]) => key.startsWith('morlavex-'));
  JSON.stringify([page.outerHTML, settings.sort()]);
}`;

function testId(id: string) {
  return `[data-testid="${id}"]`;
}

const find = (button: string) => running.application.window.locator(button).first();

/** What the assistant asks only once, however often one goes the same way. */
const agreement = testId('new-agent-agree');
let hasAgreed = false;

/** Some can be pressed only while the pointer is on what they belong to. */
const pointAt = (button: string) => find(button).hover({ force: true });

async function press(button: string) {
  if (button === agreement && hasAgreed) return;
  await pointAt(button);
  await find(button).click();
  hasAgreed ||= button === agreement;
}

/** The selectors of the buttons that a person could press now. */
const visibleButtons = () =>
  running.application.window
    .locator('button:visible:enabled:not([aria-disabled="true"])')
    .evaluateAll((buttons) =>
      buttons
        // Of a list of choices one stands for all.
        .filter((button) => {
          const choice = ':is([role="option"]:not([aria-selected="true"]), [aria-checked="false"])';
          const list = '[role="menu"], [role="radiogroup"], [popover]';
          const first = button.closest(list)?.querySelector(choice);
          return !['option', 'menuitemradio', 'radio'].includes(button.role) || button === first;
        })
        // News go by themselves, perhaps before their button is pressed.
        .filter((button) => !button.closest('[data-testid="alert"]'))
        // One is there already.
        .filter((button) => button.role !== 'tab' || button.ariaSelected !== 'true')
        .filter((button) => {
          const { left, top, width, height } = button.getBoundingClientRect();
          const middle = [left + width / 2, top + height / 2] as const;
          return button.contains(button.ownerDocument.elementFromPoint(...middle));
        })
        .map((button) =>
          button.dataset.testid
            ? `[data-testid="${button.dataset.testid}"]`
            : `button[aria-label="${button.ariaLabel}"]`,
        ),
    );

/** How long a button may take to do something. */
const PATIENCE_MS = 5_000;

const isMenuEntry = (button: string) => button.includes('context-menu-item');

async function appearanceWithoutMenu() {
  const { window } = running.application;
  // One that is closed is still drawn for a moment.
  const open = window.locator('[role="menu"]:not([inert] *)');
  // The first may be for a flyout that had opened under the pointer.
  while ((await open.count()) > 0) await window.keyboard.press('Escape');
  return appearance();
}

/** Every menu closes when an entry is pressed: what counts is what is different then. */
async function doesMoreThanClose(button: string, closed: string) {
  const { window } = running.application;
  // Such an entry opens what it has as soon as the pointer is there.
  const opensMore = (await find(button).getAttribute('aria-haspopup')) === 'menu';
  if (opensMore || clipboardEntries.includes(button)) return changesSomething(button);
  asksForFile = false;
  await press(button);
  const hasDoneMore = async () =>
    asksForFile ||
    (await window.getByRole('dialog').count()) > 0 ||
    (await appearance()) !== closed;
  for (const end = Date.now() + PATIENCE_MS; Date.now() < end; ) {
    if (await hasDoneMore()) return true;
  }
  return false;
}

/** How the canvas looks once no menu lies on it, whatever ids its nodes have this time. */
async function appearance() {
  const { window } = running.application;
  await expect.poll(() => window.getByRole('menu').count()).toBe(0);
  const canvas = await window.getByTestId('canvas-background').innerHTML();
  return canvas.replace(/[0-9a-f]{8}-[0-9a-f-]{27}/g, 'id');
}

/** Whether the press does more than the pointer did by resting there. */
async function changesSomething(button: string) {
  const { window } = running.application;
  if (!(await find(button).getAttribute('aria-haspopup'))) {
    await pointAt(button);
    await window.waitForTimeout(300);
  }
  // Pressed beside an open menu it would close that, and seem to have done something.
  await find(button).evaluate((pressed) => {
    for (const menu of pressed.ownerDocument.querySelectorAll(':popover-open')) {
      if (!menu.contains(pressed)) (menu as typeof pressed).hidePopover();
    }
  });
  await window.evaluate(WATCH);
  asksForFile = false;
  await press(button);
  if ((await hasChanged()) || asksForFile) return true;
  if (!(await find(button).isVisible()) || (await isReadyToWrite())) return true;
  // Names are edited that way.
  await find(button).dblclick();
  return hasChanged();
}

/**
 * Notes any change on the page but those that come without a press: tooltips go as soon as one
 * presses anything, and a status, such as that the canvas is saved, changes by itself.
 */
const WATCH = `{
  globalThis.watch?.disconnect();
  delete document.documentElement.dataset.changed;
  const comesByItself = (node) =>
    Boolean((node.closest ? node : node.parentElement)?.closest('[role="tooltip"], [role="status"]'));
  const isReal = ({ type, target, attributeName, addedNodes, removedNodes }) => {
    if (comesByItself(target) || attributeName?.startsWith('data-tt-')) return false;
    return type !== 'childList' || ![...addedNodes, ...removedNodes].every(comesByItself);
  };
  globalThis.watch = new MutationObserver((changes) => {
    if (changes.some(isReal)) document.documentElement.dataset.changed = 'true';
  });
  watch.observe(document.body, {
    subtree: true, childList: true, attributes: true, characterData: true,
  });
}`;

/** Some buttons only take one to where one writes. */
const isReadyToWrite = () =>
  running.application.window.evaluate<boolean>(
    `document.activeElement.matches('input, textarea, [contenteditable]')`,
  );

/** A page that was left has changed as well. */
const hasChanged = () =>
  running.application.window
    .locator('html[data-changed]')
    .waitFor({ state: 'attached', timeout: PATIENCE_MS })
    .then(
      () => true,
      (error: Error) => !error.message.includes('Timeout'),
    );

test('what does nothing is found: a button, and a menu entry that only closes its menu', async () => {
  const { window } = running.application;
  await goTo(['the menu of a node']);
  const closed = await appearanceWithoutMenu();
  await window.evaluate(`{
    const idle = document.createElement('button');
    idle.dataset.testid = 'idle';
    idle.textContent = 'Idle';
    idle.style = 'position: fixed; top: 80%; left: 50%';
    document.body.append(idle);
  }`);
  expect(await visibleButtons()).toContain('[data-testid="idle"]');
  expect(await changesSomething('[data-testid="idle"]')).toBe(false);

  await window.getByTestId('canvas-node').click({ button: 'right' });
  expect(await doesMoreThanClose('[data-testid="idle"]', closed)).toBe(false);
});
