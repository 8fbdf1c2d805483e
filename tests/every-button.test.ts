import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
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

/** The buttons found so far. */
const found = new Set<string>([
  // Only explains, and does that before it is pressed.
  testId('mcp-connect-access'),
  // Is there for a moment, until the card says what it lacks.
  testId('generation-cancel'),
]);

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

/** One of the starts, and the buttons that lead on from there. */
type Way = readonly [start: string, ...buttons: string[]];

/** A button, and the way to the place where it was found. */
interface Found {
  way: Way;
  button: string;
}

const restart = testId('restart-now');

/**
 * Whoever signs out leaves the projects behind whose buttons are known by then, and a restart brings back
 * the cards that were deleted.
 */
const isWayOut = ({ button }: Found) => [testId('sign-out'), restart].includes(button);

/** These take their neighbours away, and are pressed after them. */
const isWayBack = ({ button }: Found) =>
  /close|cancel|dismiss|later|keep/.test(button) || button === testId('topbar-settings-save');

test('what does nothing is found: a button, and a menu entry that only closes its menu', async () => {
  const { window } = running.application;
  expect(await walk(['an image'])).toBe(true);
  await window.evaluate(`{
    const idle = document.createElement('button');
    idle.dataset.testid = 'idle';
    idle.textContent = 'Idle';
    idle.style = 'position: fixed; top: 80%; left: 50%';
    document.body.append(idle);
  }`);
  expect(await visibleButtons()).toContain('[data-testid="idle"]');
  expect(await doesSomething('[data-testid="idle"]')).toBe(false);

  await window.getByTestId('canvas-node').click({ button: 'right' });
  expect(await doesMoreThanClose('[data-testid="idle"]', 1_000)).toBe(false);
  await startAnew();
});

test('every button does something', { timeout: 600_000 }, async () => {
  let pressed = 0;
  const idle: string[] = [];
  const waysOut: Found[] = [];
  const missed = new Set<string>();
  /** They began with what an earlier press had left behind. */
  const lostWays = new Set<string>();
  for (const start of Object.keys(starts)) {
    expect(await reach([start]), start).toBe(true);
    await pressAll(await findNew([start]));
  }
  await pressAll(waysOut);
  expect(idle).toEqual([]);
  expect(pressed).toBeGreaterThan(100);

  /** Presses the buttons, each followed by those that it has brought. */
  async function pressAll(waiting: Found[]) {
    for (let next = waiting.pop(); next; next = waiting.pop()) {
      const { way, button } = next;
      const isUseful = lostWays.has(String(way)) ? undefined : await tryOut(next);
      if (isUseful === undefined) {
        // Another way may lead to it.
        if (!missed.has(kindOf(button))) found.delete(kindOf(button));
        missed.add(kindOf(button));
        lostWays.add(String(way));
        continue;
      }
      pressed += 1;
      if (!isUseful) idle.push([...way, button].join(' → '));
      const news = await findNew([...way, button]);
      waysOut.unshift(...news.filter(isWayOut));
      waiting.push(...news.filter((one) => !isWayOut(one)));
    }
  }
});

/** The buttons that the last press has left visible. */
let shown: string[] = [];

/** The buttons that nobody has found before, the first to be pressed at the end. */
async function findNew(way: Way): Promise<Found[]> {
  const news: Found[] = [];
  shown = await visibleButtons();
  for (const button of shown) {
    if (found.has(kindOf(button))) continue;
    found.add(kindOf(button));
    news.push({ way, button });
  }
  return [...news.filter(isWayBack), ...news.filter((one) => !isWayBack(one))];
}

/**
 * Whether the button does something. Undefined if it has gone by itself, or can't be pressed any more.
 */
async function tryOut({ way, button }: Found) {
  const isThere = await reach(way, button);
  shown = [];
  if (!isThere) return undefined;
  try {
    return (await doesSomething(button)) || (await doesSomethingAnew(way, button));
  } catch (error) {
    if (await canBePressed(button)) throw error;
    return undefined;
  }
}

/** Goes to the end of a way, and answers whether the button is there. */
async function reach(way: Way, button?: string) {
  await holdAnswers([...way, button].includes(stopsAnswer));
  const { window } = running.application;
  if (button) {
    if (shown.includes(button) && (await canBePressed(button))) return true;
    // Perhaps only a menu is in the way.
    await window.keyboard.press('Escape');
    if ((await visibleButtons()).includes(button)) return true;
  }
  window.setDefaultTimeout(SHORT_PATIENCE_MS);
  try {
    if ((await clearCanvas(SHORT_PATIENCE_MS)) && (await walk(way, button))) return true;
    // Something that was pressed before is in the way.
    window.setDefaultTimeout(30_000);
    await startAnew();
    window.setDefaultTimeout(SHORT_PATIENCE_MS);
    return await walk(way, button);
  } finally {
    window.setDefaultTimeout(30_000);
  }
}

/** How long to look for a way before the page is loaded anew. */
const SHORT_PATIENCE_MS = 2_000;

/** Tries it again from the beginning: another button may be the reason that this one did nothing. */
async function doesSomethingAnew(way: Way, button: string) {
  await startAnew();
  return (await walk(way, button)) && (await doesSomething(button));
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

/** Answers whether the way leads to its end, and to the button there. */
async function walk([start, ...buttons]: Way, button?: string) {
  try {
    await starts[start]?.(running.application.window);
    for (const step of buttons) await press(step);
    if (button) await find(button).waitFor();
    return true;
  } catch {
    return false;
  }
}

async function startAnew() {
  await reload();
  await clearCanvas();
}

/** Answers whether nothing is left. */
async function clearCanvas(patience = 30_000) {
  const { window } = running.application;
  // No key closes this window.
  const closeProviders = window.getByTestId('api-provider-close');
  if (await closeProviders.isVisible()) await closeProviders.click();
  for (const end = Date.now() + patience; Date.now() < end; ) {
    for (const key of ['Escape', 'Escape', 'Control+a', 'Delete']) await window.keyboard.press(key);
    await window.evaluate(MOVE_BACK);
    if ((await window.getByTestId('canvas-node').count()) === 0) return true;
  }
  return false;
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

async function reload() {
  const { window } = running.application;
  // Whatever was switched on goes off again. The page reloads itself: from outside it would be closed.
  await loadAnew(() =>
    window.evaluate(`for (const key of Object.keys(localStorage)) {
      if (key.startsWith('morlavex-')) localStorage.removeItem(key);
    }
    setTimeout(() => location.reload());`),
  );
  // The way out has been pressed as well.
  if (!(await window.getByLabel('Password').isVisible())) return;
  await signUp(window, `${crypto.randomUUID()}@example.com`);
  hasAgreed = false;
}

/** Does what makes the page load itself, and waits until it can be used again. */
async function loadAnew(cause: () => Promise<unknown>) {
  const { window } = running.application;
  const loaded = window.waitForEvent('load');
  await cause();
  await loaded;
  const canvas = window.locator('[data-testid="canvas"][aria-busy="false"]');
  await canvas.or(window.getByLabel('Password')).first().waitFor();
}

function testId(id: string) {
  return `[data-testid="${id}"]`;
}

const find = (button: string) => running.application.window.locator(button).first();

/** "Send", for example, can be pressed while a file is being attached, but not without any. */
const canBePressed = async (button: string) =>
  (await find(button).isVisible()) && (await find(button).isEnabled());

/** What the assistant asks only once, however often one goes the same way. */
const agreement = testId('new-agent-agree');
let hasAgreed = false;

/** Some can be pressed only while the pointer is on what they belong to. */
const pointAt = (button: string) => find(button).hover({ force: true });

async function press(button: string) {
  if (button === agreement && hasAgreed) return;
  await pointAt(button);
  await click(button);
}

async function click(button: string) {
  // One click on a name selects what it belongs to. It says how to edit it.
  const isName = (await find(button).getAttribute('title'))?.startsWith('Double-click');
  const act = () => find(button).click({ clickCount: isName ? 2 : 1 });
  await (button === restart ? loadAnew(act) : act());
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
        // Beside an open menu a press only closes that.
        .filter((button) => {
          const menus = '[role="menu"]:not([inert] *), [popover="auto"]';
          return [...button.ownerDocument.querySelectorAll(menus)].every(
            (menu) => menu.contains(button) || !menu.checkVisibility(),
          );
        })
        .filter((button) => {
          const { left, top, width, height } = button.getBoundingClientRect();
          const middle = [left + width / 2, top + height / 2] as const;
          return button.contains(button.ownerDocument.elementFromPoint(...middle));
        })
        .map((button) => {
          const selector = button.dataset.testid
            ? `[data-testid="${button.dataset.testid}"]`
            : `button[aria-label="${button.ariaLabel}"]`;
          // Of several cards, the first stands for all.
          return button === button.ownerDocument.querySelector(selector) ? selector : '';
        })
        .filter(Boolean),
    );

/** How long a button may take to do something. */
const PATIENCE_MS = 5_000;

/** What these do is seen on the clipboard, or depends on it. */
const clipboardEntries = ['copy', 'paste'].map((item) => testId(`context-menu-item-${item}`));

async function doesSomething(button: string) {
  const opensMenu = (await find(button).getAttribute('aria-haspopup')) !== null;
  if (button.includes('context-menu-item') && !opensMenu && !clipboardEntries.includes(button))
    return doesMoreThanClose(button);
  const { window } = running.application;
  const watch = () => window.evaluate(`(${WATCH})(${JSON.stringify(button)})`);
  asksForFile = false;
  // What opens a menu may do so as soon as the pointer is there.
  if (opensMenu) await watch();
  await pointAt(button);
  if (!opensMenu) await watch();
  await click(button);
  // A page that was left has changed as well.
  return happens(() => window.evaluate<boolean>('globalThis.watch?.hasChanged() ?? true'));
}

/** Every menu closes when an entry is pressed: what counts is what is different then. */
async function doesMoreThanClose(entry: string, patience?: number) {
  const before = await appearance();
  asksForFile = false;
  await press(entry);
  const { window } = running.application;
  await expect.poll(() => window.getByRole('menu').count()).toBe(0);
  return happens(async () => (await appearance()) !== before, patience);
}

async function happens(hasHappened: () => Promise<boolean>, patience = PATIENCE_MS) {
  for (const end = Date.now() + patience; Date.now() < end; await pause(20)) {
    // Fails while another page is being loaded.
    if (asksForFile || (await hasHappened().catch(() => false))) return true;
  }
  return false;
}

/** How the canvas looks beside its menu, whatever ids its nodes have this time. */
async function appearance() {
  const { window } = running.application;
  return `${await window.getByRole('dialog').count()} ${await window.evaluate(APPEARANCE)}`;
}

/** A card hides its panel and its connectors while a menu is open. */
const APPEARANCE = `{
  const canvas = document.querySelector('[data-testid="canvas-background"]').cloneNode(true);
  for (const panel of canvas.querySelectorAll('[data-testid="node-controls"]')) panel.remove();
  for (const connector of canvas.querySelectorAll('[data-shown]')) delete connector.dataset.shown;
  canvas.innerHTML.replace(/[0-9a-f]{8}-[0-9a-f-]{27}/g, 'id');
}`;

/**
 * Waits until the page is at rest, and then notes any change but those that come without a press:
 * tooltips go as soon as one presses anything, a status, such as that the canvas is saved, changes by
 * itself, and what was closed before is taken away after it has faded out.
 */
const WATCH = `async (button) => {
  const pressed = document.querySelector(button);
  globalThis.watch?.observer.disconnect();
  const focused = document.activeElement;
  let hasChanged = false;
  const comesByItself = (node) =>
    Boolean((node.closest ? node : node.parentElement)?.closest('[role="tooltip"], [role="status"]'));
  const isFaded = (node) => node.matches?.('[inert], [data-leaving], dialog:not([open])');
  const isReal = ({ type, target, attributeName, addedNodes, removedNodes }) => {
    if (comesByItself(target) || attributeName?.startsWith('data-tt-')) return false;
    if (type !== 'childList') return true;
    return ![...addedNodes].every(comesByItself) ||
      ![...removedNodes].every((node) => comesByItself(node) || isFaded(node));
  };
  const observer = new MutationObserver((changes) => {
    hasChanged ||= changes.some(isReal);
  });
  observer.observe(document.body, {
    subtree: true, childList: true, attributes: true, characterData: true,
  });
  globalThis.watch = {
    observer,
    hasChanged: () => hasChanged || !pressed?.checkVisibility() ||
      // Some buttons only take one to where one writes.
      (document.activeElement !== focused &&
        document.activeElement.matches('input, textarea, [contenteditable]')),
  };
  for (let calm = 0, frame = 0; calm < 3 && frame < 60; frame += 1) {
    hasChanged = false;
    await new Promise(requestAnimationFrame);
    calm = hasChanged ? 0 : calm + 1;
  }
  hasChanged = false;
}`;
