/*
 * Drives a canvas in a browser: tests select a card, use its panel by mouse or keys, and check
 * what the page shows and what the node holds. One page is opened before the tests and shared by
 * them, so nodes, view and window size outlive a test. Some tests therefore put back what they
 * changed, while others add cards at a place of their own and bring it into view with lookAt.
 * Nodes are set up and read directly through patch, add and node; press and the locators take a
 * person's way. What the page shows only after a moment is waited for or polled.
 */
import { expect, onTestFinished, test } from 'vitest';
import { isEndedModel } from '../shared/providers.ts';
import { makeNode } from './kit/make-node.ts';
import { openCanvas } from './kit/open-canvas.ts';

/**
 * Two providers count as valid from the start, fal and openai. Google is not among them, and the
 * test of a model that gives way needs that: its gemini-pro asks for a Google key.
 */
const opened = await openCanvas('canvas=inputs&view=300,100,0.8', {
  initScript: `localStorage.setItem('apiProviders_status', '{"fal":{"status":"valid"},"openai":{"status":"valid"}}')`,
});
const { page, card, node, selected, select, add, patch, setView, press } = opened;
const find = (testId: string) => page.getByTestId(testId);
/** Brings a place of the canvas to the upper left of the window. */
const lookAt = (x: number, y: number) => setView({ x: 150 - x, y: 100 - y, zoom: 1 });
/**
 * The locator matches only while the element has the focus, so this waits for the focus to arrive
 * and fails when it doesn't. Keys pressed before that would go to another element.
 */
const focusOn = (testId: string) => page.locator(`[data-testid="${testId}"]:focus`).waitFor();

test('a picture is described and set up by keys alone', async () => {
  // A known ratio to start from: the menu opens with the focus on it, and one ArrowDown then leads
  // to 3:4.
  await patch('fed-by-2', { aspectRatio: '1:1' });
  await select('fed-by-2');
  await focusOn('canvas-node');
  await press('Enter');
  await focusOn('node-prompt-input');
  await page.keyboard.type('Boats as in /2');
  // While a name is being chosen after the slash, Enter takes it instead of beginning a new line.
  // “/2” becomes “image 2” with a space behind it, which is why the words typed next need none of
  // their own.
  await press('Enter');
  await page.keyboard.type('at night');
  expect(await node('fed-by-2')).toMatchObject({ prompt: 'Boats as in image 2 at night' });

  // From the prompt, three steps of Tab reach the button for the aspect ratio, and Enter opens its
  // menu. Another control between the two would change this count.
  await press('Tab', 'Tab', 'Tab', 'Enter');
  await focusOn('node-aspect-ratio-1:1');
  await press('ArrowDown', 'Enter');
  await focusOn('node-aspect-ratio');
  expect(await node('fed-by-2')).toMatchObject({ aspectRatio: '3:4' });

  // Nobody presses again in the same instant.
  await page.getByTestId('node-aspect-ratio-3:4').waitFor({ state: 'detached' });
  await press('Enter');
  await focusOn('node-aspect-ratio-3:4');
  await press('Escape');
  await focusOn('node-aspect-ratio');
  // Escape closes the menu and no more: the focus returns to its button and the card stays
  // selected.
  expect(await selected()).toEqual(['fed-by-2']);

  // The first step takes back the ratio, the second the whole prompt. What was typed and the name
  // chosen in its middle count as one step, or some of the words would be left.
  await press('Control+z', 'Control+z');
  expect((await node('fed-by-2'))?.prompt).toBe('');
});

test('a slash between two words names nothing: Enter begins a new line', async () => {
  await select('fed-by-3');
  await find('node-prompt-input').click();
  await page.keyboard.type('In black/white');
  // If the slash had opened the list of names, this Enter would be taken by it and “Grainy” would
  // not begin a line.
  await press('Enter');
  await page.keyboard.type('Grainy');
  expect((await node('fed-by-3'))?.prompt).toBe('In black/white\nGrainy');
  // The tests after this one use the same node and begin with an empty prompt.
  await patch('fed-by-3', { prompt: '' });
});

test('a double click on the × of a named asset leaves the next one', async () => {
  const chips = ['Anna', 'Bella'].map((name) => ({ id: name, name, prompt: name }));
  await patch('fed-by-3', { promptChips: chips });
  await select('fed-by-3');
  // The first click removes Anna, and Bella moves up, so that her × may lie under the pointer when
  // the second click comes. That click must not count, so Bella is what remains.
  await find('prompt-chip-remove').first().dblclick();
  expect((await node('fed-by-3'))?.promptChips).toEqual(chips.slice(1));
  await patch('fed-by-3', { promptChips: undefined });
});

test('the arrow keys keep the chosen name in sight, however many there are', async () => {
  await select('fed-by-9');
  await focusOn('canvas-node');
  await press('Enter');
  await focusOn('node-prompt-input');
  await press('/');
  const names = find('asset-mention-menu').getByRole('option');
  await names.first().waitFor();
  const count = await names.count();
  // The first name is chosen as soon as the list opens, so the count begins at 1: ten names take
  // nine presses. One more could lead beyond the last.
  for (let step = 1; step < count; step += 1) await press('ArrowDown');
  await expect.poll(() => names.last().getAttribute('aria-selected')).toBe('true');
  const menu = await find('asset-mention-menu').boundingBox();
  const last = await names.last().boundingBox();
  // A bounding box is not cut off by the list that scrolls around it. A last name out of sight
  // would therefore have its lower edge below that of the menu.
  expect(last!.y + last!.height).toBeLessThan(menu!.y + menu!.height);
  await press('Escape');
});

test('a model that cannot be used gives way with a reason, and the project stays unchanged', async () => {
  // The version is read in the same call as the edit, before the card is selected. It thus
  // includes the edit, but nothing that the panel does once it appears.
  const before = await page.evaluate(() => {
    canvas.edit({
      kind: 'patch',
      id: 'fed-by-3',
      patch: { imageModel: 'gemini-pro', resolution: '4K' },
    });
    return canvas.getState().version;
  });
  await select('fed-by-3');
  const notice = await page.getByTestId('node-model-notice').textContent();
  expect(notice).toBe(
    'Nano Banana Pro needs your own Google key. Image takes its place. Your Morlavex account pays for it. Image doesn’t take the resolution 4K here. It is 1K now.',
  );
  expect(await node('fed-by-3')).toMatchObject({ imageModel: 'morlavex-nano-banana-2' });
  // The node has another model by now, yet the version is the same: the replacement doesn't count
  // as a change of the project, unlike an edit by the person.
  expect(await page.evaluate(() => canvas.getState().version)).toBe(before);
});

test('the list of models stays where it is while one clicks in it', async () => {
  await select('fed-by-2');
  const before = await node('fed-by-2');
  const description = 'Your Morlavex account pays for it.';
  await page.getByRole('button', { name: 'Image models', description }).click();
  const fal = page.getByTestId('model-picker-provider-fal');
  // The place of this provider is the measure for the whole test. It is compared after providers
  // were clicked and again after a favorite was added, either of which could push the list about.
  const place = await fal.boundingBox();
  await page.getByTestId('model-picker-provider-morlavex').click();
  await fal.dblclick();
  expect(await fal.boundingBox()).toEqual(place);
  const heart = page.getByTestId('model-picker-favorite-fal-fal-gpt-image-2');
  await page.getByTestId('model-picker-option-fal-fal-gpt-image-2').hover();
  await heart.click();
  await expect.poll(() => heart.getAttribute('aria-pressed')).toBe('true');
  expect(await fal.boundingBox()).toEqual(place);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Escape');
  // Marking a favorite changes nothing on the node; only choosing a model does, as the last step
  // shows.
  expect(await node('fed-by-2')).toEqual(before);

  // The list is opened anew before the favorite is looked for under its own entry.
  await page.getByTestId('node-model-picker').click();
  await page.getByTestId('model-picker-option-favorite-fal-gpt-image-2').click();
  expect(await node('fed-by-2')).toMatchObject({ imageModel: 'fal-gpt-image-2' });
});

test('an open menu stays where it is, and its panel takes a new place once that is closed', async () => {
  await select('fed-by-2');
  await find('node-model-picker').click();
  const fal = find('model-picker-provider-fal');
  await fal.hover();
  // Both places are taken before the card gets wider, since the panel would otherwise already be
  // on its way.
  const [place, panel] = [await fal.boundingBox(), await find('node-controls').boundingBox()];
  await patch('fed-by-2', { customWidth: 600 });
  // Between two menus, too, the pointer is outside the panel for a moment.
  await page.mouse.move(5, 5);
  // A fixed pause, because there is nothing to wait for: the menu must not move, and a look at
  // once would miss a move that comes late.
  await page.waitForTimeout(300);
  expect(await fal.boundingBox()).toEqual(place);
  await press('Escape');
  // With the menu closed, the panel may follow the wider card. It has to go more than 50 pixels to
  // the right, so that a tiny shift doesn't pass for the new place.
  await expect
    .poll(async () => (await find('node-controls').boundingBox())!.x)
    .toBeGreaterThan(panel!.x + 50);
  await patch('fed-by-2', { customWidth: undefined });
});

test('the panel lies inside the window, in a size to be read, at any zoom', async () => {
  await select('fed-by-2');
  for (const zoom of [0.1, 0.5, 1, 2]) {
    // Keeps the point 560 of the canvas at 500 in the window, whatever the zoom. At zoom 2, x is
    // 500 - 1120 = -620, and 560 * 2 - 620 is 500 again.
    await setView({ x: 500 - 560 * zoom, y: 500, zoom });
    const box = await page.getByTestId('node-controls').boundingBox();
    const { x = 0, y = 0, width = 0, height = 0 } = box ?? {};
    const button = await page.getByTestId('node-generate-button').boundingBox();
    // The panel follows the zoom only between 0.8 and 1. The button is thus 25.6 pixels high at
    // zoom 0.1 and 0.5, and 32 at 1 and 2. With 0 digits, less than half a pixel of difference is
    // accepted.
    expect(button?.height, `zoom ${zoom}`).toBeCloseTo(32 * Math.min(1, Math.max(0.8, zoom)), 0);
    expect([x >= 0, y >= 0, x + width <= 1200, y + height <= 800]).toEqual([
      true,
      true,
      true,
      true,
    ]);
  }

  // Leaves the view alone and narrows the window instead, so the panel has to move in by itself.
  await page.setViewportSize({ width: 700, height: 800 });
  const right = async () => {
    const { x = 0, width = 0 } = (await page.getByTestId('node-controls').boundingBox()) ?? {};
    return x + width;
  };
  await expect.poll(right).toBeLessThanOrEqual(700);
  // The tests that follow count on the usual size of the window.
  await page.setViewportSize({ width: 1200, height: 800 });
});

test('in a long prompt the line of the cursor never fades, at its beginning and at its end', async () => {
  await select('fed-by-5');
  // Filling the field leaves the cursor at the end, 40 sentences on. Text is then hidden above it
  // but not below, which gives the counts 1 and 0.
  await find('node-prompt-input').fill('Boats leave the harbour. '.repeat(40));
  const [above, below] = [
    page.locator('[data-overflow-top]'),
    page.locator('[data-overflow-bottom]'),
  ];
  const fades = async () => [await above.count(), await below.count()];
  await expect.poll(fades).toEqual([1, 0]);
  await press('Control+Home');
  await expect.poll(fades).toEqual([0, 1]);
  await press('Control+End');
  await expect.poll(fades).toEqual([1, 0]);
});

test('in a long prompt the line of the cursor never fades on its way up and down', async () => {
  await select('fed-by-5');
  const field = find('node-prompt-input');
  // Twelve short lines, numbered from 0 to 11, so that the field has to scroll and there are lines
  // on both sides of the middle ones.
  await field.fill(`${'Boats\n'.repeat(11)}Boats`);
  /** How far the line with this number lies from the upper and the lower edge of the field. */
  const spaceAround = (line: number) =>
    field.evaluate(({ scrollTop, clientHeight }, above) => {
      const top = 8 + above * 20 - scrollTop;
      return Math.min(top, clientHeight - top - 20);
    }, line);
  // The cursor, which the browser brings into sight, is a pixel shorter than its line.
  await press('Control+End', ...Array(6).fill('ArrowUp'));
  expect(await spaceAround(5)).toBeGreaterThan(18);
  await press('Control+Home', ...Array(6).fill('ArrowDown'));
  expect(await spaceAround(6)).toBeGreaterThan(18);
});

/** Lays something of the window over the canvas until the test ends, and lets everything move as most people see it. */
async function layOverCanvas(style: string) {
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  // The style becomes part of the script's text, inside single quotes, so it must not contain one
  // itself.
  await page.evaluate(`{
    const overlay = document.createElement('div');
    overlay.dataset.canvasOverlay = '';
    overlay.style.cssText = 'position: fixed; ${style}';
    document.body.append(overlay);
  }`);
  // Runs after a failed test too. Without it the next tests would find something lying over the
  // canvas, and movements where they expect none.
  onTestFinished(async () => {
    await page.evaluate('document.querySelector("[data-canvas-overlay]").remove()');
    await page.emulateMedia({ reducedMotion: 'reduce' });
  });
}

test('the panel glides away from what opens beside the canvas', async () => {
  await setView({ x: 700, y: 100, zoom: 1 });
  await select('fed-by-1');
  await find('node-controls').waitFor();
  await layOverCanvas('inset: 0 0 0 auto; width: 400px');
  // The width is set in the same script that then looks at 40 frames in a row, so the beginning of
  // the movement isn't missed. The set keeps each place once.
  const places = await page.evaluate(`(async () => {
    const seen = new Set();
    // The assistant's panel stores its width there.
    document.documentElement.style.setProperty('--beside', '400px');
    for (let frame = 0; frame < 40; frame += 1) {
      await new Promise(requestAnimationFrame);
      seen.add(document.querySelector('[data-testid=node-controls]').getBoundingClientRect().x);
    }
    return seen.size;
  })()`);
  // A panel that jumped would be seen in two places, the old and the new one. More than three
  // means that it was on its way in between.
  expect(places).toBeGreaterThan(3);
});

test('the panel of a copy that the view flies to lies below it from the start', async () => {
  // The window has one of its buttons there.
  await layOverCanvas('bottom: 0; width: 80px; height: 64px');
  await add(makeNode('boats-once', 'Image', { y: 6000, prompt: 'Boats leave' }));
  // With this view the card's top lies at 100 - 5200 + 6000 = 900, below the window's 800 pixels.
  // The view therefore has to move to show the copy.
  await lookAt(0, 5200);
  await select('boats-once');
  await press('Control+D');
  // Compares the tops of card and panel in each of 40 frames. Frames count only once the copy is
  // selected and both are on the page, so the original's panel doesn't enter the result.
  const sides = await page.evaluate(`(async () => {
    const seen = new Set();
    const topOf = (selector) => document.querySelector(selector)?.getBoundingClientRect().top;
    for (let frame = 0; frame < 40; frame += 1) {
      await new Promise(requestAnimationFrame);
      const [id] = canvas.getState().selectedNodeIds;
      const card = topOf('[data-testid=canvas-node][data-node-id="' + id + '"]');
      const panel = topOf('[data-testid=node-controls]');
      if (id !== 'boats-once' && card && panel) seen.add(panel > card ? 'below' : 'above');
    }
    return [...seen];
  })()`);
  // A single frame with the panel above the card would add a second entry, even if the panel ended
  // up below.
  expect(sides).toEqual(['below']);
});

test('a text that is sent along stands where one writes, and whoever rests on it reads it whole', async () => {
  // The empty line in the middle matters: the whole text has to be shown with its line breaks, not
  // run together.
  const scene = 'A red fox in the snow.\n\nIt looks back at the burning house, and goes on.';
  await add(
    makeNode('scene', 'Text', { y: 1000, prompt: scene }),
    makeNode('shot', 'Image', { x: 500, y: 1000, parentIds: ['scene'] }),
  );
  await lookAt(0, 1000);
  await select('shot');
  // The card has no words of its own. Those of the connected text are enough to make it ready.
  await card('shot').getByText('Ready to generate').waitFor();
  const whole = find('prompt-sent-words');
  await expect.poll(() => whole.isVisible()).toBe(false);
  // Enter leads into the prompt, and two steps back from there reach the connected text. The focus
  // alone then shows the whole of it, without a pointer.
  await press('Enter', 'Shift+Tab', 'Shift+Tab');
  await focusOn('prompt-connected-text');
  await expect.poll(() => whole.innerText()).toBe(scene);
  // Nothing lies over either of its ends.
  await find('prompt-connected-text').click({ position: { x: 6, y: 13 }, trial: true });

  // The same words are sent once.
  await patch('shot', { prompt: scene });
  await expect.poll(() => find('prompt-connected-text').count()).toBe(1);
  // A text of nothing but a space counts as no text, so it disappears from the panel although the
  // card is still connected.
  await patch('scene', { prompt: ' ' });
  await find('prompt-connected-text').waitFor({ state: 'detached' });
  // Now neither the card nor its input has words, and the card goes back to waiting.
  await patch('shot', { prompt: '' });
  await card('shot').getByText('Waiting for input...').waitFor();

  // The description of a reference is sent as well.
  const description = 'A woman with a top hat';
  await add(makeNode('ada', 'Character', { y: 1400, title: 'Ada', prompt: description }));
  // This replaces the list of inputs, so the emptied text is no longer connected and only the
  // description can be what is shown.
  await patch('shot', { parentIds: ['ada'] });
  await find('node-prompt-editor').getByText('Ada').hover();
  await expect.poll(() => whole.innerText()).toBe(description);
});

test('without words Generate asks for them where one writes, until they are there', async () => {
  await add(makeNode('blank', 'Image', { y: 2500 }));
  await lookAt(0, 2500);
  await select('blank');
  const generate = find('node-generate-button');
  // The report appears after the click. It must not push the button away from under the pointer,
  // so the place is compared once the report is there.
  const place = await generate.boundingBox();
  await generate.click();
  await find('node-error-report').getByText('missing prompt').waitFor();
  expect(await generate.boundingBox()).toEqual(place);
  // The failed attempt puts the cursor into the prompt, which is why the words can be typed
  // without a click.
  await focusOn('node-prompt-input');
  await page.keyboard.type('A fox');
  await find('node-error-report').waitFor({ state: 'detached' });
  await card('blank').getByText('Ready to generate').waitFor();
});

test('a card that waits says what a change does to it, and one press puts it back', async () => {
  await add(
    makeNode('later', 'Image', { y: 1500, title: 'Harbour' }),
    makeNode('boats', 'Image', { x: 500, y: 1500, prompt: 'Boats', parentIds: ['later'] }),
  );
  await lookAt(0, 1500);
  await select('boats');
  const generate = find('node-generate-button');
  const planned = find('node-model-notice').getByText('Waits in the queue as it was ordered.');
  // “Harbour” has no picture, and nothing in this test makes one. The card therefore stays in the
  // queue, and no picture is ordered in earnest.
  await generate.click();
  await planned.waitFor();
  // A second press without any change orders nothing new. It only says why the card still waits.
  await generate.click();
  const reason = 'It is in the queue already. Waits for “Harbour”, which has no picture yet.';
  await find('alert').getByText(reason).waitFor();

  // The queue holds the card as it was ordered, so new words make the two differ. The card then
  // offers to be queued again, and the message from before no longer fits and goes.
  await find('node-prompt-input').fill('Boats leave');
  await card('boats').getByText('Queue it again').waitFor();
  await find('alert').waitFor({ state: 'detached' });
  await generate.click();
  await planned.waitFor();
  // One press is enough to have it queued with the new words; it needn't be cancelled first.
  expect(await node('boats')).toMatchObject({ status: 'queued', prompt: 'Boats leave' });
});

test('whoever leafs to another picture hears which card has lost its input, and how to bring it back', async () => {
  await lookAt(-600, 0);
  await select('source-1', 'source-2');
  await card('source-1').click({ button: 'right' });
  // Both pictures now share one card, which shows one of them at a time. Only the shown one serves
  // as an input, so a card that used several keeps just that.
  await find('context-menu-item-combine').click();
  const fewer = 'used several of these pictures. Only the one that is shown is still an input.';
  await find('alert').getByText(fewer).waitFor();
  await card('source-1').hover();
  // Leafing on takes the first picture out of sight, and with it the input of “fed-by-1”.
  await find('node-result-next').click();
  const told = 'No longer an input of “Image”, which used another of these pictures.';
  await find('alert').getByText(told).waitFor();

  await card('fed-by-1').getByText('Input gone').waitFor();
  await select('fed-by-1');
  // Brings the picture that was used back into view on the shared card. The input is then source-1
  // again, and both the mark on the card and the message go away.
  await find('node-lost-input-show').click();
  expect((await node('fed-by-1'))?.parentIds).toEqual(['source-1']);
  await page.getByText('Input gone').waitFor({ state: 'detached' });
  await find('alert').waitFor({ state: 'detached' });
});

test('what is said of a model that gave way ends with its reason', async () => {
  const videoModel = 'morlavex-veo-3.1-lite';
  // The second picture is what makes this model give way: once only one is left, at the end of the
  // test, the notice disappears.
  const parentIds = ['source-3', 'source-4'];
  await add(makeNode('clip', 'Video', { y: 2000, prompt: 'Boats leave', videoModel, parentIds }));
  await lookAt(0, 2000);
  await select('clip');
  const notice = find('node-model-notice').getByText('takes its place');
  await notice.waitFor();
  // Whoever doesn't see it hears it before generating.
  const description = /takes its place/;
  await page.getByRole('textbox', { name: 'Prompt', description }).waitFor();
  await page.getByRole('button', { name: 'Generate', description }).waitFor();
  await patch('clip', { parentIds: ['source-3'] });
  await notice.waitFor({ state: 'detached' });
});

test('what was made from words alone says so, and offers no file in its place', async () => {
  await lookAt(-600, 600);
  await select('source-3');
  // Turns the card from its picture to what it was made from. Pressed again at the end, it turns
  // back.
  await find('node-input-preview-toggle').click();
  await card('source-3').getByText('From words alone').waitFor();
  await expect.poll(() => card('source-3').getByText('Choose a file').count()).toBe(0);
  await find('node-input-preview-toggle').click();
  await card('source-3').getByRole('img', { name: 'Generated' }).waitFor();
});

test('after a failure the card still shows what it is made from, and how to use it otherwise', async () => {
  const resultUrl = '/library/images/source-1-1024x768.png';
  const failed = { status: 'error', errorMessage: 'No credit.', prompt: 'Boats leave' } as const;
  // This card has an earlier picture besides its failure, the other one has none. The inputs must
  // be found in both cases: here behind the toggle, there on the card at once.
  const made = { ...failed, resultUrl, parentIds: ['source-3', 'source-4'] };
  await add(
    makeNode('made-before', 'Image', { y: 3500, ...made }),
    makeNode('never-made', 'Video', { x: 500, y: 3500, ...failed, parentIds: ['source-3'] }),
  );
  await lookAt(0, 3500);
  await select('made-before');
  await find('node-input-preview-toggle').click();
  await card('made-before').getByText('2 image inputs').waitFor();
  // The card is still turned to its inputs when its status changes. That the toggle goes on
  // offering the generated media shows that it wasn't turned back.
  await patch('made-before', { status: 'queued' });
  await find('node-input-preview-toggle').and(page.getByTitle('Show generated media')).waitFor();
  await select('never-made');
  // A single picture can serve as a frame or as a reference; this switches to the latter.
  await find('video-switch-mode').click();
  await card('never-made').getByText('1 reference').waitFor();
});

test('what waits in the queue still tells what it is made from, the sounds too, while it is selected', async () => {
  const waiting = { prompt: 'Boats leave', status: 'queued' } as const;
  await add(
    makeNode('rain', 'Audio', { x: -400, y: 4000, resultUrl: 'data:audio/wav;base64,UklGRg==' }),
    makeNode('with-rain', 'Video', { y: 4000, ...waiting, parentIds: ['source-3', 'rain'] }),
    makeNode('from-frame', 'Video', { x: 500, y: 4000, ...waiting, parentIds: ['source-3'] }),
  );
  await lookAt(0, 4000);
  // Until it is selected, the waiting card quotes its prompt. Selecting it brings up the inputs
  // instead.
  await card('with-rain').getByText('“Boats leave”').waitFor();
  await select('with-rain');
  await card('with-rain').getByText('1 reference · 1 sound').waitFor();
  // The same picture without a sound is the start frame, until the mode is switched. Together with
  // the sound it was a reference from the outset.
  await select('from-frame');
  await card('from-frame').getByText('Start Frame').waitFor();
  await find('video-switch-mode').click();
  await card('from-frame').getByText('1 reference').waitFor();
});

test('a picture is called a reference as soon as a clip waits for a sound as well', async () => {
  // The cut sound has no result yet; only the recording it comes from has one. The clip must count
  // it as a sound all the same.
  const cut = { y: 6000, parentIds: ['waves'] };
  await add(
    makeNode('waves', 'Audio', { x: -900, y: 6000, resultUrl: 'data:audio/wav;base64,UklGRg==' }),
    makeNode('some-waves', 'Audio Trim', { x: -450, ...cut }),
    makeNode('with-waves', 'Video', { y: 6000, parentIds: ['source-3', 'some-waves'] }),
  );
  await lookAt(0, 6000);
  await select('with-waves');
  await card('with-waves').getByText('1 reference · 1 sound').waitFor();
  // One look is enough here, since the line before has already waited for the other name to
  // appear.
  expect(await card('with-waves').getByText('Start Frame').count()).toBe(0);
  // Without the picture only the sound is left, which isn't enough for a clip, so the card asks
  // for more.
  await patch('with-waves', { parentIds: ['some-waves'] });
  await page.getByText('Connect a picture or another clip as well').waitFor();
});

test('the smallest card has room for the buttons of what waits and of what is being made', async () => {
  const small = { customWidth: 200, prompt: 'Boats leave' };
  // At a width of 200, a picture of 21:9 is only about 86 pixels high, which leaves little room
  // for two buttons.
  const running = { ...small, x: 500, aspectRatio: '21:9', status: 'loading' } as const;
  await add(
    makeNode('coming', 'Image', {
      x: -400,
      y: 5000,
      title: 'Harbour',
      imageModel: 'morlavex-nano-banana-2',
    }),
    makeNode('small-waiting', 'Image', { ...small, y: 5000, parentIds: ['source-3', 'coming'] }),
    makeNode('small-running', 'Image', { ...running, y: 5000 }),
  );
  await lookAt(0, 5000);
  // The first press doesn't end the run but asks, so two other buttons take the place of this one.
  // They are what is measured below.
  await card('small-running').getByRole('button', { name: 'Cancel' }).click();
  await select('small-waiting');
  await find('node-generate-button').click();
  await card('small-waiting').getByText('Waits for “Harbour”').waitFor();
  const description = /Charged to your Morlavex account/;
  await page.getByRole('button', { name: 'Generate “Harbour”', description }).waitFor();
  // Gives the words of those buttons that lie wholly within the loader. One that sticks out is
  // missing from the list, and the comparison fails with its name.
  const buttonsInside = async (id: string) => {
    const loader = card(id).getByTestId('generation-loader');
    const cover = (await loader.boundingBox())!;
    const buttons = await loader.getByRole('button').all();
    const boxes = await Promise.all(buttons.map((button) => button.boundingBox()));
    // The boxes were measured in the order of the buttons, so the same index fits both.
    const isInside = (_: unknown, i: number) => {
      const { x, y, width, height } = boxes[i]!;
      const isAcross = x >= cover.x && x + width <= cover.x + cover.width;
      return isAcross && y >= cover.y && y + height <= cover.y + cover.height;
    };
    return Promise.all(buttons.filter(isInside).map((button) => button.textContent()));
  };
  expect(await buttonsInside('small-waiting')).toEqual(['Generate “Harbour”', 'Cancel']);
  expect(await buttonsInside('small-running')).toEqual(['Keep waiting', 'Stop waiting']);
});

test('on the smallest card, too, a failure is read from its beginning', async () => {
  const resultUrl = '/library/images/source-1-1024x768.png';
  // 200 pixels wide at 1280/720 is 112.5 high, too little for the long message that follows.
  const wide = { customWidth: 200, resultUrl, resultAspectRatio: '1280/720', prompt: 'Boats' };
  const errorMessage = `This run may have been charged. ${'Look at your usage there. '.repeat(6)}`;
  await add(makeNode('small-failed', 'Image', { y: 5500, ...wide, status: 'error', errorMessage }));
  await lookAt(0, 5500);
  const words = card('small-failed').getByText('This run may have been charged.');
  await words.waitFor();
  const cover = await card('small-failed').locator('[data-card-body]').boundingBox();
  // Text that is centered and too long sticks out at both ends. Its first words would then begin
  // above the card's body and couldn't be reached by scrolling.
  expect((await words.boundingBox())!.y).toBeGreaterThanOrEqual(cover!.y);
  // A trial checks that the button could be clicked, with nothing over it, but starts no new run.
  await card('small-failed').getByText('Try again').click({ trial: true });
});

test('while something is made, the panel says what a change counts for', async () => {
  // The status is set by hand, so the card looks busy while nothing is really being made.
  await add(makeNode('running', 'Image', { y: 3000, prompt: 'A fox', status: 'loading' }));
  await lookAt(0, 3000);
  await select('running');
  await find('node-model-notice').getByText('counts for the next one').waitFor();
  await expect.poll(() => find('node-generate-button').count()).toBe(0);
});

// Once the model counts as ended, the canvas can't be expected to offer it, so the test is left
// out.
test.skipIf(isEndedModel({ id: 'gpt-image-2' }))(
  'what OpenAI draws more carefully, but not larger, is offered as that',
  async () => {
    const settings = { model: 'gpt-image-2', imageModel: 'gpt-image-2', resolution: '4K' };
    await add(makeNode('careful', 'Image', { x: 300, y: 2000, ...settings }));
    await lookAt(300, 2000);
    await select('careful');
    // For this model the menu's 4K is called “High” and its 1K “Low”. Only the words differ: the
    // node goes on holding the size, as the last line checks.
    await find('node-resolution').getByText('High').click();
    await find('node-resolution-1K').getByText('Low').click();
    expect((await node('careful'))?.resolution).toBe('1K');
  },
);
