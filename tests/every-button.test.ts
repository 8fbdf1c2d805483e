import type { Page } from 'playwright-core';
import { beforeAll, expect, test } from 'vitest';
import { signUp } from './application.ts';
import { runApplication } from './run-application.ts';

/**
 * Buttons are found without being listed: whatever is visible is pressed, then whatever appeared by
 * that, and so on. Only a new place that no button leads to needs a line here.
 */
const starts: Record<string, (window: Page) => Promise<void>> = {
  'the empty canvas': async () => {},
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

const running = runApplication({ isShared: true, isSignedIn: true });
/** The system's own window, which leaves the page as it is. */
let asksForFile = false;

beforeAll(() => {
  running.application.window.on('filechooser', () => {
    asksForFile = true;
  });
});

const pressed = new Set<string>();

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

test.each(Object.keys(starts))(
  'every button around %s does something',
  { timeout: 600_000 },
  async (start) => {
    const idle: string[] = [];
    const paths: string[][] = [[]];
    for (const path of paths) {
      await goTo(start, path);
      const found = (await visibleButtons()).filter(isNew);
      const closed = found.some(isMenuEntry) ? await appearanceWithoutMenu() : '';
      for (const button of found) {
        if (!isNew(button)) continue;
        pressed.add(kindOf(button));
        await goTo(start, path);
        const isUseful = isMenuEntry(button)
          ? await doesMoreThanClose(button, closed)
          : await changesSomething(button);
        if (isUseful) {
          const leadsOn = (await visibleButtons()).some(isNew);
          if (leadsOn) paths.push([...path, button]);
        } else idle.push([...path, button].join(' → '));
      }
    }
    expect(idle).toEqual([]);
  },
);

async function goTo(start: string, path: readonly string[]) {
  const { window } = running.application;
  // Whatever was switched on goes off again.
  await window.evaluate(`for (const key of Object.keys(localStorage)) {
    if (key.startsWith('morlavex-')) localStorage.removeItem(key);
  }`);
  await window.reload();
  const canvas = window.locator('[data-testid="canvas"][aria-busy="false"]');
  const signIn = window.getByLabel('Password');
  await canvas.or(signIn).first().waitFor();
  // The way out has been pressed as well.
  if (await signIn.isVisible()) await signUp(window, `${crypto.randomUUID()}@example.com`);
  await window.keyboard.press('Control+a');
  await window.keyboard.press('Delete');
  await starts[start]?.(window);
  for (const button of path) await press(button);
}

function testId(id: string) {
  return `[data-testid="${id}"]`;
}

const find = (button: string) => running.application.window.locator(button).first();
const press = (button: string) => find(button).click({ timeout: 5_000 });

/** The selectors of the buttons that a person could press now. */
const visibleButtons = () =>
  running.application.window
    .locator('button:visible:enabled:not([aria-disabled="true"])')
    .evaluateAll((buttons) =>
      buttons
        // Of a list of choices one stands for all.
        .filter((button) => {
          const choice = ':is([role="option"]:not([aria-selected="true"]), [aria-checked="false"])';
          const list = '[role="listbox"], [role="menu"], [role="radiogroup"]';
          const first = button.closest(list)?.querySelector(choice);
          return !['option', 'menuitemradio', 'radio'].includes(button.role) || button === first;
        })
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

const isMenuEntry = (button: string) => button.includes('context-menu-item');

async function appearanceWithoutMenu() {
  const { window } = running.application;
  await window.keyboard.press('Escape');
  await window.waitForTimeout(300);
  // The first was for a flyout that had opened under the pointer.
  if ((await window.getByRole('menu').count()) > 0) await window.keyboard.press('Escape');
  return appearance();
}

/** Every menu closes when an entry is pressed: what counts is what is different then. */
async function doesMoreThanClose(button: string, closed: string) {
  // Such an entry opens what it has as soon as the pointer is there.
  const opensMore = (await find(button).getAttribute('aria-haspopup')) === 'menu';
  if (opensMore || clipboardEntries.includes(button)) return changesSomething(button);
  asksForFile = false;
  await press(button);
  return (await appearance()) !== closed || asksForFile;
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
    await find(button).hover({ timeout: 5_000 });
    await window.waitForTimeout(300);
  }
  await window.evaluate(WATCH);
  asksForFile = false;
  await press(button);
  if ((await hasChanged()) || asksForFile) return true;
  if (!(await find(button).isVisible())) return true;
  // Names are edited that way.
  await find(button).dblclick({ timeout: 5_000 });
  return hasChanged();
}

/**
 * Notes any change on the page but those that come without a press: tooltips go as soon as one
 * presses anything, and a status, such as that the canvas is saved, changes by itself.
 */
const WATCH = `{
  const comesByItself = (node) =>
    Boolean((node.closest ? node : node.parentElement)?.closest('[role="tooltip"], [role="status"]'));
  const isReal = ({ type, target, attributeName, addedNodes, removedNodes }) => {
    if (comesByItself(target) || attributeName?.startsWith('data-tt-')) return false;
    return type !== 'childList' || ![...addedNodes, ...removedNodes].every(comesByItself);
  };
  new MutationObserver((changes) => {
    if (changes.some(isReal)) document.documentElement.dataset.changed = 'true';
  }).observe(document.body, {
    subtree: true, childList: true, attributes: true, characterData: true,
  });
}`;

/** A page that was left has changed as well. */
const hasChanged = () =>
  running.application.window
    .waitForFunction('document.documentElement.dataset.changed', null, { timeout: 1_500 })
    .then(
      () => true,
      (error: Error) => !error.message.includes('Timeout'),
    );

test('what does nothing is found: a button, and a menu entry that only closes its menu', async () => {
  const { window } = running.application;
  await goTo('the menu of a node', []);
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
