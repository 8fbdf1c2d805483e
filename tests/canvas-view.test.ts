/*
 * Works a canvas page with clicks, keys and direct patches, and measures in window pixels where
 * cards, panels and buttons end up. The page is opened once and shared by the tests, so it is
 * reset before each of them. A test puts cards on the canvas, changes them, and compares their
 * boxes with the window, or the view with an earlier one. Where the view has to move, the tests
 * poll until it has. Where it has to stay, they wait a fixed time first, because a poll would
 * succeed before a wrong move had even begun.
 */
import { beforeEach, expect, onTestFinished, test } from 'vitest';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { boxesMeet } from '../src/document/places/points.ts';
import { makeNode } from './kit/make-node.ts';
import { openCanvas } from './kit/open-canvas.ts';

/** How the view follows what happens on the canvas: as little as needed, and never from somebody's work. */
const WINDOW = { width: 1280, height: 800 };
const opened = await openCanvas('canvas=empty&view=0,0,1', { viewport: WINDOW });
const { page, card, nodes, selected, view, select, setView, patchWithoutUndo } = opened;
beforeEach(opened.reset);

/**
 * Answers the edges of a card in window pixels, so both the place of the card and the present view
 * go into them. It throws if the card has no box, because of the "!".
 */
const boxOf = async (id: string) => {
  const { x, y, width, height } = (await card(id).getByTestId('canvas-node-card').boundingBox())!;
  return { left: x, top: y, right: x + width, bottom: y + height };
};
/**
 * A card that just touches an edge still counts as whole.
 */
const isWhole = async (id: string) => {
  const { left, top, right, bottom } = await boxOf(id);
  return left >= 0 && top >= 0 && right <= WINDOW.width && bottom <= WINDOW.height;
};
/** Adds nodes, and selects the first. */
async function put(first: WorkflowNode, ...others: WorkflowNode[]) {
  await opened.add(first, ...others);
  // The selection is what tells a test's "own" card from the others, so the order of the arguments
  // matters: the first is the one somebody works on.
  await select(first.id);
}

/** An upright picture comes to the card "tall". */
const finish = () =>
  patchWithoutUndo('tall', {
    status: 'success',
    resultUrl: '/a.png',
    resultAspectRatio: '9/16',
  });

// Both halves use the same two cards and differ only in which of them is selected. With the view
// of the address, a card at y 450 has 350 pixels down to the lower edge.
test('a finished upright picture is seen whole, unless somebody works elsewhere', async () => {
  await put(makeNode('tall', 'Image', { x: 400, y: 450 }), makeNode('other', 'Text'));
  await finish();
  await expect.poll(() => isWhole('tall')).toBe(true);
  expect((await view()).zoom).toBe(1);
  // As much room as possible is left below it, for its panel.
  await expect.poll(async () => (await boxOf('tall')).top).toBeLessThan(40);

  // The second half needs an empty canvas again, as beforeEach runs once for the whole test.
  await opened.reset();
  await put(makeNode('other', 'Text'), makeNode('tall', 'Image', { x: 400, y: 450 }));
  const before = await view();
  await finish();
  // Time enough for a move that must not come. Without it, the comparison would run before the
  // view could have reacted to the result.
  await page.waitForTimeout(500);
  expect(await view()).toEqual(before);
});

test('a finished picture leaves the view where somebody has moved it since the order', async () => {
  await put(makeNode('tall', 'Image', { x: 400, y: 450 }));
  await patchWithoutUndo('tall', { status: 'loading' });
  // Whatever the view does for the order has to be over before it is moved by hand, or the two
  // movements would mix.
  await page.waitForTimeout(500);
  const chosen = { x: 0, y: 60, zoom: 1 };
  await setView(chosen);
  await finish();
  await page.waitForTimeout(500);
  expect(await view()).toEqual(chosen);
});

/** Adds a node with the + of a card, and answers its id. */
async function addAt(id: string, item: string) {
  // The new card is found through the selection, which passes to it from the card whose + was
  // pressed. If nothing had been added, the old card would still be selected, and the check below
  // would fail.
  await card(id).getByTestId('node-connector-right').click();
  await page.getByTestId(`context-menu-item-${item}`).click();
  const [added = ''] = await selected();
  expect(added).not.toBe(id);
  return added;
}

test('each + at a card shows the new card, and none makes the view smaller', async () => {
  const picture = { status: 'success', resultUrl: '/a.png', resultAspectRatio: '3/2' } as const;
  await put(makeNode('source', 'Image', { x: 300, y: 300, ...picture }));
  // The count includes the source, so the first + makes two cards. The cards of earlier rounds
  // stay, and each further one has to find its place among them.
  for (const count of [2, 3, 4]) {
    await select('source');
    // Each round starts from the same view, so that a move made for the card before cannot help
    // the next one.
    await setView({ x: 0, y: 0, zoom: 1 });
    const id = await addAt('source', 'image-node');
    expect(await nodes()).toHaveLength(count);
    await expect.poll(() => isWhole(id)).toBe(true);
    expect((await view()).zoom).toBe(1);
  }
});

test('after a + at a card, that of the new card is in sight, too', async () => {
  const picture = {
    y: 100,
    status: 'success',
    resultUrl: '/a.png',
    resultAspectRatio: '2/3',
  } as const;
  // This card reaches from 620 to 620 + 400 = 1020, which leaves 260 of the 1280 pixels beside it.
  const between = makeNode('between', 'Image', { ...picture, x: 620, customWidth: 400 });
  await put(makeNode('source', 'Image', { ...picture, x: 200 }), between);
  const id = await addAt('source', 'image-node');
  await expect.poll(() => isWhole(id)).toBe(true);
  // The card alone being whole isn't enough: its right edge has to stay below 1280 - 45 = 1235,
  // which leaves a strip for its own +.
  await expect.poll(async () => (await boxOf(id)).right).toBeLessThan(WINDOW.width - 45);
});

test('the pictures of a split card are all in sight, with the button that makes something of them', async () => {
  const resultUrls = ['a', 'b', 'c', 'd', 'e', 'f'].map((name) => `/${name}.png`);
  const picture = { status: 'success', resultUrl: '/a.png', resultAspectRatio: '3/2' } as const;
  await put(makeNode('stack', 'Image', { x: 800, y: 450, ...picture, resultUrls }));
  // Taken before the menu is opened, as this is the view to which undo has to return.
  const before = await view();
  await card('stack').getByTestId('node-title').click({ button: 'right' });
  await page.getByTestId('context-menu-item-split').click();
  const ids = await selected();
  expect(ids).toHaveLength(6);
  // All six are measured again in each attempt, so they have to be in sight together and not one
  // after the other.
  await expect.poll(async () => (await Promise.all(ids.map(isWhole))).every(Boolean)).toBe(true);
  const { x, width } = (await page.getByTestId('selection-connector-right').boundingBox())!;
  expect(x + width).toBeLessThanOrEqual(WINDOW.width);
  // The view must have moved for the split. Otherwise its return after the undo below would prove
  // nothing.
  expect(await view()).not.toEqual(before);
  await page.keyboard.press('Control+z');
  await expect.poll(view).toEqual(before);
});

test('three new cards that have room beside their button stay as large as they are', async () => {
  // The ids carry the place, such as "at 380", so that the three can be selected by them.
  const row = [0, 380, 760].map((x) => makeNode(`at ${x}`, 'Image', { x, y: 100 }));
  await opened.add(...row);
  await select(...row.map(({ id }) => id));
  await opened.press('Control+c', 'Control+v');
  // Three cards and their three copies. The button is measured only once the copies are there.
  await expect.poll(nodes).toHaveLength(6);
  const { x, width } = (await page.getByTestId('selection-connector-right').boundingBox())!;
  expect(x + width).toBeLessThanOrEqual(WINDOW.width);
  expect((await view()).zoom).toBe(1);
});

/** Whether a card and the panel with "Generate" right below it are whole in the window. */
const hasPanelBelow = async (id: string) => {
  // The panel counts as lying below only if it follows the card closely, with a gap between 10 and
  // 14 pixels. The gap is taken in window pixels, whatever the zoom is.
  const { y, height } = (await page.getByTestId('node-controls').boundingBox())!;
  const gap = y - (await boxOf(id)).bottom;
  return (await isWhole(id)) && y + height <= WINDOW.height && gap > 10 && gap < 14;
};

test('a card that is added close to an edge has both its + in sight', async () => {
  // The double click falls at x 1080 and then at 200, so that each side gets its turn to be the
  // narrow one.
  for (const x of [WINDOW.width - 200, 200]) {
    await page.mouse.dblclick(x, 300);
    await page.getByTestId('context-menu-item-text').click();
    const [id = ''] = await selected();
    for (const side of ['left', 'right']) {
      const plus = card(id).getByTestId(`node-connector-${side}`);
      await expect.poll(async () => (await plus.boundingBox())?.x).toBeGreaterThanOrEqual(0);
      // The + is taken to be 40 pixels wide: its left edge may lie at 1240 at most. While it has
      // no box, the poll just tries again.
      await expect
        .poll(async () => (await plus.boundingBox())!.x + 40)
        .toBeLessThanOrEqual(WINDOW.width);
    }
    // The card of the first place has to go before the second place is tried.
    await opened.reset();
  }
});

test('undo of new cards brings back the views from which they were added, unless somebody has moved on', async () => {
  // Answers only when the view has come to rest. It is recorded right afterwards, and a view in
  // the middle of its move would never come back.
  const add = async (x: number, y: number) => {
    await page.mouse.dblclick(x, y);
    await page.getByTestId('context-menu-item-text').click();
    const [id = ''] = await selected();
    await expect.poll(() => isWhole(id)).toBe(true);
    await page.waitForTimeout(400);
  };
  // Holds the view before the first card and then the one after each card, four in the end:
  // views[0] belongs to the empty canvas, views[3] to three cards.
  const views = [await view()];
  const right = WINDOW.width - 200;
  for (const [x, y] of [
    [right, 300],
    [right, 620],
    [200, 300],
  ] as const) {
    await add(x, y);
    // Each of the three places must make the view move, or the undo below would have nothing to
    // bring back.
    expect(await view()).not.toEqual(views.at(-1));
    views.push(await view());
  }
  // Three undos lead from views[3] back to views[0], one card at a time.
  for (const place of [2, 1, 0]) {
    await page.keyboard.press('Control+z');
    await expect.poll(view).toEqual(views[place]);
  }
  // Two redos bring back two cards with their views. The third stays undone, so two undos empty
  // the canvas again.
  for (const place of [1, 2]) {
    await page.keyboard.press('Control+Shift+z');
    await expect.poll(view).toEqual(views[place]);
  }

  // From here the view is somebody's own choice. Both undos still remove their cards, but they
  // must leave it alone.
  await setView({ x: -300, y: 0, zoom: 1 });
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+z');
  await page.waitForTimeout(400);
  expect(await nodes()).toEqual([]);
  expect(await view()).toEqual({ x: -300, y: 0, zoom: 1 });
});

test('undo of something else leaves the view where it is', async () => {
  await put(makeNode('other', 'Text', { x: 300, y: 100 }));
  // This card near the right edge makes the view move, so the history holds an addition that has a
  // view of its own. None of the steps below undoes that addition.
  await page.mouse.dblclick(WINDOW.width - 200, 300);
  await page.getByTestId('context-menu-item-text').click();
  await page.waitForTimeout(400);
  const before = await view();
  // Proves that the view has left its start, so that a wrong return to it would be noticed.
  expect(before.x).toBeLessThan(0);
  await page.evaluate(() =>
    canvas.edit({ kind: 'remove', ids: canvas.getState().selectedNodeIds }),
  );
  await page.keyboard.press('Control+z');
  await page.keyboard.press('Control+Shift+z');
  // Unlike patchWithoutUndo, this change goes into the history: the undo after it takes x from 200
  // back to 300.
  await opened.patch('other', { x: 200 });
  await page.keyboard.press('Control+z');
  await page.waitForTimeout(400);
  // Shows that the last undo really did something, and that the view didn't rest merely because
  // nothing happened.
  expect(await opened.node('other')).toMatchObject({ x: 300 });
  expect(await view()).toEqual(before);
});

test('a card that becomes taller for its order keeps its panel below it', async () => {
  await put(makeNode('tall', 'Image', { x: 400, y: 300, aspectRatio: '3:4' }));
  await expect.poll(() => hasPanelBelow('tall')).toBe(true);
  await patchWithoutUndo('tall', { status: 'loading' });
  // The panel lies below the card before the order, too. Without this wait, the poll could succeed
  // with the old state.
  await page.waitForTimeout(800);
  await expect.poll(() => hasPanelBelow('tall')).toBe(true);
});

const upright = makeNode('upright', 'Image', {
  y: 100,
  status: 'success',
  resultUrl: '/a.png',
  resultAspectRatio: '365/620',
});

// The side is only part of the name of a case. What sets the cases apart is the height of the
// card, the time until its result comes, and the neighbour.
test.each([
  { side: 'below', y: 370, resultAfter: 800 },
  { side: 'below', y: 370, resultAfter: 100 },
  { side: 'above', y: 420, resultAfter: 800 },
  // Its panel lies beside the neighbour at first, and then below that.
  { side: 'below and aside of', y: 370, resultAfter: 800, neighbours: [upright] },
])(
  '"Generate" $side a card that becomes taller for its order is there for the next press',
  async ({ y, resultAfter, neighbours = [] }) => {
    await put(makeNode('square', 'Image', { x: 400, y, aspectRatio: '1:1' }), ...neighbours);
    const button = page.getByTestId('node-generate-button');
    // The mouse rests on the button throughout, like that of somebody about to press again.
    await button.hover();
    const before = await button.boundingBox();
    await patchWithoutUndo('square', { status: 'loading' });
    // The view moves only after a double press, or when the result comes.
    await page.waitForTimeout(resultAfter);
    await patchWithoutUndo('square', {
      status: 'success',
      resultUrl: '/a.png',
      resultAspectRatio: '1/1',
    });
    await page.waitForTimeout(800);
    // The whole box is compared, so the button may change neither its place nor its size under the
    // mouse.
    expect(await button.boundingBox()).toEqual(before);
    // The page is shared, and the next case shouldn't begin with the mouse over something.
    await page.mouse.move(0, 0);
  },
);

test('a picture between the buttons at the lower edge stays there when it is made again', async () => {
  // Puts a box of 80 by 64 pixels at the lower edge and marks it as lying over the canvas.
  await page.evaluate(`{
    const corner = document.createElement('div');
    corner.dataset.canvasOverlay = '';
    corner.style.cssText = 'position: fixed; bottom: 0; width: 80px; height: 64px';
    document.body.append(corner);
  }`);
  // Registered before anything can fail, so the box is gone for the next test even if this one
  // breaks off.
  onTestFinished(() => page.evaluate('document.querySelector("[data-canvas-overlay]").remove()'));
  const result = { status: 'success', resultUrl: '/a.png', resultAspectRatio: '2/3' } as const;
  await put(makeNode('tall', 'Image', { x: 400, y: 235, aspectRatio: '2:3', ...result }));
  const before = await view();
  await patchWithoutUndo('tall', { status: 'loading' });
  await page.waitForTimeout(500);
  // The same result as before, so the card ends with the shape it had, and the view had no reason
  // to move.
  await patchWithoutUndo('tall', result);
  await page.waitForTimeout(500);
  expect(await view()).toEqual(before);
});

test('in a low window, an upright picture becomes so small that its panel has room below it', async () => {
  // Registered before the change, so the window gets its usual size back however the test ends.
  onTestFinished(() => page.setViewportSize(WINDOW));
  await page.setViewportSize({ width: 1100, height: 640 });
  // The canvas measures its new size in the next frame.
  await opened.drawn();
  await put(makeNode('tall', 'Image', { x: 400, y: 150 }));
  await finish();
  await expect.poll(() => hasPanelBelow('tall')).toBe(true);
});

test('a new card low in the window has its panel below it, where that of its result will be', async () => {
  // Only 800 - 560 = 240 pixels lie below the double click.
  await page.mouse.dblclick(640, 560);
  await page.getByTestId('context-menu-item-image').click();
  const [id = ''] = await selected();
  await expect.poll(() => hasPanelBelow(id)).toBe(true);
});

test('a view that moves for a new card beside another has room for its panel', async () => {
  const picture = { status: 'success', resultUrl: '/a.png', resultAspectRatio: '3/2' } as const;
  await put(makeNode('source', 'Image', { x: 300, y: 540, ...picture }));
  const id = await addAt('source', 'image-node');
  await expect.poll(() => hasPanelBelow(id)).toBe(true);
});

test('the trim of a wide clip is seen whole, with its button at the right edge', async () => {
  const clip = { status: 'success', resultUrl: '/a.mp4', resultAspectRatio: '16/9' } as const;
  await put(makeNode('clip', 'Video', { x: 400, y: 100, ...clip }));
  const id = await addAt('clip', 'trim');
  await expect.poll(() => isWhole(id)).toBe(true);
});

test('the trim of an upright clip covers nothing below it', async () => {
  const clip = { status: 'success', resultUrl: '/a.mp4', resultAspectRatio: '9/16' } as const;
  await put(
    makeNode('clip', 'Video', { x: 100, y: 100, ...clip }),
    makeNode('menu', 'Text', { x: 585, y: 530 }),
  );
  const id = await addAt('clip', 'trim');
  // Both boxes are in window pixels, so where the view stands makes no difference to whether they
  // overlap.
  expect(boxesMeet(await boxOf(id), await boxOf('menu'))).toBe(false);
});

test('from far away, one sees which card has failed', async () => {
  const picture = { status: 'success', resultUrl: '/a.png', resultAspectRatio: '3/2' } as const;
  await opened.add(
    makeNode('one', 'Image', picture),
    makeNode('two', 'Image', { x: 400, ...picture }),
  );
  await setView({ x: 100, y: 100, zoom: 0.2 });
  // At a zoom of 0.2 the titles are taken away. Waiting for that makes sure the failure arrives
  // while the card is shown in its far form.
  await card('one').getByTestId('node-title').waitFor({ state: 'detached' });
  await patchWithoutUndo('two', { status: 'error', errorMessage: 'Refused' });
  await card('two').getByTestId('node-status').getByText('Failed').waitFor();
});

test('the canvas rests on whole pixels, where its words are sharp', async () => {
  await put(makeNode('card', 'Text', { x: 100, y: 100 }));
  await setView({ x: 10.5, y: 20.4, zoom: 1 });
  const { left, top } = await boxOf('card');
  // At zoom 1 an edge lies at the place of the card plus the shift of the view: 100 + 10.5 = 110.5
  // becomes 111, and 100 + 20.4 = 120.4 becomes 120.
  expect([left, top]).toEqual([111, 120]);
});
