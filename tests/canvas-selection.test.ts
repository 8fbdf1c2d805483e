/*
 * Checks what can be done with several selected cards: grouping, laying out, scaling, connecting,
 * choosing a model, generating, stacking and saving. One page serves all tests, and `opened.reset`
 * runs before each, so a test may change the cards freely. A test usually selects cards by id,
 * works the frame, its tools or the menu as a person would, and reads the result from the
 * document. Document units and screen pixels differ here: at the opening zoom of 0.5, one pixel is
 * two units.
 */
import { readFileSync } from 'node:fs';
import { unzipSync } from 'fflate';
import { beforeEach, expect, test } from 'vitest';
import { makeNode } from './kit/make-node.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { drag, spotOf } from './kit/pointer.ts';

const opened = await openCanvas('canvas=inputs&view=500,100,0.5');
const { page, card, node, nodes, selected, select, patch, patchWithoutUndo } = opened;
beforeEach(opened.reset);

const box = () => page.getByTestId('selection-bounding-box');
const press = (testId: string) => page.getByTestId(testId).click();
const choose = (item: string) => press(`context-menu-item-${item}`);
/**
 * The function runs inside the page, where `canvas` is a global. It can't use variables of this
 * module.
 */
const undo = () => page.evaluate(() => canvas.undo());
/**
 * In the order of the document, which is also the order that `selected` is expected to give.
 */
const sources = ['source-1', 'source-2', 'source-3'];

test('a group is made, named, laid out, moved by its frame and taken apart', async () => {
  await select(...sources);
  // A fixed spot on the screen that fits the opening view of 500,100 at zoom 0.5: in the document
  // it is (220 - 500) / 0.5 = -560 and (120 - 100) / 0.5 = 40. Another opening view would move the
  // cards away from under it.
  await page.mouse.click(220, 120, { button: 'right' });
  await choose('group-nodes');
  await expect.poll(() => box().getAttribute('data-selection-scope')).toBe('group');

  await page.getByTestId('group-label').dblclick();
  await page.getByTestId('group-label-input').fill('  Lanterns ');
  await page.keyboard.press('Enter');
  await page.getByText('Lanterns', { exact: true }).waitFor();

  await press('selection-align-row');
  const places = await Promise.all(sources.map(node));
  // A set keeps equal values once, so a size of 1 means that all three cards have the same y.
  expect(new Set(places.map((place) => place?.y)).size).toBe(1);
  const isLaidOutAs = (layout: string) =>
    page.locator(`[data-testid="selection-align-${layout}"][aria-pressed="true"]`).waitFor();
  await isLaidOutAs('row');

  // With another card, the group keeps its name, and is laid out like a new one.
  await select(...sources, 'source-4');
  await page.mouse.click(220, 120, { button: 'right' });
  await choose('group-nodes');
  await page.getByText('Lanterns', { exact: true }).waitFor();
  await isLaidOutAs('grid');
  // One step takes back the larger group along with its grid. The cards stand in their row again,
  // which the comparisons with `places` below rely on.
  await undo();
  await select(...sources);

  // Once nothing is selected, a press on the frame takes the whole group along.
  await page.keyboard.press('Escape');
  expect(await selected()).toEqual([]);
  await press('group-label');
  expect(await selected()).toEqual(sources);
  await page.keyboard.press('Escape');
  const frame = (await box().boundingBox())!;
  // Five pixels inside its corner is the frame itself, not a card. Nothing is selected at this
  // moment, so the drag has to select the group as well as move it.
  await drag(page, { x: frame.x + 5, y: frame.y + 5 }, 0, 200);
  expect(await selected()).toEqual(sources);
  const moved = await node('source-3');
  expect(moved?.x).toBe(places[2]?.x);
  // 200 pixels are 400 units at zoom 0.5. A move that forgot the zoom would give just 200 and
  // fail, as the bound is strict.
  expect(moved?.y).toBeGreaterThan((places[2]?.y ?? 0) + 200);

  await box().click({ button: 'right', position: { x: 5, y: 5 } });
  await choose('ungroup');
  // The frame stays, as the cards are still selected. Only its scope changes, and undo makes it a
  // group again.
  await expect.poll(() => box().getAttribute('data-selection-scope')).toBe('selection');
  await undo();
  await expect.poll(() => box().getAttribute('data-selection-scope')).toBe('group');
});

test('the name of a group is read where another card lies just above it', async () => {
  await select('source-1', 'source-2');
  await page.mouse.click(220, 120, { button: 'right' });
  await choose('group-nodes');
  await page.keyboard.press('Escape');
  const name = page.getByTestId('group-label');
  const { x, y } = await spotOf(name);
  // Asks the browser what is topmost at the spot where the name was measured. It is the name only
  // if no card covers it there.
  const isRead = () =>
    page.evaluate<boolean>(
      `document.elementFromPoint(${x}, ${y}).closest('[data-testid="group-label"]') !== null`,
    );
  const other = (await card('source-4').getByTestId('canvas-node-card').boundingBox())!;
  const there = (await node('source-4'))!;
  // Puts the corner of the card 20 pixels to the left of and above that spot, so that the card
  // lies over it. Pixels are doubled into units: with the spot at x 300 and the card at 500, (300
  // - 500 - 20) × 2 moves it by -440 units, which is 220 pixels, to 280.
  await patch('source-4', {
    x: there.x + (x - other.x - 20) * 2,
    y: there.y + (y - other.y - 20) * 2,
  });
  // `isRead` looks once and doesn't poll, so the card has to be drawn at its new place first.
  await opened.drawn();
  expect(await isRead()).toBe(true);
});

test('cards out of sight follow their selection once it is dropped', async () => {
  // On the screen that is 9000 × 0.5 + 500 = 5000 pixels, far outside the window.
  await opened.add(makeNode('far', 'Image', { x: 9000, y: 0 }));
  await select('source-1', 'far');
  await drag(page, await spotOf(card('source-1').getByTestId('canvas-node-card')), 60, 0);
  const { x } = (await node('far'))!;
  expect(x).toBeGreaterThan(9000);
  // The document has the new place at once, while the element may lag behind. The style is polled
  // until both agree.
  await expect.poll(() => card('far').getAttribute('style')).toContain(`translate(${x}px`);
});

test('a selection is scaled by its corner, and back in one step', async () => {
  await select(...sources);
  // A press alone gives each card its own width.
  await press('selection-resize-handle');
  expect((await node('source-1'))?.customWidth).toBe(365);
  await undo();

  await drag(page, await spotOf(page.getByTestId('selection-resize-handle')), 60, 150);
  const widths = (await Promise.all(sources.map(node))).map((source) => source?.customWidth ?? 0);
  expect(widths[0]).toBeGreaterThan(400);
  // All cards end up equally wide. A missing width counts as 0 above, so cards without any can't
  // pass as equal.
  expect(new Set(widths).size).toBe(1);
  // The drag consists of many moves of the pointer but is a single step for undo: the width is
  // unset again, not merely smaller.
  await undo();
  expect((await node('source-1'))?.customWidth).toBeUndefined();

  await page.getByTestId('selection-resize-handle').press('Shift+ArrowRight');
  expect((await node('source-1'))?.customWidth).toBeGreaterThan(365);
});

test('a click between selected cards ends the selection, a drag moves them', async () => {
  await select(...sources);
  const { x, y } = (await box().boundingBox())!;
  // The same spot on the frame serves both gestures. Moved, it takes the cards along and keeps
  // them selected; merely clicked, it lets go of them.
  await drag(page, { x: x + 5, y: y + 5 }, 0, 100);
  expect(await selected()).toEqual(sources);
  await box().click({ position: { x: 5, y: 5 } });
  expect(await selected()).toEqual([]);
});

test('cards that are picked one by one get their frame once Shift is let go', async () => {
  const cards = page.getByTestId('canvas-node-card');
  await page.keyboard.down('Shift');
  // The second card is pressed twice. The first press adds it and the second takes it out again,
  // which leaves the first and the third.
  for (const place of [0, 1, 2, 1]) await cards.nth(place).click({ position: { x: 20, y: 20 } });
  expect(await selected()).toEqual(['source-1', 'source-3']);
  await expect.poll(() => box().count()).toBe(0);
  await page.keyboard.up('Shift');
  await press('selection-align-row');
  expect((await node('source-3'))?.y).toBe((await node('source-1'))?.y);

  // Without Shift, a click replaces the selection instead of adding to it.
  await cards.first().click({ position: { x: 20, y: 20 } });
  expect(await selected()).toEqual(['source-1']);
});

// Two extremes: cards shrunk to a tenth, and a selection seen at full size from within. The name
// of the view is only for the title of the test.
test.each([
  { view: 'from afar', x: 500, y: 300, zoom: 0.1 },
  { view: 'in the midst of it', x: 0, y: -800, zoom: 1 },
])('the tools of a selection can be pressed $view', async ({ view: _, ...viewport }) => {
  await opened.setView(viewport);
  await page.keyboard.press('Control+a');
  const button = (await page.getByTestId('selection-align-row').boundingBox())!;
  // The box is in screen pixels, so this fails if the tools shrink along with the canvas at zoom
  // 0.1.
  expect(button.width).toBeGreaterThan(24);
  await press('selection-align-row');
  expect(new Set((await nodes()).map(({ y }) => y)).size).toBe(1);
});

test('cards that a frame is drawn around are selected as a person reads them', async () => {
  const row = ['source-3', 'source-1', 'source-2'];
  // From left to right, each card stands 20 units higher: source-3 at -900,-900, source-1 at
  // -480,-920, source-2 at -60,-940. Sorted strictly by height, the order would be reversed, and
  // by the document it would be 1, 2, 3. Only reading along the row gives the expected one.
  for (const [i, id] of row.entries()) await patch(id, { x: -900 + i * 420, y: -900 - i * 20 });
  await opened.setView({ x: 700, y: 600, zoom: 0.5 });
  // With this view, source-3 begins at 250,150 and source-2, the highest, at 670,130. The drag
  // starts outside all of them at 230,100 and ends at 830,200.
  await drag(page, { x: 230, y: 100 }, 600, 100);
  expect(await selected()).toEqual(row);
});

test('all of a selection is connected by its frame', async () => {
  // A copy with its own id and no inputs. It appears at 400 × 0.5 + 500 = 700 and 1000 × 0.5 + 100
  // = 600, so the drop at 790,660 below lands inside it.
  await opened.add({ ...(await node('fed-by-1'))!, id: 'target', x: 400, y: 1000, parentIds: [] });
  await select(...sources);
  // Pressed without a drag, the connector only tells what to do next. The drag afterwards makes
  // the connections.
  await press('selection-connector-right');
  await page.getByTestId('alert').getByText('or to a free place for a new one').waitFor();
  const from = await spotOf(page.getByTestId('selection-connector-right'));
  await drag(page, from, 790 - from.x, 660 - from.y);
  expect((await node('target'))?.parentIds).toEqual(sources);
});

test('whoever connects more than a node can use hears of it', async () => {
  await patch('source-9', { x: 0, y: 900 });
  await select('source-9');
  const from = await spotOf(card('source-9').getByTestId('node-connector-right'));
  const target = (await card('fed-by-8').getByTestId('canvas-node-card').boundingBox())!;
  await drag(page, from, target.x + 40 - from.x, target.y + 40 - from.y);
  await page.getByText('It has all the inputs that it can use.').waitFor();
});

test('photos from the desktop have no model to pick', async () => {
  await select(...sources);
  const picker = page.getByTestId('selection-model-picker');
  // Seen first, so that its absence later means it has gone, and not that it had yet to appear.
  await picker.waitFor();
  for (const id of sources) await patchWithoutUndo(id, { isUploadedAsset: true });
  await picker.waitFor({ state: 'detached' });
});

test('one model for all pictures is found by its name and chosen by keys', async () => {
  await page.evaluate(() => {
    // Written out inside the function because it runs in the page. The resolution 2K gives the
    // change of model something to report.
    const patch = { imageModel: 'morlavex-nano-banana-2', resolution: '2K' };
    canvas.edit({ kind: 'patch', id: 'source-1', patch });
  });
  await select(...sources);
  await page.getByTestId('selection-model-picker').press('ArrowDown');
  await page.keyboard.type('image lite');
  await page.keyboard.press('Enter');
  const [first, ...others] = await Promise.all(sources.map(node));
  // If no model had been set at all, the three would be equal too, so the first must have one.
  expect(first?.imageModel).toBeTruthy();
  expect(others.map((other) => other?.imageModel)).toEqual(others.map(() => first?.imageModel));
  const told = 'Image Lite doesn’t take the resolution 2K here. It is 1K now.';
  await page.getByTestId('alert').getByText(told).waitFor();
  const picker = page.getByTestId('selection-model-picker');
  await expect
    .poll(() => picker.getAttribute('aria-label'))
    .toBe('Selected nodes model: Image Lite');
  // The keys are still with the picker after a choice. Delete must not reach the selected cards.
  await page.keyboard.press('Delete');
  expect(await selected()).toEqual(sources);

  await picker.press('ArrowDown');
  await page.keyboard.type('image');
  await page.keyboard.press('Enter');
  // What the test before was told may still stand there.
  const alert = page.getByTestId('alert').getByText('doesn’t take');
  await alert.waitFor({ state: 'detached', timeout: 4000 });
});

test('whoever generates a selection reads how many pictures are made again', async () => {
  await select('source-1', 'source-2', 'fed-by-1');
  await page.mouse.click(220, 120, { button: 'right' });
  // Both sources have a picture already and fed-by-1 has none: three are generated, two of them
  // again.
  await page.getByRole('menuitem', { name: 'Generate 3 (2 again)', exact: true }).waitFor();
  await page.keyboard.press('Escape');

  await patch('source-1', { variationCount: 4 });
  await page.mouse.click(220, 120, { button: 'right' });
  // Four results for source-1 and one for each of the others make 6. The numbers of cards stay as
  // they were.
  const name = 'Generate 3 (6 results, 2 again)';
  await page.getByRole('menuitem', { name, exact: true }).waitFor();
});

test('it also says how many have lost inputs from which their picture was made', async () => {
  // The picture is said to be made from a card that doesn't exist. Only source-1 gets this record,
  // so one of the two has changed inputs.
  const input = { parentNodeId: 'gone', parentNodeType: 'Image', role: 'image' } as const;
  const generationInputs = [{ ...input, sourceKind: 'image' } as const];
  await patchWithoutUndo('source-1', { generationInputs });
  await select('source-1', 'source-2');
  await page.mouse.click(220, 120, { button: 'right' });
  const name = 'Generate 2 (2 again, 1 with changed inputs)';
  await page.getByRole('menuitem', { name, exact: true }).waitFor();
});

test('a failed input that is generated with a selection is counted, too', async () => {
  for (const id of ['source-1', 'fed-by-1']) {
    await patchWithoutUndo(id, { status: 'error', resultUrl: undefined });
  }
  await select('fed-by-1', 'source-2');
  const { x, y } = (await box().boundingBox())!;
  await page.mouse.click(x + 5, y + 5, { button: 'right' });
  // Two cards are selected, but source-1 has failed and is needed as an input, so it is the third.
  // Only source-2 still has a picture to make again.
  await page.getByRole('menuitem', { name: 'Generate 3 (1 again)', exact: true }).waitFor();
});

test('while all selected pictures are queued, their model says why it stays', async () => {
  await select(...sources);
  for (const id of sources) await patchWithoutUndo(id, { status: 'queued' });
  await page.getByTitle('Their model can be changed once they are generated').waitFor();
});

test('pictures are combined into a stack and split again', async () => {
  const before = await nodes();
  await select(...sources);
  await page.mouse.click(220, 120, { button: 'right' });
  await choose('combine');
  expect(await selected()).toEqual(['source-1']);
  await page.getByTestId('node-result-counter').getByText('1 / 3').waitFor();
  await page.getByTestId('node-result-counter').hover({ force: true });
  // The stack now shows another picture than that of source-1. Splitting must give each card its
  // own one back all the same.
  await page.getByTitle('Next image').click();
  expect((await node('fed-by-2'))?.parentIds).toEqual(['source-1']);
  expect((await node('fed-by-1'))?.parentIds).toEqual([]);

  await page.mouse.click(220, 120, { button: 'right' });
  await choose('split');
  const after = await nodes();
  // Ids, inputs, pictures and their order have to match the state before combining. Places are
  // left out of the comparison.
  expect(after.map(({ id, parentIds, resultUrl }) => ({ id, parentIds, resultUrl }))).toEqual(
    before.map(({ id, parentIds, resultUrl }) => ({ id, parentIds, resultUrl })),
  );
});

test('a stack comes into view, whichever of its pictures was in sight', async () => {
  const { height } = (await card('source-1').boundingBox())!;
  const { x, y, zoom } = await opened.view();
  // The offset of the view is in screen pixels, so the height needs no conversion. It moves
  // source-1 up by its own height and out of sight, and the stack will stand in its place.
  await opened.setView({ x, y: y - height, zoom });
  await select(...sources);
  await card('source-3').click({ button: 'right' });
  await choose('combine');
  await expect.poll(async () => (await card('source-1').boundingBox())?.y).toBeGreaterThan(0);
});

/** Whether the browser would ask before the page is left. */
const isLeavingAsked = () =>
  page.evaluate('!dispatchEvent(new Event("beforeunload", { cancelable: true }))');

test('a browser gets all pictures of a selection in one archive, and asks before that is cut off', async () => {
  // Without this function, the page has to hand over the archive as an ordinary download, which
  // the test can wait for.
  await page.evaluate('delete window.showSaveFilePicker; window.showSaveFilePicker = undefined');
  await select(...sources);
  await page.mouse.click(220, 120, { button: 'right' });
  // Awaited only further down: the wait must begin before the click that causes the download.
  const download = page.waitForEvent('download');
  const sent = Promise.withResolvers<void>();
  // Holds back what the page fetches until `sent` is resolved and lets other requests through.
  // This keeps the saving unfinished for as long as the test needs.
  await page.route('**', async (route) => {
    if (route.request().resourceType() === 'fetch') await sent.promise;
    await route.continue();
  });
  const asked = page.waitForRequest((request) => request.resourceType() === 'fetch');
  await choose('save-selected-to-device');
  await asked;
  // `dispatchEvent` returns false once a listener has cancelled the event, which is how a page
  // asks. It has to do so while pictures are on their way, and no longer once the archive is
  // there.
  expect(await isLeavingAsked()).toBe(true);
  sent.resolve();
  const archive = await (await download).path();
  const names = Object.keys(unzipSync(readFileSync(archive)));
  expect(names).toHaveLength(3);
  expect(names[0]).toMatch(/^01 The festival from the water.*_source-1\.png$/);
  expect(await isLeavingAsked()).toBe(false);
  // The page is shared, and the route would go on catching the requests of later tests.
  await page.unroute('**');
});
