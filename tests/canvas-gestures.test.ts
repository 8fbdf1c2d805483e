/*
 * Plays mouse, keyboard, touch and clipboard input into a canvas and compares what has become of
 * the nodes, the selection and the view. One page serves the whole run and is reset before each
 * test, so cards can be addressed by their place, counted from zero. Cards come in two ways: add()
 * goes through the menu of a double click, as a person would, while opened.add() sets finished
 * nodes where just the later gesture matters. Gestures start from places measured on the page, and
 * their effects are polled where they need a redraw, a load or a delay.
 */
import { beforeEach, expect, test } from 'vitest';
import { PNG } from '../server/testing/media-samples.ts';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { buildCanvasClipboardHtml } from '../src/canvas/clipboard/write-html.ts';
import { makeNode } from './kit/make-node.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { drag, spotOf } from './kit/pointer.ts';

/** Slips of the hand: what a click, a drag or a key does to work that was not meant. */
const opened = await openCanvas('canvas=empty&view=0,0,1', {
  viewport: { width: 1600, height: 900 },
});
const { page, nodes, selected, view, select, setView } = opened;
beforeEach(opened.reset);

/**
 * Gives undefined, not an empty list, where there is no such node, so a card that has vanished
 * can't pass for one without inputs.
 */
const parentsOf = async (place: number) => (await nodes())[place]?.parentIds;
const card = (place: number) => page.getByTestId('canvas-node-card').nth(place);
const field = () => page.getByTestId('text-node-input');

/**
 * Needs an empty spot at x, y, since a double click there opens the menu. It returns once that
 * menu is gone, which could otherwise take the next press. A new image has put the cursor into its
 * prompt by then and is led out of it, so that later keys mean the card.
 */
async function add(type: string, x: number, y: number) {
  await page.mouse.dblclick(x, y);
  await page.getByTestId(`context-menu-item-${type}`).click();
  await page.getByTestId('context-menu-add-nodes').waitFor({ state: 'detached' });
  if (type === 'image') await leavePrompt();
}

/** Of a new picture, where the cursor waits. Pressed earlier, the key would take the selection away. */
async function leavePrompt() {
  await page.locator('[data-testid="node-prompt-input"]:focus').waitFor();
  await page.keyboard.press('Escape');
}

async function writeText(words: string) {
  await page.getByTestId('text-node-write-content').click();
  await page.keyboard.type(words);
}

test.each([
  { hand: 'quick', heldFor: 0 },
  { hand: 'slow and shaky', heldFor: 300 },
])(
  'a $hand click on + offers new nodes, also where a neighbour lies under it',
  async ({ heldFor }) => {
    await add('image', 400, 300);
    await add('image', 790, 300);
    await card(0).click({ position: { x: 20, y: 20 } });
    const plus = await spotOf(page.getByTestId('node-connector-right').first());
    const neighbour = (await card(1).boundingBox())!;
    // Checks the setting itself: the + has to lie over the neighbour, or the drag below would
    // prove nothing about what is under it.
    expect(plus.x).toBeGreaterThan(neighbour.x);

    // 5 and 3 pixels, not quite 6 in all, still count as a click, whether the button is held for
    // no time or for 300 ms. The menu opens and nothing is connected to the neighbour underneath.
    await drag(page, plus, 5, 3, heldFor);
    await page.getByTestId('context-menu-node-connector').waitFor();
    expect(await parentsOf(1)).toEqual([]);

    await page.keyboard.press('Escape');
    await page.getByTestId('node-connector-right').first().press('Enter');
    await page.getByTestId('context-menu-node-connector').waitFor();

    await page.keyboard.press('Escape');
    // 120 pixels from the same spot are meant as a drag and do connect the two cards.
    await drag(page, plus, 120, 0);
    expect(await parentsOf(1)).toEqual([(await nodes())[0]?.id]);
  },
);

test('zoomed out, the + of a card lies beside the next card, not on it', async () => {
  await opened.add(
    makeNode('one', 'Image', { y: 200 }),
    makeNode('next', 'Image', { x: 413, y: 200 }),
  );
  // At half size the next card begins at 100 + 413 × 0.5 = 306.5 on the screen. The + keeps its 40
  // pixels at any such zoom, so it has to begin at 266.5 or before.
  await setView({ x: 100, y: 0, zoom: 0.5 });
  await select('one');
  const plus = (await page.getByTestId('node-connector-right').first().boundingBox())!;
  expect(plus.width).toBe(40);
  expect(plus.x + plus.width).toBeLessThanOrEqual((await card(1).boundingBox())!.x);
});

test('Delete takes what was chosen last: a connection, and only then its node', async () => {
  await add('text', 300, 200);
  await page.getByTestId('node-connector-right').click();
  await page.getByTestId('context-menu-item-image-node').click();
  await leavePrompt();
  await clickConnection();
  await page.keyboard.down('Delete');
  // A second down without an up is what a held key sends as a repeat. It must not go on from the
  // connection to the node.
  await page.keyboard.down('Delete');
  await page.keyboard.up('Delete');
  expect(await parentsOf(1)).toEqual([]);
  expect(await nodes()).toHaveLength(2);

  await page.keyboard.press('Control+z');
  await clickConnection();
  // The connection was chosen first and the card after it, so this time Delete takes the card and
  // leaves the text that fed it.
  await card(1).click({ position: { x: 20, y: 20 } });
  await page.keyboard.press('Delete');
  expect(await nodes()).toMatchObject([{ type: 'Text' }]);
});

/**
 * Expects a single connection, leading to the second card. The lower edge of the line's box serves
 * as the height of its end, 4 pixels before the card.
 */
async function clickConnection() {
  // Right at its end: further away lies the + of the selected node.
  const end = (await card(1).boundingBox())!;
  const line = (await page.getByTestId('connection-edge-visible').boundingBox())!;
  await page.mouse.click(end.x - 4, line.y + line.height);
}

test('a connection inside a group can be clicked', async () => {
  await add('text', 300, 200);
  await page.getByTestId('node-connector-right').click();
  await page.getByTestId('context-menu-item-image-node').click();
  await leavePrompt();
  await page.keyboard.press('Control+a');
  await card(0).click({ button: 'right', position: { x: 20, y: 20 } });
  await page.getByTestId('context-menu-item-group-nodes').click();
  await clickConnection();
  await page.keyboard.press('Delete');
  expect(await parentsOf(1)).toEqual([]);

  // The same under the frame of a group of which one node is selected.
  await page.keyboard.press('Control+z');
  // The undo brings the connection back. Escape then drops what is selected, so that the click
  // below selects one node of the group and not the group.
  await page.keyboard.press('Escape');
  await card(1).click({ position: { x: 20, y: 20 } });
  await clickConnection();
  await page.keyboard.press('Delete');
  expect(await parentsOf(1)).toEqual([]);
  expect(await nodes()).toHaveLength(2);
});

test('what can’t be connected says so before the pointer lets go, and stays as it was', async () => {
  await add('text', 300, 200);
  await add('image', 1000, 200);
  // Drawn from the right side of the image, the line would make it an input of the text, which
  // takes none.
  const from = await spotOf(page.getByTestId('node-connector-right').nth(1));
  const to = await spotOf(card(0));
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(to.x, to.y, { steps: 5 });
  await page.getByText('This node takes no inputs.').waitFor();
  // The refusal is shown while the button is still down, and the card under the pointer isn't
  // marked as a target. After the release an alert repeats the reason.
  await expect.poll(() => page.locator('[data-highlighted]').count()).toBe(0);
  await page.mouse.up();
  await page.getByTestId('alert').getByText('This node takes no inputs.').waitFor();
  expect(await parentsOf(0)).toEqual([]);

  // From the left side the line asks for an input, so the same two cards fit: the text is to feed
  // the image.
  const back = await spotOf(page.getByTestId('node-connector-left').nth(1));
  await page.mouse.move(back.x, back.y);
  await page.mouse.down();
  await page.mouse.move(to.x, to.y, { steps: 5 });
  await page.locator('[data-highlighted]').waitFor();
  // Escape gives up the line while the button is down, and the release that follows, though it
  // happens over a fitting card, connects nothing.
  await page.keyboard.press('Escape');
  await page.mouse.up();
  expect(await parentsOf(1)).toEqual([]);

  await page.mouse.move(back.x, back.y);
  await page.mouse.down();
  await page.mouse.move(to.x, to.y, { steps: 5 });
  await page.mouse.up();
  expect(await parentsOf(1)).toEqual([(await nodes())[0]?.id]);
  // drag() takes a distance, hence the differences. Drawing the same line again adds no second
  // parent but an alert.
  await drag(page, back, to.x - back.x, to.y - back.y);
  await page.getByTestId('alert').getByText('These are connected already.').waitFor();
});

test('a written text is selected by a click, moved by a drag, and written on by the next click', async () => {
  await add('text', 300, 200);
  await page.keyboard.press('Escape');
  await writeText('A fox in the snow');
  await page.keyboard.press('Escape');
  // The first Escape ends the writing and leaves the card selected, the second drops the
  // selection. The end of this test relies on the same rule: one Escape, then Delete removes the
  // card.
  await page.keyboard.press('Escape');
  await expect.poll(() => page.locator('[data-selected]').count()).toBe(0);

  const words = { x: 8, y: 14 };
  // Near the start of the first line, so that the second click there puts the cursor before the
  // "A" and the typed words come first.
  await field().click({ position: words });
  await expect.poll(() => page.locator('[data-selected]').count()).toBe(1);
  const before = (await nodes())[0]!;
  await drag(page, await spotOf(field()), 200, 100);
  const after = (await nodes())[0]!;
  expect(after.x).toBeGreaterThan(before.x + 100);

  await field().click({ position: words });
  await page.keyboard.type('Look: ');
  await expect.poll(() => field().inputValue()).toBe('Look: A fox in the snow');
  // While the text is being written, a drag belongs to its letters, and the card stays where the
  // earlier drag left it.
  await drag(page, await spotOf(field()), 100, 0);
  expect((await nodes())[0]).toMatchObject({ x: after.x, y: after.y });

  await page.keyboard.press('Escape');
  await page.keyboard.press('Delete');
  expect(await nodes()).toEqual([]);
});

test('undo in a text takes back phrases, and never those of another text', async () => {
  await add('text', 300, 200);
  await writeText('A fox, in the snow');
  // The comma ends a phrase: the first undo takes "in the snow", the second "A fox, ". The third
  // finds nothing left to take and must not reach beyond the text, or the card itself could go.
  // Two steps of redo then bring back both phrases.
  await page.keyboard.press('Control+z');
  await expect.poll(() => field().inputValue()).toBe('A fox, ');
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  await expect.poll(() => field().inputValue()).toBe('');
  await page.keyboard.press('Control+Shift+Z');
  await page.keyboard.press('Control+Shift+Z');
  await expect.poll(() => field().inputValue()).toBe('A fox, in the snow');
  expect((await nodes())[0]?.prompt).toBe('A fox, in the snow');

  // The cursor waits in the new node's prompt, where nothing has been written yet.
  await page.mouse.dblclick(1000, 200);
  await page.getByTestId('context-menu-item-image').click();
  await page.locator('[data-testid="node-prompt-input"]:focus').waitFor();
  // In a prompt without words of its own, undo means the canvas: it takes back the new image and
  // leaves the words of the text card alone.
  await page.keyboard.press('Control+z');
  expect(await nodes()).toMatchObject([{ prompt: 'A fox, in the snow' }]);
});

test('undo shows whose words it changes', async () => {
  await add('image', 400, 300);
  await page.getByTestId('node-prompt-input').fill('A fox');
  await page.mouse.click(1300, 700);
  // Waited for, since the field that is read after the undo has to be a new one, opened because
  // its words have changed.
  await page.getByTestId('node-prompt-input').waitFor({ state: 'detached' });
  await page.keyboard.press('Control+z');
  await expect.poll(() => page.getByTestId('node-prompt-input').inputValue()).toBe('');
});

test('a card without words is not queued: it says what it lacks, and takes the words', async () => {
  await add('image', 400, 300);
  await page.mouse.click(1300, 700);
  await page.getByTestId('node-queue-button').click();
  await page.getByTestId('node-error-report').getByText('missing prompt').waitFor();
  // The cursor is put into the prompt by the refusal itself, so the words can be typed without a
  // click.
  await page.locator('[data-testid=node-prompt-input]:focus').waitFor();
  await page.keyboard.type('A fox');
  await page.getByTestId('node-queue-button').click();
  await page.getByTestId('node-status').getByText('Queued').waitFor();
});

test('undo that has to wait does nothing, and its menu says why', async () => {
  await add('image', 400, 300);
  await page.getByTestId('node-prompt-input').fill('A fox');
  await page.getByTestId('node-queue-button').click();
  // The cursor is still in the text, which takes back its own words.
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+z');
  expect(await nodes()).toMatchObject([{ prompt: 'A fox', status: 'queued' }]);

  // Once in the middle and once towards the right edge of the 1600 pixels, since the hint may have
  // to change sides. To the right or to the left of the menu are both fine.
  for (const x of [800, 1300]) {
    await page.mouse.click(x, 700, { button: 'right' });
    await page.getByTestId('context-menu-item-undo').hover();
    const reason = page.locator('body > span', { hasText: 'Let it finish, or cancel it.' });
    const hint = (await reason.boundingBox())!;
    const menu = (await page.getByRole('menu').boundingBox())!;
    // It covers no other entry.
    expect(hint.x >= menu.x + menu.width || hint.x + hint.width <= menu.x).toBe(true);
    await page.keyboard.press('Escape');
    // The next round looks for a menu by its role and would find two if this one were still
    // closing.
    await page.getByRole('menu').waitFor({ state: 'detached' });
  }
});

test.each([
  { selected: 'source', seen: 'above', y: 200 },
  // Selected cards lie on top. Pressed at the same place, the connector would count as pressed twice.
  { selected: 'below', seen: 'below', y: 220 },
])('with $selected selected, a line goes to the card that is seen where it ends', async (given) => {
  // Both targets cover the point 900, 350, where the line ends: it is 200, 150 from the corner of
  // 'below' and 100, 100 from that of 'above'. The later one in the list is seen there, unless
  // 'below' is selected and so lifted over it.
  await opened.add(
    makeNode('source', 'Image', { x: 100, y: given.y }),
    makeNode('below', 'Image', { x: 700, y: 200 }),
    makeNode('above', 'Image', { x: 800, y: 250 }),
  );
  await select(given.selected);
  const connector = page.locator('[data-node-id="source"][data-side="right"]');
  // The person may have chosen to see the connectors of all cards.
  await connector.evaluate((button) => button.setAttribute('data-shown', 'on-hover'));
  const from = await spotOf(connector);
  await drag(page, from, 900 - from.x, 350 - from.y);
  // Whatever has 'source' among its parents was fed by the line. Exactly one card may be, and not
  // the covered one as well.
  const fed = (await nodes()).filter(({ parentIds }) => parentIds.includes('source'));
  expect(fed.map(({ id }) => id)).toEqual([given.seen]);
});

test('a line from the wrong side of a card that only feeds others tells where to begin', async () => {
  const style = makeNode('style', 'Style', { x: 900, y: 200 });
  await opened.add(makeNode('picture', 'Image', { x: 300, y: 200 }), style);
  await select('style');
  const to = await spotOf(card(0));
  const drawFrom = async (side: string) => {
    const from = await spotOf(page.locator(`[data-node-id="style"][data-side="${side}"]`));
    await drag(page, from, to.x - from.x, to.y - from.y);
  };
  // The left side is for inputs, which this card doesn't take. The attempt connects nothing and
  // names the side to start from, which the next attempt does.
  await drawFrom('left');
  await page.getByTestId('alert').getByText('Start at the + on the other side.').waitFor();
  await drawFrom('right');
  expect(await parentsOf(0)).toEqual(['style']);
});

test('a line from a large selection asks once for each card that it comes to', async () => {
  const many = Array.from({ length: 50 }, (_, index) =>
    makeNode(`${index}`, 'Image', { y: index }),
  );
  await opened.add(makeNode('target', 'Text', { x: 900, y: 100 }), ...many);
  await select(...many.map(({ id }) => id));
  const from = await spotOf(page.getByTestId('selection-connector-right'));
  await page.mouse.move(from.x, from.y);
  await page.mouse.down();
  await page.mouse.move(1000, 200, { steps: 5 });
  await page.getByText('This node takes no inputs.').waitFor();
  // Wraps getState to count how often the page asks for its state. The original is kept on
  // globalThis, because the later call into the page can't see the variables of this one.
  await page.evaluate(() => {
    const { getState } = canvas;
    const counted = { getState, reads: 0 };
    Object.assign(globalThis, { counted });
    canvas.getState = () => {
      counted.reads += 1;
      return getState();
    };
  });
  // Ten pixels further on the same card, whose answer is known from the move before.
  await page.mouse.move(1010, 210);
  await opened.drawn();
  // The comma puts the original back first and then yields the count.
  const reads = await page.evaluate('canvas.getState = counted.getState, counted.reads');
  await page.mouse.up();
  // Above zero shows that the counter was in use at all. Asking anew for each of the 50 selected
  // cards would take at least 50 reads, well over the limit of 20.
  expect(reads).toBeGreaterThan(0);
  expect(reads).toBeLessThan(20);
});

test('the panel stays under a press, and then makes room for the card that has grown', async () => {
  await add('image', 400, 300);
  const panel = page.getByTestId('node-controls');
  const top = async () => (await panel.boundingBox())!.y;
  await panel.hover({ position: { x: 4, y: 4 } });
  const before = await top();
  await page.mouse.down();
  const [node] = await nodes();
  // Square, the card becomes taller and reaches down behind the panel below it. The mouse button
  // is held meanwhile, so the panel may not give way yet.
  await opened.patchWithoutUndo(node!.id, { status: 'loading', aspectRatio: '1:1' });
  const lower = async () => {
    const { y, height } = (await card(0).boundingBox())!;
    return y + height;
  };
  // Waits until the card really overlaps the panel. Checked sooner, an unmoved panel would say
  // nothing.
  await expect.poll(lower).toBeGreaterThan(before);
  expect(await top()).toBe(before);
  await page.mouse.up();
  await expect.poll(async () => (await top()) - (await lower())).toBeGreaterThan(0);
});

test('the panel waits under the resting pointer while its card shrinks, and follows once it leaves', async () => {
  await add('image', 400, 300);
  const panel = page.getByTestId('node-controls');
  const top = async () => (await panel.boundingBox())!.y;
  const before = await top();
  await page.getByTestId('node-generate-button').hover();
  const [node] = await nodes();
  // The flat shape pulls the card's lower edge up, away from the panel, which stays because the
  // pointer rests on one of its buttons.
  await opened.patchWithoutUndo(node!.id, { status: 'loading', aspectRatio: '21:9' });
  const gap = async () => {
    const { y, height } = (await card(0).boundingBox())!;
    return (await top()) - y - height;
  };
  await expect.poll(gap).toBeGreaterThan(40);
  // Longer than a panel waits for a second press.
  await page.waitForTimeout(1200);
  expect(await top()).toBe(before);
  // Off the panel, nothing can be pressed by mistake any more, so the gap of over 40 pixels closes
  // to less than 20.
  await page.mouse.move(900, 60);
  await expect.poll(gap).toBeLessThan(20);
});

test('between other cards the panel waits where it can stay once its card is upright', async () => {
  const photo = {
    status: 'success',
    resultUrl: '/library/images/1.png',
    customWidth: 900,
  } as const;
  await opened.add(
    makeNode('empty', 'Image', { x: 300, y: 100, aspectRatio: '3:4' }),
    makeNode('photo', 'Image', { x: 100, y: 670, resultAspectRatio: '4/3', ...photo }),
  );
  await select('empty');
  const panel = page.getByTestId('node-controls');
  const before = await panel.boundingBox();
  await opened.patchWithoutUndo('empty', { status: 'loading' });
  // The card must have grown before the comparison. The panel's whole box is then the same as
  // before, so it had chosen a place that the taller card leaves free.
  await expect.poll(async () => (await card(0).boundingBox())!.height).toBeGreaterThan(400);
  await page.waitForTimeout(1200);
  expect(await panel.boundingBox()).toEqual(before);
});

test('what is said of a failure moves no pressed button, also above the card', async () => {
  await add('image', 400, 400);
  const viewport = await view();
  // Moves the card down by 340 pixels, which leaves too little room below it. The panel goes
  // above, as the next poll confirms by a button higher than the card's upper edge.
  await setView({ ...viewport, y: viewport.y + 340 });
  const button = page.getByTestId('node-generate-button');
  const top = async () => (await button.boundingBox())!.y;
  await expect.poll(async () => (await top()) - (await card(0).boundingBox())!.y).toBeLessThan(0);
  await button.hover();
  const before = await top();
  // Read in the page, since a second click would come within half a second.
  const topWhenTold = page.evaluate(`new Promise((done) => {
    const find = (testId) => document.querySelector('[data-testid=' + testId + ']');
    const observer = new MutationObserver(() => {
      if (!find('node-error-report')) return;
      observer.disconnect();
      const read = () => done(find('node-generate-button').getBoundingClientRect().y);
      requestAnimationFrame(() => requestAnimationFrame(read));
    });
    observer.observe(document.body, { childList: true, subtree: true });
  })`);
  // The observer has been set up by now, though its promise isn't awaited until after the click.
  // It reads the button two frames after the report appears, when the new layout has been drawn.
  await button.click();
  expect(await topWhenTold).toBe(before);
  // Once a second click is no longer to be expected, the panel moves up to make room for the
  // report.
  await expect.poll(top).toBeLessThan(before - 20);
});

test('a finger presses no button before it is seen', async () => {
  // Over the card, a mouse would show its buttons.
  await page.mouse.move(1500, 100);
  const pictures = ['/library/images/1.png', '/library/images/2.png'];
  await opened.add(
    makeNode('leaf', 'Image', {
      x: 300,
      y: 300,
      status: 'success',
      resultUrl: pictures[0],
      resultUrls: pictures,
    }),
  );
  // What comes in place of the pictures, which are missing, would push the finger's mark away.
  await page.getByTestId('node-picture-lost').waitFor();
  const { x, y } = await spotOf(page.getByTestId('node-result-next'));
  const counter = page.getByTestId('node-result-counter');
  // Raw touch events, without the mouse movement that would reveal the button. An end carries no
  // points, since no finger is left on the glass.
  const finger = await page.context().newCDPSession(page);
  const tap = async () => {
    const touchPoints = [{ x, y }];
    await finger.send('Input.dispatchTouchEvent', { type: 'touchStart', touchPoints });
    await finger.send('Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
  };
  // The first tap falls on the place of a button that isn't seen yet: it selects the card, and the
  // counter stays at the first picture.
  await tap();
  await expect.poll(selected).toEqual(['leaf']);
  await expect.poll(() => counter.innerText()).toBe('1 / 2');
  // A trial click makes all the checks of a click without pressing, and so waits until the button
  // can take the second tap.
  await page.getByTestId('node-result-next').click({ trial: true });
  await tap();
  await expect.poll(() => counter.innerText()).toBe('2 / 2');
});

test('a picture that arrives after its project is shown when the window is used again', async () => {
  const resultUrl = '/library/images/late.png';
  // Added while the address has no picture, so that the first load fails. The route that delivers
  // one is set up after the loss has been shown.
  await opened.add(makeNode('late', 'Image', { status: 'success', resultUrl }));
  const lost = page.getByTestId('node-picture-lost');
  await lost.waitFor();
  const heard = page.getByRole('group', { description: /^Missing from the library/ });
  await heard.waitFor();
  // The sample is a data URL, whose bytes follow the comma in base64.
  const body = Buffer.from(PNG.split(',')[1]!, 'base64');
  await page.route('**/late.png*', (route) => route.fulfill({ contentType: 'image/png', body }));
  // Coming back to the window is the cue to try lost pictures again. Both the visible note and the
  // description that is read aloud have to go.
  await page.evaluate('window.dispatchEvent(new Event("focus"))');
  await lost.waitFor({ state: 'detached' });
  await heard.waitFor({ state: 'detached' });
});

test('a second click on a control that moved away means nothing on the canvas', async () => {
  await add('image', 400, 300);
  const { x, y } = await spotOf(card(0));
  await page.mouse.move(x, y);
  await page.mouse.down();
  await page.mouse.up();
  const [node] = await nodes();
  // The card goes 700 to the right between the two presses, so the second one, which the browser
  // counts as part of a double click, lands on empty canvas.
  await opened.patch(node!.id, { x: node!.x + 700 });
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  expect(await selected()).toHaveLength(1);
  await expect.poll(() => page.getByTestId('context-menu-add-nodes').count()).toBe(0);
  // For comparison, a double click that begins and ends on empty canvas does open the menu.
  await page.mouse.dblclick(x, y + 300);
  await page.getByTestId('context-menu-add-nodes').waitFor();
});

test('the middle button moves the canvas from a card too, and pastes no marked words', async () => {
  await add('image', 400, 300);
  // The browser pastes at a release that nobody takes.
  await page.evaluate(`addEventListener('pointerup', (event) => setTimeout(() => {
    document.title = event.defaultPrevented ? 'taken' : 'free';
  }))`);
  const from = await spotOf(card(0));
  await page.mouse.move(from.x, from.y);
  await page.mouse.down({ button: 'middle' });
  await page.mouse.move(from.x + 120, from.y + 40, { steps: 5 });
  await page.mouse.up({ button: 'middle' });
  // At zoom 1 the card follows the pointer one to one, since the view moves by the same 120 and 40
  // pixels.
  expect(await spotOf(card(0))).toEqual({ x: from.x + 120, y: from.y + 40 });
  // The listener reads defaultPrevented in a timeout, after the other handlers of the release have
  // had their turn, and hands the answer out through the title.
  await expect.poll(() => page.title()).toBe('taken');
  expect(await nodes()).toHaveLength(1);
});

/** Answers whether the canvas takes it. */
const paste = (type: string, content: string) =>
  page.evaluate<boolean>(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('${type}', ${JSON.stringify(content)});
    !dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
  }`);

test('what is pasted belongs on the canvas, whatever button was pressed last', async () => {
  await page.evaluate('bar = document.createElement("button"), document.body.append(bar)');
  await page.locator('body > button').focus();
  // dispatchEvent gives false once somebody has called preventDefault, so true means that the
  // canvas took the paste, and false further down that it is left to the text field.
  expect(await paste('text/plain', 'A fox')).toBe(true);
  await expect.poll(nodes).toMatchObject([{ type: 'Text', prompt: 'A fox' }]);
  // The button hangs directly in the body, outside the canvas, so the test removes it itself.
  await page.evaluate('bar.remove()');

  await field().focus();
  expect(await paste('text/plain', 'A fox')).toBe(false);
});

test('a picture that is pasted at a prompt goes to the canvas beside that card, words stay there', async () => {
  await add('image', 500, 300);
  await page.getByTestId('node-prompt-input').click();
  expect(await paste('text/plain', 'A fox')).toBe(false);
  await page.mouse.move(500, 300);
  const html = buildCanvasClipboardHtml([makeNode('copied', 'Image', { aspectRatio: '1:1' })], '');
  // The clipboard holds two forms of one copy, the card as html and a picture file. Even at a
  // prompt the canvas takes it, and just one card may come of it.
  const isTaken = await page.evaluate(`{
    const clipboardData = new DataTransfer();
    clipboardData.setData('text/html', ${JSON.stringify(html)});
    clipboardData.items.add(new File(['fox'], 'fox.png', { type: 'image/png' }));
    !dispatchEvent(new ClipboardEvent('paste', { clipboardData, cancelable: true }));
  }`);
  expect(isTaken).toBe(true);
  await expect.poll(async () => (await nodes()).length).toBe(2);
  const [written, pasted] = [(await card(0).boundingBox())!, (await card(1).boundingBox())!];
  // The pointer lies on the written card, yet the new one ends to the left of it and covers
  // nothing.
  expect(pasted.x + pasted.width).toBeLessThan(written.x);
});

test('a card that is pasted again lies at the pointer, too, and hides none', async () => {
  const html = buildCanvasClipboardHtml([makeNode('copied', 'Image', { aspectRatio: '1:1' })], '');
  for (const copies of [1, 2, 3]) {
    await paste('text/html', html);
    await expect.poll(async () => (await nodes()).length).toBe(copies);
  }
  const [first, ...others] = await nodes();
  // The pointer hasn't moved, so each copy steps 20 further right and down than the one before: 0,
  // 20, 40.
  expect(others.map(({ x, y }) => [x - first!.x, y - first!.y])).toEqual([
    [20, 20],
    [40, 40],
  ]);
});

test('whoever pastes a card without its inputs is told, unless it needs none or these belong to another project', async () => {
  const fox = makeNode('fox', 'Image', { resultUrl: '/library/images/fox.png' });
  const scene = makeNode('scene', 'Image', { x: 500, parentIds: ['fox'] });
  const turned = { ...fox, id: 'turned', parentIds: ['fox'], isUploadedAsset: true };
  const described = makeNode('described', 'Text', { prompt: 'A fox', parentIds: ['fox'] });
  const pasteCards = (...copied: WorkflowNode[]) =>
    paste('text/html', buildCanvasClipboardHtml(copied, ''));
  const note = page.getByTestId('alert').getByText('Inputs from other cards weren’t copied.');
  // The canvas is empty, so the missing 'fox' must belong to another project, and no note is due.
  await pasteCards(scene);
  await expect.poll(async () => (await nodes()).length).toBe(1);
  await opened.add(fox, scene);
  await pasteCards(fox, scene);
  await expect.poll(async () => (await nodes()).length).toBe(5);
  // The cards number 1, then 3 with the two added ones, 5 with the pasted pair and 7 with these.
  // An uploaded picture and a text with words of its own lack nothing without their input.
  await pasteCards(turned, described);
  await expect.poll(async () => (await nodes()).length).toBe(7);
  expect(await note.count()).toBe(0);
  // Now 'fox' is on this canvas but was left out of the copy, and 'scene' has nothing else to go
  // by: this is the case for the note.
  await pasteCards(scene);
  await note.waitFor();
});

test('several cards that are pasted close to an edge have both their connectors in sight', async () => {
  const copies = [60, 400].map((y) => makeNode(`at-${y}`, 'Text', { y }));
  const { width } = page.viewportSize()!;
  // At 1400 and at 200 of 1600 pixels, a card set right at the pointer could push the connector on
  // its outer side out of the window. 40 is the width of a connector.
  for (const x of [width - 200, 200]) {
    await page.mouse.move(x, 300);
    await paste('text/html', buildCanvasClipboardHtml(copies, ''));
    for (const side of ['left', 'right']) {
      const connector = page.locator(`[data-active] [data-testid=selection-connector-${side}]`);
      const isInSight = async () => {
        const { x } = (await connector.boundingBox())!;
        return x >= 0 && x + 40 <= width;
      };
      await expect.poll(isInSight).toBe(true);
    }
  }
});

test('a paste that brings nothing says so', async () => {
  await paste('text/plain', '');
  await page.getByTestId('alert').getByText('There is nothing to paste.').waitFor();
  await page.getByTestId('alert-close').click();
  await page.getByTestId('alert').waitFor({ state: 'detached' });
  // The paste leaves no empty text card behind.
  expect(await nodes()).toEqual([]);
});

test.each(['A fox in the snow', '+1 fox', '=1 fox', '- a fox'])(
  'a new text takes what is typed at once: %s',
  async (words) => {
    await add('text', 300, 200);
    // Nobody has pressed the button for writing: the first key opens the text and is its first
    // letter as well. Signs such as + and - must not be taken for commands to the canvas.
    await page.keyboard.type(words);
    expect(await nodes()).toMatchObject([{ textMode: 'editing', prompt: words }]);
  },
);

test('a text that begins with an accent key has its first letter', async () => {
  await add('text', 300, 200);
  const keyboard = await page.context().newCDPSession(page);
  // An accent key reports itself as "Dead" and brings no letter yet. It has to open the text all
  // the same, since the finished "É" is then inserted without a key of its own and would find no
  // field.
  await keyboard.send('Input.dispatchKeyEvent', { type: 'rawKeyDown', key: 'Dead', code: 'Quote' });
  await page.keyboard.insertText('É');
  await page.keyboard.type('tude');
  expect(await nodes()).toMatchObject([{ prompt: 'Étude' }]);
});

test('the marked letters of a name stay in it, however far the pointer is dragged', async () => {
  await add('image', 400, 300);
  await page.getByTestId('node-title').dblclick();
  const name = page.locator('input:focus');
  await name.fill('Harbour at dawn');
  const { x, y, height } = (await name.boundingBox())!;
  const word = [x + 15, y + height / 2] as const;
  await page.mouse.dblclick(...word);
  // A press on letters that are marked already starts a drag of the words in a browser. Let go
  // over the canvas, they could leave the name or become a card, which the checks below rule out.
  await page.mouse.down();
  await page.mouse.move(word[0] + 40, word[1] + 60, { steps: 5 });
  await page.mouse.move(1200, 700, { steps: 5 });
  await page.mouse.up();
  expect(await nodes()).toHaveLength(1);
  expect(await name.inputValue()).toBe('Harbour at dawn');
});

test('a pasted text gets a card of its own, also while a new one is selected', async () => {
  await add('text', 300, 200);
  await paste('text/plain', 'A fox');
  // The new text is still selected and empty, but stays so: the words go to a second card.
  await expect.poll(nodes).toMatchObject([{ type: 'Text' }, { type: 'Text', prompt: 'A fox' }]);
});

test('as soon as no card is in sight, there is a way back', async () => {
  await add('image', 400, 300);
  const notice = page.getByTestId('away-notice');
  // A card at about 400 comes to about 1500, still within the 1600 pixels of the window. With 1700
  // it lies at about 2100, out of sight.
  await setView({ x: 1100, y: 0, zoom: 1 });
  await expect.poll(() => notice.count()).toBe(0);
  await setView({ x: 1700, y: 0, zoom: 1 });
  await page.getByTestId('back-to-workflow').click();
  await notice.waitFor({ state: 'detached' });
  expect((await spotOf(card(0))).x).toBeLessThan(1600);
});

test('the wheel over a long text only scrolls that', async () => {
  await add('text', 400, 300);
  await writeText('A line\n'.repeat(30));
  const before = await view();
  await field().hover();
  const scrolled = () => field().evaluate(({ scrollTop }) => scrollTop);
  // After the typing the text is scrolled to its end, so only a turn upwards can show. The
  // sideways turn comes first and has nothing to scroll, yet it must not move the canvas either.
  const end = await scrolled();
  await page.mouse.wheel(60, 0);
  await page.mouse.wheel(0, -60);
  await expect.poll(scrolled).toBeLessThan(end);
  expect(await view()).toEqual(before);
});

test('the line that is being written at the end of a long text is read above the fading edge', async () => {
  await add('text', 400, 300);
  await writeText(`${'A line\n'.repeat(30)}The end`);
  // With the 30 lines before it, the last line ends at 4 + 31 × 20 = 624 from the top of the text.
  // Scrolled by 444 in a field 200 high, for example, it would end at 180 and leave 20 below.
  const spaceBelow = await field().evaluate(
    ({ scrollTop, clientHeight }) => clientHeight - (4 + 31 * 20 - scrollTop),
  );
  // The cursor, which the browser brings into sight, is a pixel shorter than its line.
  expect(spaceBelow).toBeGreaterThan(12);
});
