/*
 * Drives the running application by key presses alone, from signing up to saving a clip and
 * deleting a copy of it. After nearly every step it checks which control a person would see to
 * have the focus, so a step fails when the focus goes astray and also when it can't be seen.
 * `press` is for keys whose target is known, `tabTo` for walking to a control some way off. The
 * test is one long path: later steps build on the cards, prompts and results of the earlier ones.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runApplication } from './kit/run-application.ts';

const PATIENCE = { timeout: 60_000 };

const running = runApplication({
  prepare({ env, folder }) {
    env.MORLAVEX_SANDBOX_DIALOGS = join(folder, 'dialogs');
  },
});

/**
 * What a person sees to have the focus: the name of the control in sight that a ring or a fill marks.
 * A control that has the focus without any such sign counts as nothing.
 */
const FOCUS_SEEN = `(() => {
  const element = document.activeElement;
  const press = document.createElement('i');
  press.style.color = 'var(--press)';
  document.body.append(press);
  const fill = getComputedStyle(press).color;
  press.remove();
  const hasRing = ({ outlineStyle, outlineWidth }) =>
    outlineStyle !== 'none' && parseFloat(outlineWidth) > 0;
  const frame = getComputedStyle(element, '::after');
  const { parentElement } = element;
  const isMarked =
    [element, ...element.children, parentElement, parentElement?.parentElement].some(
      (part) => part && hasRing(getComputedStyle(part))) ||
    [element, parentElement].some(
      (part) => part && getComputedStyle(part).backgroundColor === fill) ||
    (frame.content !== 'none' && parseFloat(frame.borderTopWidth) > 0);
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const isInSight = right > 0 && bottom > 0 && left < innerWidth && top < innerHeight;
  const name = element.ariaLabel || element.labels?.[0]?.textContent || element.textContent.trim();
  return isMarked && isInSight ? name : 'nothing, but it is on ' + (name || element.tagName);
})()`;

const focusSeen = () => running.application.window.evaluate<string>(FOCUS_SEEN);
const type = (words: string) => running.application.window.keyboard.type(words);

/** Presses the keys, the last of which takes the focus to what is named. */
async function press(keys: string, name: string | RegExp) {
  // Where several keys are given, only the place reached after the last one is checked.
  for (const key of keys.split(' ')) await running.application.window.keyboard.press(key);
  await expect.poll(focusSeen, PATIENCE).toEqual(expect.stringMatching(wholly(name)));
}

/**
 * A string has to match the whole name: 'Image' does not accept 'Image models: Image'. A RegExp is
 * taken as it is and may match a part.
 */
const wholly = (name: string | RegExp) =>
  typeof name === 'string' ? new RegExp(`^${name.replace(/[.+?]/g, '\\$&')}$`) : name;

/** Goes on with Tab until the focus is there, and sees it all the way. */
async function tabTo(name: string | RegExp, key = 'Tab') {
  const way: string[] = [];
  // The way is empty at first, so the key is pressed at least once, even if the focus is already
  // on the control that is looked for.
  while (!wholly(name).test(way.at(-1) ?? '')) {
    // Ends a walk that would go round forever: after 40 presses without a match the test fails and
    // lists the controls it met.
    expect(way.length, `${name} after ${way.join(', ')}`).toBeLessThan(40);
    await running.application.window.keyboard.press(key);
    // After the last control, the focus passes through the browser, which takes a moment.
    await expect.poll(focusSeen, PATIENCE).not.toContain('nothing');
    way.push(await focusSeen());
  }
}

test('somebody without a mouse signs up, makes a clip of a picture and keeps it', async () => {
  const { window } = running.application;
  await window.getByRole('button', { name: /create an account/i }).waitFor(PATIENCE);
  await tabTo(/Create an account/);
  await press('Enter', /Log in/);
  await tabTo('Email');
  await type('ada@example.com');
  await tabTo('Password');
  await type('lovelace');
  await window.keyboard.press('Enter');
  await window.getByText('press Enter, to begin').waitFor(PATIENCE);

  await press('Enter', 'Image');
  await press('ArrowDown ArrowDown ArrowDown', 'Text');
  await press('Enter', 'Text');
  await press('Enter', 'Write your own content');
  await press('Enter', 'Text');
  await type('In the style of a woodcut');
  await press('Escape', 'Text');
  await press('Escape', 'Canvas');
  await press('Enter', 'Image');
  await press('Enter', 'Prompt');
  await type('A fox in the snow');
  // Escape goes up one level at a time, from the prompt to its card and from the card to the
  // canvas, where the next Enter offers the kinds of card again.
  await press('Escape', 'Image');
  await press('Escape', 'Canvas');
  await press('Enter ArrowDown', 'Video');
  await press('Enter', 'Prompt');
  await type('It runs away');
  await press('Escape', 'Video');

  // Connects Text to Image and then Image to Video, each time by choosing a card that is already
  // there. The list names that card by words from its prompt: 'A fox in the snow' is expected as
  // 'Fox in the snow'.
  for (const [from, to, words] of [
    ['Text', 'Image', 'Fox in the snow'],
    ['Image', 'Video', 'It runs away'],
  ] as const) {
    await tabTo(from, 'Shift+Tab');
    await press('Enter', /Text|Prompt/);
    await tabTo('Connect output');
    await press('Enter', 'Image node');
    await press('ArrowUp', 'Existing node');
    await press('Enter', words);
    await press('Enter', 'Connect output');
    await tabTo(to);
  }

  await press('Shift+Tab', 'Image');
  await press('Enter', 'Prompt');
  await type(' at night');
  const prompt = window.getByTestId('node-prompt-input');
  // Only ' at night' was typed, so the prompt has to open with its old words kept and the caret
  // behind them.
  await expect.poll(() => prompt.inputValue()).toBe('A fox in the snow at night');
  await press('Tab', 'Start voice input');
  await press('Tab', 'Image models: Image Lite');
  await press('Enter', /^Morlavex/);
  await press('ArrowRight', 'Image Lite');
  // Leaving with Escape and coming back with Enter has to lead to the model in use, from which
  // ArrowUp reaches the other one.
  await press('Escape Enter', 'Image Lite');
  await press('ArrowUp', 'Image');
  await press('Enter', 'Image models: Image');
  await tabTo(/^Number of variations/);
  await press('Enter', 'x1');
  // Two variations are ordered here, which is why the counter can show 2 / 2 further down.
  await press('ArrowDown Enter', /: x2$/);
  await tabTo('Generate');
  await press('Enter', 'Image');
  await window.getByTestId('node-generate-button').waitFor(PATIENCE);
  await press('Enter', 'Prompt');
  await tabTo('Next image', 'Shift+Tab');
  await press('Enter', 'Next image');
  await window.getByText('2 / 2').waitFor(PATIENCE);

  await tabTo('Video');
  await press('Enter', 'Prompt');
  await tabTo('Generate');
  await press('Enter', 'Video');
  await window.getByTestId('node-clip').waitFor(PATIENCE);
  const filePath = join(running.profile.folder, 'fox.mp4');
  // Has to be written before the menu entry is chosen, since the saved clip is then expected at
  // this filePath.
  writeFileSync(join(running.profile.folder, 'dialogs'), JSON.stringify({ filePath }));
  await press('Shift+F10 ArrowDown', 'Save to Device');
  await press('Enter', 'Video');
  // A missing file gives false and an empty one 0; both keep the poll waiting.
  await expect.poll(() => existsSync(filePath) && readFileSync(filePath).length).toBeGreaterThan(0);

  const cards = window.getByTestId('canvas-node');
  // Text, Image and Video are three cards and the pasted copy is the fourth, so Delete has to
  // bring the count back to three.
  await press('Control+c Control+v', 'Video');
  await expect.poll(() => cards.count(), PATIENCE).toBe(4);
  await press('Delete', 'Canvas');
  await expect.poll(() => cards.count()).toBe(3);
  await window.getByTestId('node-clip').waitFor();
});
