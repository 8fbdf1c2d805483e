/*
 * Checks where the next key goes after something on the canvas was opened, pressed or closed. A
 * card is selected first, so keys that miss their text would delete, move or paste cards, and
 * comparing the cards before and after reveals it. `isLeftAlone` does this comparison, and
 * `pressEach` repeats it for the buttons of a panel. The tests share one canvas, which is set up
 * once, so whatever changes the cards has to be undone before the next check.
 */
import type { Locator } from 'playwright-core';
import { beforeAll, describe, expect, test } from 'vitest';
import { examinePlaces } from './kit/examine-places.ts';
import { examinedCanvas } from './kit/examined-canvas.ts';

const places = examinePlaces();
const { running, find, press, key, open } = places;
const { nodeOf, openMenu, view, openCanvas, makePicture } = examinedCanvas(places);

beforeAll(async () => {
  // With room for each panel, the view stays where it is.
  await running.application.window.setViewportSize({ width: 2600, height: 1500 });
  await openCanvas();
  await makePicture();
  // What the canvas pastes appears only later.
  await running.application.window.evaluate(`pasted = false;
    addEventListener('paste', ({ defaultPrevented, target }) => {
      pasted ||= defaultPrevented && !target.isContentEditable;
    })`);
});

/** They write and correct a text. On the canvas they would delete, select and paste cards. */
const TEXT_KEYS = ['x', 'Backspace', 'Delete', 'Control+a', 'Control+x', 'Control+v', 'Control+a'];

const pressAll = async (...keys: string[]) => {
  // One after the other, as the order of the keys matters: selecting everything has to come before
  // deleting.
  for (const name of keys) await key(name);
};
/** By keyboard, as two quick clicks would open the picture. */
const select = (id: string) => nodeOf(id).focus();
/**
 * Several times, because one Escape may close just the innermost thing, such as a menu within a
 * panel.
 */
const closeAll = () => pressAll('Escape', 'Escape', 'Escape');

/** The cards with their places. */
const cards = () =>
  running.application.window
    .getByTestId('canvas-node')
    .evaluateAll((nodes) =>
      nodes.map((node) => `${node.dataset.nodeId} ${node.style.transform}`).sort(),
    );

/** Answers whether the canvas is the same after keys that are meant for a text. */
async function isLeftAlone() {
  // A list of texts made of id and place, in sorted order. A card that was moved, added or deleted
  // changes it, while a mere change in the order of the elements doesn't.
  const before = await cards();
  // The keys end with Control+a, so the last Backspace empties a text, or deletes all cards if the
  // canvas gets them.
  await pressAll(...TEXT_KEYS, 'Backspace');
  const isWriting = 'document.activeElement.matches("textarea, input, [contenteditable=true]")';
  // Beside a text, undo takes back what was done last, also on the canvas.
  if (await running.application.window.evaluate<boolean>(isWriting))
    await pressAll('x', 'Control+z');
  const isPasted = await running.application.window.evaluate<boolean>('pasted');
  // A paste is known from its event, since its cards may come too late for this comparison.
  if (!isPasted && String(await cards()) === String(before)) return true;
  await closeAll();
  // Brings deleted cards back, so that one leak doesn't spoil the checks after it.
  while ((await cards()).length < before.length) await key('Control+z');
  return false;
}

const visibleButtons = (place: Locator) =>
  place
    .locator('button:visible:enabled:not([popover] *)')
    .evaluateAll((buttons) => buttons.flatMap(({ dataset }) => dataset.testid ?? []));

/**
 * Opens the place again and again, and each time presses another of its buttons, with a choice if it offers
 * some. Answers which of them have left the next key to the canvas.
 */
async function pressEach(place: Locator, show: () => Promise<unknown>, pressed: Set<string>) {
  const leaks: string[] = [];
  // Opens everything anew for each button, as the last one may have closed or changed the place.
  // The buttons are read again each time, so those that appear only later get their turn too.
  while (true) {
    await closeAll();
    await show();
    const next = (await visibleButtons(place)).find((button) => !pressed.has(button));
    if (!next) return leaks;
    // Noted before the click, so no button is tried twice, not even one that leaks, and the loop
    // comes to an end. The set belongs to the caller, who can fill it beforehand or share it
    // between places.
    pressed.add(next);
    const button = place.getByTestId(next).first();
    // Some can be pressed only while the pointer is on their card.
    await button.hover({ force: true });
    await button.click();
    // Takes the last option that isn't chosen already, so that choosing really changes something.
    // A button without a menu simply has none.
    const choice = running.application.window
      .locator(':popover-open :is([role=menuitemradio], [role=option]):not([aria-checked=true])')
      .last();
    if (await choice.isVisible()) await choice.click();
    if (!(await isLeftAlone())) leaks.push(next);
  }
}

test('whatever is pressed in the panel of a card, the next letter changes no card', async () => {
  // Shared by all cards: a button that several panels have is pressed only on the first of them.
  const pressed = new Set<string>();
  // Leaves the id alone: `several translate(10px, 20px)` becomes `several`.
  const ids = (await cards()).map((card) => card.replace(/ translate.*/, ''));
  for (const id of ids) {
    const panel = nodeOf(id).getByTestId('node-controls');
    expect(await pressEach(panel, () => select(id), pressed), id).toEqual([]);
  }
  // With a wrong name for the panel or its buttons, nothing would be pressed and nothing could
  // leak. This number rules that out.
  expect(pressed.size).toBeGreaterThan(8);
});

describe('the next letter stays where one is', () => {
  test.each([
    ['new-agent-panel', 'ask-morly-button'],
    ['history-panel', 'toolbar-history'],
    ['asset-library-panel', 'toolbar-asset-library'],
    ['blueprint-panel', 'toolbar-blueprint'],
  ])('%s', async (panel, opener) => {
    // Counts as pressed from the start, so these are skipped. A closed panel, for one, would have
    // no place of its own left for the next letter.
    const others = new Set([
      'new-agent-close',
      'history-close',
      'asset-library-close',
      'blueprint-close',
      'new-agent-document-upload',
      'agent-jump-to-latest',
    ]);
    const show = async () => {
      // Without a selected card, a key that reaches the canvas would have less to change and could
      // go unnoticed.
      await select('several');
      await open(opener, panel)();
    };
    expect(await pressEach(find(panel), show, others)).toEqual([]);
  });

  test.each<[string, () => Promise<unknown>]>([
    ['the node library', () => open('toolbar-add', 'node-library-item-image-node')()],
    ['the queue', () => open('queue-history-button', 'queue-close-button')()],
    ['the projects', () => open('topbar-projects', 'projects-new')()],
    ['the zoom', () => open('topbar-zoom', 'topbar-zoom-100')()],
    ['the settings', () => open('account-button', 'sign-out')()],
    ['the providers', () => open('topbar-settings', 'topbar-settings-api', 'api-provider-close')()],
    ['outside agents', () => open('topbar-settings', 'topbar-settings-mcp', 'mcp-connect')()],
    ['a picture in the whole window', () => view('several').then(open('media-viewer'))],
    ['the menu of a card', () => openMenu('several')],
    [
      'the models of a selection',
      async () => {
        // The picker belongs to a selection, so all cards are selected in place of the single one.
        await key('Control+a');
        await open('selection-model-picker', 'selection-model-search')();
      },
    ],
  ])('%s', async (_, show) => {
    await select('several');
    await show();
    expect(await isLeftAlone()).toBe(true);
  });
});

test('whoever chooses an option while writing goes on writing', async () => {
  await closeAll();
  await select('image');
  await press('node-prompt-input');
  await running.application.window.keyboard.type('A foxx');
  await open('node-aspect-ratio', 'node-aspect-ratio-1:1', 'node-aspect-ratio')();
  await key('Backspace');
  // Backspace has to take the second x of "A foxx", which needs both the focus and the caret back
  // at the end of the text.
  expect(await find('node-prompt-input').inputValue()).toBe('A fox');
});

test.each<[string, () => Promise<unknown>]>([
  ['the assistant', () => open('ask-morly-button', 'new-agent-close', 'ask-morly-button')()],
  ['a panel', () => open('toolbar-history', 'history-close', 'toolbar-history')()],
  ['a menu of the bar', () => open('topbar-projects', 'projects-new')().then(() => key('Escape'))],
  ['a dialog', () => open('toolbar-add', 'node-library-close', 'toolbar-add')()],
  ['the menu of the card', () => openMenu('several').then(() => key('Escape'))],
  ['the text in its panel', () => press('node-prompt-input').then(() => key('Escape'))],
])('after %s, the keys are for the selected card again', async (_, visit) => {
  await closeAll();
  await select('several');
  await visit();
  // The opposite of the tests above: here the key has to reach the canvas. Undo then restores the
  // card for the next row.
  await key('Delete');
  await nodeOf('several').waitFor({ state: 'detached' });
  await key('Control+z');
  await nodeOf('several').waitFor();
});

test('while a word is composed, as in Japanese, its keys neither leave the field nor send it', async () => {
  const { window } = running.application;
  // Pressing keys alone starts no composition, so it is set through the protocol of the browser.
  const devtools = await window.context().newCDPSession(window);
  const fields: Record<string, () => Promise<unknown>> = {
    'a prompt': async () => {
      await select('image');
      await press('node-prompt-input');
    },
    'a text': async () => {
      await select('written');
      await nodeOf('written').getByTestId('text-node-input').click();
    },
    'the title': () => find('topbar-title').dblclick(),
    'a search': async () => {
      await key('Control+a');
      await press('selection-model-picker');
    },
    'a message': () => press('ask-morly-button'),
  };
  // Three characters with the caret behind the last one, not yet part of the text for good.
  const composed = { text: 'にほん', selectionStart: 3, selectionEnd: 3 };
  for (const [field, show] of Object.entries(fields)) {
    await closeAll();
    await show();
    const before = await cards();
    // Keeps the element itself in the page. Comparing with it later also notices a field that was
    // replaced by one that looks the same.
    await window.evaluate('written = document.activeElement');
    for (const name of ['Escape', 'Enter']) {
      await devtools.send('Input.imeSetComposition', composed);
      await key(name);
      // Ends the composition with the final word, so that the next key starts from a new one.
      await devtools.send('Input.insertText', { text: '日本' });
      expect(await window.evaluate('written === document.activeElement'), field).toBe(true);
    }
    // Escape or Enter may also have acted on the canvas while the focus stayed where it was.
    expect(await cards(), field).toEqual(before);
  }
});
