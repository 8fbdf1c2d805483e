/*
 * Presses cards on a real canvas page with mouse and keys, and checks whether a press meant the
 * card, a part of it or its text. One page is opened when the module loads and is shared by all
 * tests, so each test or its group first opens the canvas it needs. Spots are measured on the
 * screen with `spotOf` and often pressed by bare coordinates; the outcome is read from the
 * document through `selected`, `node` and `nodes`, or from the page. Fixed waits stand mainly
 * before checks that something has not happened, where polling would succeed too early.
 */
import type { Locator } from 'playwright-core';
import { beforeEach, describe, expect, test } from 'vitest';
import { makeNode } from './kit/make-node.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { drag, spotOf } from './kit/pointer.ts';

/** A press lasts a moment, and the pointer isn't quite steady: whatever is under it has to bear that. */
const opened = await openCanvas('canvas=clips&view=20,40,0.55', {
  viewport: { width: 1440, height: 900 },
  reducedMotion: 'no-preference',
});
const { page, card, isPaused, select, selected } = opened;
// The page is shared, so a pointer left over a card by one test would already hover there when the
// next canvas opens.
beforeEach(() => page.mouse.move(0, 0));

const body = (id: string) => card(id).locator('[data-card-body]');
/**
 * Unlike the `click` of a locator, this doesn't check what lies at the spot. The press goes to
 * whatever is on top there.
 */
const press = ({ x, y }: { x: number; y: number }) => page.mouse.click(x, y);

test('an unsteady click at the edge of the window moves nothing', async () => {
  // With the view at 0,0 and zoom 1, a place in the document has the same numbers on the screen.
  await opened.open('canvas=empty&view=0,0,1');
  await opened.add(makeNode('a', 'Text', { x: 960, y: 300 }));
  const before = await opened.view();
  // The window is 1440 by 900, so the two drags begin 8 pixels from its lower and its left edge.
  // Each moves a single pixel to the right.
  await drag(page, { x: 700, y: 892 }, 1, 0, 100);
  await drag(page, { x: 8, y: 500 }, 1, 0, 100);
  await select('a');
  await press(await spotOf(card('a').getByTestId('node-connector-right')));
  await page.getByTestId('context-menu-node-connector').waitFor();
  expect(await opened.view()).toEqual(before);
});

describe('clips', () => {
  beforeEach(() => opened.open('canvas=clips&view=20,40,0.55'));

  test('a clip is selected and dragged by its lower third as by any other spot', async () => {
    const low = await spotOf(body('done'), 0.5, 0.85);
    await press(low);
    await page.waitForTimeout(600);
    expect(await selected()).toEqual(['done']);
    await card('done').getByTestId('node-controls').waitFor();

    // Measured on the screen, not in the document: what counts is that the card visibly follows
    // the pointer.
    const place = async () => (await body('upright').boundingBox())!.x;
    const before = await place();
    const { x, y } = await spotOf(body('upright'), 0.5, 0.8);
    await page.mouse.move(x, y);
    await page.mouse.down();
    // Meanwhile its player appears under the pointer.
    await page.waitForTimeout(300);
    // Five steps send moves in between, as a hand does, instead of one jump of 110 pixels. More
    // than 60 of them have to arrive, so the exact distance is left open.
    await page.mouse.move(x + 110, y, { steps: 5 });
    await page.waitForTimeout(90);
    await page.mouse.up();
    const after = await place();
    expect(after).toBeGreaterThan(before + 60);
    // The button is up by now. If the player had swallowed the release, the card would still
    // follow the pointer here.
    await page.mouse.move(700, 700);
    expect(await place()).toBe(after);
  });

  test('the play mark plays at once, and another clip then pauses', async () => {
    await press(await spotOf(body('done')));
    await expect.poll(() => isPaused('done')).toBe(false);
    await press(await spotOf(body('upright')));
    await expect.poll(() => isPaused('upright')).toBe(false);
    // Read once, without polling: when the second clip plays, the first must have stopped already.
    expect(await isPaused('done')).toBe(true);

    await select('done');
    // With Shift held, a press adds to the selection in the order of the presses. It must not
    // start the clip, so `several` stays paused.
    await page.keyboard.down('Shift');
    await press(await spotOf(body('upright')));
    await press(await spotOf(body('several')));
    await page.keyboard.up('Shift');
    expect(await selected()).toEqual(['done', 'upright', 'several']);
    expect(await isPaused('several')).toBe(true);
  });

  test('a double click means the card, also where its player will have the button for the whole screen', async () => {
    await select();
    // Shares of the width and height of the card: far to the right and in its lower part, where
    // the player will put its button.
    const spot = await spotOf(body('done'), 0.93, 0.77);
    await page.mouse.dblclick(spot.x, spot.y);
    await card('done').locator('video[controls]').waitFor();
    await page.waitForTimeout(300);
    expect(await page.evaluate('document.fullscreenElement?.tagName')).toBeUndefined();
    // The same spot, pressed once more, does reach the button. Without this, the check above would
    // also pass if the spot simply missed it.
    await page.mouse.click(spot.x, spot.y);
    await expect.poll(() => page.evaluate('document.fullscreenElement?.tagName')).toBe('VIDEO');
    // The page is shared, so the whole screen is given back before the next test.
    await page.evaluate('document.exitFullscreen()');
  });

  test('a clip on the canvas is silent while the viewer shows it', async () => {
    await body('done').dblclick();
    // A clip that starts with a delay would be missed if this were read at once.
    await page.waitForTimeout(700);
    expect(await isPaused('done')).toBe(true);
  });
});

describe('the press that selects a card changes nothing on it', () => {
  // What a press on an arrow or an input could alter: the place, the inputs and the picture shown.
  // The values before and after are compared as a whole.
  const shown = async (id: string) => {
    const { x, y, parentIds, resultUrl, carouselIndex } = (await opened.node(id))!;
    return { x, y, parentIds, resultUrl, carouselIndex };
  };

  test.each<[string, string, string, (of: Locator) => Locator]>([
    ['an arrow', 'states', 'image-stack', (of) => of.getByTestId('node-result-next')],
    [
      'the name of an input',
      'inputs',
      'fed-by-3',
      (of) => of.locator('button[data-input-id]').nth(1),
    ],
  ])('where %s will be', async (_, name, id, part) => {
    await opened.open(`canvas=${name}&view=0,0,0.5`);
    const before = await shown(id);
    // A place on the screen is the place in the document times the zoom, plus the offset of the
    // view. For a card at x 1000, the offset is 400 - 500 = -100, and 1000 × 0.5 - 100 puts it at
    // 400.
    await opened.setView({ x: 400 - before.x / 2, y: 300 - before.y / 2, zoom: 0.5 });
    const spot = await spotOf(part(card(id)));
    await page.mouse.move(spot.x, spot.y);
    // What appears under a resting pointer takes presses by then.
    await page.waitForTimeout(500);
    // Both presses of the double click land on the part. Neither may act on it, as the card was
    // not selected when they began.
    await page.mouse.dblclick(spot.x, spot.y);
    expect(await selected()).toEqual([id]);
    expect(await shown(id)).toEqual(before);
  });

  test('in the middle of a character', async () => {
    await opened.open('canvas=empty&view=0,0,1');
    await opened.add(makeNode('ada', 'Character', { x: 400, y: 300 }));
    await select();
    const edit = card('ada').getByTestId('reference-edit');
    const middle = await spotOf(edit);
    // The first match in the page is the right one, as this canvas has a single card. Computed
    // styles are strings, so it is compared with '0' and '1'.
    const opacity = () =>
      page.evaluate(
        `getComputedStyle(document.querySelector('[data-testid="reference-edit"]')).opacity`,
      );
    await page.mouse.move(middle.x, middle.y);
    await page.waitForTimeout(300);
    expect(await opacity()).toBe('0');
    await press(middle);
    expect(await selected()).toEqual(['ada']);
    await page.waitForTimeout(600);
    // `count` doesn't wait, hence the pause before it. The first press only selects the card and
    // lets the button appear; the second one, at the same spot, opens the controls.
    expect(await card('ada').getByTestId('node-controls').count()).toBe(0);
    expect(await opacity()).toBe('1');
    await press(middle);
    await card('ada').getByTestId('node-controls').waitFor();
  });
});

describe('the keys go to what was pressed last', () => {
  const words = () => card('text-full').getByTestId('text-node-input');
  const ids = async () => (await opened.nodes()).map(({ id }) => id);

  beforeEach(async () => {
    await opened.open('canvas=states&view=20,40,0.4');
    await opened.patch('text-writing', { prompt: 'A boat' });
    // The cursor is in the text of another card, with some of its words marked.
    await words().click();
    await words().click();
    // This marks words, not cards. If the keys in the tests below still went to this text, copying
    // and deleting would act on it instead of on the pressed card.
    await page.keyboard.press('Control+a');
  });

  test.each<[string, string, (of: Locator) => Locator]>([
    ['its name', 'image-done', (of) => of.getByTestId('node-title')],
    ['its picture', 'image-done', (of) => of.getByAltText('Generated')],
    ['its number', 'image-stack', (of) => of.getByTestId('node-result-counter')],
    ['the words of a text', 'text-writing', (of) => of.getByTestId('text-node-input')],
  ])('%s means the card', async (_, id, part) => {
    await press(await spotOf(part(card(id))));
    // The event is kept in a global of the page and read after all listeners have run. If its
    // default is prevented, the canvas has copied the card itself, and the browser has not copied
    // marked words.
    await page.evaluate(`addEventListener('copy', (event) => (copy = event), { once: true })`);
    await page.keyboard.press('Control+c');
    expect(await page.evaluate('copy.defaultPrevented')).toBe(true);
    const before = await ids();
    await page.keyboard.press('Control+d');
    expect(await ids()).toHaveLength(before.length + 1);
    // The copy is selected once it is made. Delete therefore removes the copy, and the ids are the
    // same as before.
    await page.keyboard.press('Delete');
    expect(await ids()).toEqual(before);
  });

  test('the arrow to the next picture means the card, too', async () => {
    await press(await spotOf(card('image-stack').getByTestId('node-title')));
    // The card is selected already, so this press does work the arrow. The button must not keep
    // the keys to itself afterwards.
    await card('image-stack').getByTestId('node-result-next').click();
    await page.keyboard.press('Delete');
    expect(await ids()).not.toContain('image-stack');
  });

  test.each([
    ['image-failed-again', 'node-queue-button'],
    ['image-loading', 'generation-cancel'],
    ['image-again', 'generation-cancel'],
    // Not selected, its lower end would lie below the next card.
    ['text-writing', 'text-node-expand'],
  ])('of %s its %s, though the card was not selected', async (id, part) => {
    await card(id).getByTestId(part).click();
    await expect.poll(selected).toEqual([id]);
    // It could cover the same button of the next card.
    expect(await page.getByTestId('node-controls').count()).toBe(0);
    await page.keyboard.press('Delete');
    expect(await ids()).not.toContain(id);
    // The marked words were in this card, so it is the one that would suffer if the keys had
    // stayed there.
    expect(await ids()).toContain('text-full');
  });

  test('letters and Backspace go on at the end of a clicked text', async () => {
    await press(await spotOf(card('image-done')));
    await press(await spotOf(words()));
    // One press on a text selects its card and still lets letters and Backspace reach the words.
    // Delete, at the end of this test, removes the card instead.
    await page.keyboard.press('Backspace');
    await page.keyboard.type('! A boat');
    await expect.poll(() => words().inputValue()).toMatch(/on the lake! A boat$/);
    await page.keyboard.press('Escape');
    await page.keyboard.type(' waits');
    await expect.poll(() => words().inputValue()).toMatch(/A boat waits$/);

    await press(await spotOf(card('image-done')));
    await press(await spotOf(words()));
    await page.keyboard.press('Delete');
    expect(await ids()).not.toContain('text-full');
  });

  test('letters at a clicked card begin its prompt, and leave one that is written', async () => {
    await opened.open('canvas=empty&view=0,0,1');
    await opened.add(
      makeNode('new', 'Image', { x: 100, y: 100 }),
      makeNode('written', 'Image', { x: 900, y: 100, prompt: 'A boat' }),
    );
    for (const id of ['new', 'written']) {
      await press(await spotOf(body(id), 0.2, 0.2));
      await card(id).getByTestId('node-prompt-input').waitFor();
      // Nothing has pressed the prompt input itself; the letters are typed with only the card
      // clicked. They may start an empty prompt but not add to 'A boat'.
      await page.keyboard.type('Rain');
    }
    expect((await opened.nodes()).map(({ prompt }) => prompt)).toEqual(['Rain', 'A boat']);
  });

  test('undo takes back the setting that was chosen after the words, and then the words', async () => {
    const id = 'ramen';
    const made = async () => {
      const { prompt, aspectRatio } = (await opened.node(id))!;
      return { prompt, aspectRatio };
    };
    // Undo on the canvas waits while something is generating.
    await opened.open('canvas=empty&view=0,0,1');
    await opened.add(makeNode(id, 'Image', { x: 400, y: 200, aspectRatio: '1:1' }));
    await press(await spotOf(card(id)));
    await page.getByTestId('node-prompt-input').click();
    await page.keyboard.type('Ramen, with steam');
    await page.getByTestId('node-aspect-ratio').click();
    await page.getByTestId('node-aspect-ratio-16:9').click();
    const chosen = { prompt: 'Ramen, with steam', aspectRatio: '16:9' };
    await expect.poll(made).toEqual(chosen);

    // The setting is a step of its own: undo returns the ratio to 1:1 and keeps every word, and
    // redo brings 16:9 back.
    await page.keyboard.press('Control+z');
    expect(await made()).toEqual({ ...chosen, aspectRatio: '1:1' });
    await page.keyboard.press('Control+Shift+z');
    expect(await made()).toEqual(chosen);
    await page.keyboard.press('Control+z');
    // The first undo takes the ratio again, the second only the last words: 'Ramen, with steam'
    // becomes 'Ramen, '.
    await page.keyboard.press('Control+z');
    expect(await made()).toEqual({ prompt: 'Ramen, ', aspectRatio: '1:1' });

    // A press on the text means the text.
    await page.getByTestId('node-aspect-ratio').click();
    await page.getByTestId('node-aspect-ratio-16:9').click();
    await page.getByTestId('node-prompt-input').click();
    // With the cursor in the text, undo passes over the newer change of the ratio. The rest of the
    // words goes, and 16:9 stays.
    await page.keyboard.press('Control+z');
    expect(await made()).toEqual({ prompt: '', aspectRatio: '16:9' });
  });

  test('after its name, Backspace removes a text card', async () => {
    await press(await spotOf(card('text-full').getByTestId('node-title')));
    // Pressed on its name, the card itself has the keys. Pressed on its words, the same key would
    // take a letter.
    await page.keyboard.press('Backspace');
    expect(await ids()).not.toContain('text-full');
  });
});
