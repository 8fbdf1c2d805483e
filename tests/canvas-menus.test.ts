/*
 * Opens the canvas menus by mouse, key and touch, and checks what they offer, where they lead and
 * what choosing does to the nodes. All tests share one page, which is reset to an empty canvas
 * before each. The view starts at 0, 0 with a scale of 1, so a position in the window is also one
 * on the canvas, and the expected coordinates rely on that. Nodes are mostly made through the
 * menus themselves and then read back from the canvas state.
 */
import { beforeEach, expect, test } from 'vitest';
import { makeNode } from './kit/make-node.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { pressAtOnce } from './kit/press-at-once.ts';

const { page, reset } = await openCanvas('canvas=empty&view=0,0,1');
beforeEach(reset);

const rightClick = (x: number, y: number) => page.mouse.click(x, y, { button: 'right' });
const choose = (item: string) => page.getByTestId(`context-menu-item-${item}`).click();
const menu = (kind: string) => page.getByTestId(`context-menu-${kind}`);
/**
 * The state keeps the selection apart, as a list of ids. It is joined to the nodes here so that
 * one read shows both as they were at the same moment.
 */
const nodes = () =>
  page.evaluate(() => {
    const state = canvas.getState();
    return state.nodes.map((node) => ({
      ...node,
      isSelected: state.selectedNodeIds.includes(node.id),
    }));
  });
const codes = async () => (await nodes()).map(({ calloutCode }) => calloutCode);

async function addText(x: number, y: number) {
  await page.mouse.dblclick(x, y);
  await choose('text');
  // Until the menu has gone, the next click or key of a test could still land in it.
  await menu('add-nodes').waitFor({ state: 'detached' });
}

test('a node is added where the canvas was clicked, copied, deleted and brought back', async () => {
  await rightClick(400, 300);
  await choose('image-node');
  const [image] = await nodes();
  // The node is set 170 to the left of the click and 100 above it: 400 − 170 = 230 and 300 − 100 =
  // 200.
  expect(image).toMatchObject({ type: 'Image', x: 230, y: 200, isSelected: true });

  // The cursor waits in the prompt; from there the keys get back to the canvas.
  await page.locator('[data-testid="node-prompt-input"]:focus').waitFor();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+d');
  expect(await codes()).toEqual(['1', '1A']);
  await page.keyboard.press('Control+a');
  await page.keyboard.press('Delete');
  expect(await codes()).toEqual([]);

  await rightClick(900, 600);
  await choose('undo');
  // One undo brings back both nodes, with the codes they had. The redo after it takes both away
  // again.
  expect(await codes()).toEqual(['1', '1A']);
  await page.keyboard.press('Control+Shift+Z');
  expect(await codes()).toEqual([]);
});

test('a right press that moves the canvas opens no menu', async () => {
  await page.mouse.move(400, 300);
  await page.mouse.down({ button: 'right' });
  await page.mouse.move(460, 330, { steps: 4 });
  await page.mouse.up({ button: 'right' });
  // Without this pause the check for no menu would pass at once, before a late one could appear.
  await page.waitForTimeout(100);
  await expect.poll(() => page.getByRole('menu').count()).toBe(0);
  // The drag must not leave anything behind that keeps the next plain right press from opening the
  // menu.
  await rightClick(400, 300);
  await menu('global').waitFor();
});

test('the keys lead through a menu and its flyout, and back out again', async () => {
  // So close to the lower right corner the menu has no room below or beside the pointer, so it has
  // to open from its own bottom right corner.
  await rightClick(1190, 790);
  await menu('global').waitFor();
  await expect.poll(() => menu('global').getAttribute('data-origin')).toBe('bottom-right');
  const entries = await menu('global').getByRole('menuitem').allInnerTexts();
  // Opened by mouse, the menu has no entry focused, and the first ArrowDown goes to entry 0. Hence
  // one press more than the index: an entry at index 3 takes four.
  for (let i = 0; i <= entries.indexOf('More Nodes'); i++) await page.keyboard.press('ArrowDown');
  expect(await focusedItem()).toBe('More Nodes');
  await page.keyboard.press('ArrowRight');
  await expect.poll(() => focusedItem()).toBe('Text');
  // Escape closes just the flyout and gives the focus back to the entry it belongs to.
  await page.keyboard.press('Escape');
  expect(await focusedItem()).toBe('More Nodes');
  // ArrowDown follows without waiting for the flyout. It must count from the flyout's first entry,
  // Text, and not move on in the menu behind it.
  await pressAtOnce(page, 'ArrowRight', 'ArrowDown');
  expect(await focusedItem()).toBe('Audio Node');
  await pressAtOnce(page, 'ArrowUp', 'Enter');
  expect(await nodes()).toMatchObject([{ type: 'Text' }]);
});

test('a menu in a panel takes the keys that follow its opening at once', async () => {
  await rightClick(400, 300);
  await choose('image-node');
  const shape = page.getByTestId('node-aspect-ratio');
  await shape.focus();
  await pressAtOnce(page, 'Enter', 'ArrowDown', 'Enter');
  expect(await shape.innerText()).toBe('3:2');
  // Enter, ArrowDown, Enter led to 3:2 before and lead to 2:3 now, because the menu begins at the
  // present choice. Escape may close no more than the menu, as the Enter after it has to find the
  // button.
  await pressAtOnce(page, 'ArrowDown', 'Escape', 'Enter', 'ArrowDown', 'Enter');
  expect(await shape.innerText()).toBe('2:3');
});

test('a menu marks one entry: the one under the pointer, or the one that the keys have reached', async () => {
  await rightClick(400, 300);
  await choose('image-node');
  await page.keyboard.type('A lantern');
  await page.getByTestId('node-aspect-ratio').click();
  // Goes by what is seen: every entry whose background is not fully transparent counts as marked.
  // A second mark would show up as a second text in the list.
  const marked = () =>
    page
      .getByTestId('node-aspect-ratio-menu')
      .getByRole('menuitemradio')
      .evaluateAll((entries) =>
        entries.flatMap((entry) => {
          const ground = entry.computedStyleMap().get('background-color')!.toString();
          return ground === 'rgba(0, 0, 0, 0)' ? [] : entry.textContent;
        }),
      );
  await page.getByTestId('node-aspect-ratio-4:3').hover();
  await expect.poll(marked).toEqual(['4:3']);
  // The pointer still rests on 4:3, so the mark has to leave that entry although the mouse has not
  // moved.
  await page.keyboard.press('End');
  await expect.poll(marked).toEqual(['21:9']);
});

/**
 * Used by a test further up, which works because the test bodies run only after the whole module
 * has been evaluated.
 */
const focusedItem = () => page.evaluate('document.activeElement?.textContent');

test('a finger opens the menu by resting on the canvas, and what is in it by tapping', async () => {
  const devtools = await page.context().newCDPSession(page);
  // Goes through the DevTools protocol of Chromium, which lets a finger stay down between two
  // calls. A touchEnd carries no points, so the list is left empty there.
  const touch = (type: 'touchStart' | 'touchEnd', ...touchPoints: { x: number; y: number }[]) =>
    devtools.send('Input.dispatchTouchEvent', { type, touchPoints });
  const tap = async (item: string) => {
    const { x, y } = (await page.getByTestId(`context-menu-item-${item}`).boundingBox())!;
    await touch('touchStart', { x: x + 20, y: y + 10 });
    await touch('touchEnd');
  };
  // The finger is lifted only after the menu has appeared, so it is the resting that opens it and
  // not the end of the touch.
  await touch('touchStart', { x: 400, y: 300 });
  await menu('global').waitFor();
  await touch('touchEnd');
  await tap('more-nodes');
  await page.getByTestId('context-menu-item-text').waitFor();
  // A flyout that the pointer has left is gone after a fifth of a second.
  await page.waitForTimeout(400);
  await tap('text');
  await expect.poll(nodes).toMatchObject([{ type: 'Text' }]);
  await devtools.detach();
});

test('what one types stays in the field: no key of the canvas reaches it', async () => {
  await addText(300, 300);
  await page.getByTestId('text-node-write-content').click();
  const field = page.getByTestId('text-node-input');
  await field.fill('A fox');
  await field.press('Backspace');
  await field.press('Control+d');
  await field.press('Control+z');
  // Backspace takes the x and Control+z puts it back, both within the field. On the canvas,
  // Control+d would have made a second node, which the codes would show.
  await expect.poll(() => field.inputValue()).toBe('A fox');
  expect(await codes()).toEqual(['1']);

  // Nobody has begun to write in a copy, so the next key is for its card.
  for (const key of ['Escape', 'Control+d', 'Control+d']) await page.keyboard.press(key);
  // The text and two copies: the second Control+d was not swallowed by the field of the first
  // copy.
  expect(await codes()).toHaveLength(3);
});

test('a text, which takes no inputs, offers no upload that would fail', async () => {
  await addText(400, 300);
  await page.getByTestId('node-connector-left').click();
  const entry = page.getByTestId('context-menu-item-upload');
  // The entry stays in the menu, but is disabled.
  await expect.poll(() => entry.getAttribute('aria-disabled')).toBe('true');
});

test('a right click on a text means its card, until somebody writes there', async () => {
  await addText(300, 200);
  await page.getByTestId('text-node-write-content').click();
  const field = page.getByTestId('text-node-input');
  await page.keyboard.type('A fox');
  await field.click({ button: 'right' });
  // Typing goes on without another click, so the right press must have left the focus in the
  // field. The cursor may have moved with it, which is why the text is only searched for and not
  // compared as a whole.
  await page.keyboard.type(' in the snow');
  await expect.poll(() => menu('node-options').count()).toBe(0);
  await expect.poll(() => field.inputValue()).toContain(' in the snow');

  await page.keyboard.press('Escape');
  // The same press as before, but Escape has ended the writing, so now it opens the menu of the
  // card.
  await field.click({ button: 'right' });
  await menu('node-options').waitFor();
});

test('a right click means one node, or all that are selected with it', async () => {
  await addText(300, 200);
  await addText(800, 200);
  await rightClick(300, 250);
  await menu('node-options').waitFor();
  await page.keyboard.press('Escape');
  // The press has selected the first text alone, and closing the menu leaves that as it is.
  expect((await nodes()).map(({ isSelected }) => isSelected)).toEqual([true, false]);

  await page.keyboard.press('Control+a');
  // The card under the pointer is already part of the selection, so the selection is kept and the
  // menu is for both.
  await rightClick(300, 250);
  await menu('selection-options').waitFor();
  await choose('delete');
  expect(await nodes()).toEqual([]);
});

test('in a group a right click means those that were chosen, or else the whole group', async () => {
  for (const x of [100, 500, 900]) await addText(x, 200);
  await page.keyboard.press('Escape');
  await page.keyboard.press('Control+a');
  await rightClick(150, 250);
  await choose('group-nodes');
  const selected = async () => (await nodes()).filter(({ isSelected }) => isSelected).length;

  const cards = page.getByTestId('canvas-node-card');
  // A click on the bare canvas gives up the selection of all three, so that two cards of the group
  // can be chosen one by one.
  await page.mouse.click(700, 700);
  await cards.nth(0).click();
  await cards.nth(1).click({ modifiers: ['Shift'] });
  await cards.nth(1).click({ button: 'right' });
  await menu('selection-options').waitFor();
  expect(await selected()).toBe(2);
  await page.keyboard.press('Escape');
  // The third card is not among the two chosen ones, so the press means its group, and all three
  // become selected.
  await cards.nth(2).click({ button: 'right' });
  await expect.poll(selected).toBe(3);
});

test('a connector offers what it can be connected to', async () => {
  await addText(300, 300);
  // The menu stays open, also where the button has gone before the second press.
  await page.getByTestId('node-connector-right').dblclick({ delay: 40 });
  await menu('node-connector').getByText('Output To').waitFor();
  await choose('image-node');
  const [text, image] = await nodes();
  // The right connector is the output: the new node gets the text as its parent, and is placed
  // further to the right.
  expect(image).toMatchObject({ type: 'Image', parentIds: [text?.id], isSelected: true });
  expect(image?.x).toBeGreaterThan(text?.x ?? 0);
});

test('whoever gets lost is led back to their work', async () => {
  await addText(300, 300);
  // The wheel acts where the pointer is, so it has to be over the canvas first.
  await page.mouse.move(600, 400);
  await page.mouse.wheel(0, 9000);
  await page.getByText('You’re away from your workflow').waitFor();
  await page.getByRole('button', { name: 'Back to Workflow' }).click();
  await page.getByTestId('away-notice').waitFor({ state: 'detached' });
  await expect.poll(() => page.getByTestId('canvas-node').isVisible()).toBe(true);
});

test('a node that is dragged to the edge takes the view along', async () => {
  await addText(600, 400);
  await page.mouse.move(600, 480);
  await page.mouse.down();
  await page.mouse.move(1195, 480, { steps: 5 });
  const x = async () => (await nodes())[0]?.x;
  // The text starts at 600 − 170 = 430, and the pointer takes it 1195 − 600 = 595 further, to
  // 1025. Anything beyond can only come from the view moving while the button is held at the edge.
  await expect.poll(x).toBeGreaterThan(1195 - 600 + 430);
  await page.mouse.up();
});

test('the longest entries are written out', async () => {
  const picture = { status: 'success' as const, resultUrls: ['/a.png', '/b.png'] };
  const several = [100, 600].map((x) => makeNode(`at-${x}`, 'Image', { x, y: 100, ...picture }));
  await page.evaluate(`canvas.open({ ...prepared, nodes: ${JSON.stringify(several)} })`);
  await page.keyboard.press('Control+a');
  await page.getByTestId('canvas-node-card').first().click({ button: 'right' });
  const entries = menu('selection-options').getByRole('menuitem').locator('> span');
  // Waits for the longest text, as evaluateAll takes what is there at once: with no entries yet,
  // nothing would be cut and the test would pass.
  await entries.filter({ hasText: 'Save Selected to Device' }).waitFor();
  // A text wider than its box has a scrollWidth above its clientWidth. The texts are returned, so
  // a failure names the entries that are cut.
  const cut = await entries.evaluateAll((words) =>
    words.filter((word) => word.scrollWidth > word.clientWidth).map((word) => word.textContent),
  );
  expect(cut).toEqual([]);
});
