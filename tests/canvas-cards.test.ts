/*
 * Checks how cards look and behave on the canvas, in one browser page that the tests share. Every
 * test begins by opening a canvas at a view of x, y and zoom, so it doesn't build on the cards an
 * earlier one left. Cards are then changed by pointer and keyboard or by editing the document
 * directly, and the outcome is read from the page, from the node in the document, or from both.
 * The last tests look at cost instead: how many components React renders, and how large the loaded
 * pictures are.
 */
import { expect, test } from 'vitest';
import type { CanvasName } from './fixtures/canvases.ts';
import { makeNode } from './kit/make-node.ts';
import { openCanvas } from './kit/open-canvas.ts';
import { drag, spotOf } from './kit/pointer.ts';
import { pressAtOnce } from './kit/press-at-once.ts';

/** Counts by component what React renders; `takeRenders()` gives the counts since the last time. */
const COUNT_RENDERS = `
  let known = new Set();
  let renders = {};
  window.takeRenders = () => { const taken = renders; renders = {}; return taken; };
  window.__REACT_DEVTOOLS_GLOBAL_HOOK__ = {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberUnmount() {},
    onPostCommitFiberRoot() {},
    onCommitFiberRoot(_id, root) {
      const now = new Set();
      const waiting = [root.current];
      for (let fiber; (fiber = waiting.pop()); ) {
        now.add(fiber);
        const name = fiber.type?.name ?? fiber.type?.type?.name;
        const hasRendered = !known.has(fiber) && fiber.flags & 1;
        if (name && hasRendered) renders[name] = (renders[name] ?? 0) + 1;
        if (fiber.child) waiting.push(fiber.child);
        if (fiber.sibling) waiting.push(fiber.sibling);
      }
      known = now;
    },
  };`;

/**
 * COUNT_RENDERS goes in as an init script because React looks for the DevTools hook while it
 * loads; a hook set later would be missed. A fiber is counted if it was not in the tree of the
 * commit before and carries flag 1, which React sets when a component's function has run.
 */
const opened = await openCanvas('canvas=states&view=0,0,1', {
  viewport: { width: 1440, height: 900 },
  reducedMotion: 'no-preference',
  initScript: COUNT_RENDERS,
});
const { page, card, node, select, add, patch, drawn } = opened;

/**
 * Not for the empty canvas: the wait for a first card would never end there, so tests that start
 * empty call opened.open themselves.
 */
async function open(canvas: CanvasName, view: string) {
  await opened.open(`canvas=${canvas}&view=${view}`);
  await page.getByTestId('canvas-node').first().waitFor();
}

test('a failure can be read over what was to be used, in the light theme too', async () => {
  await open('inputs', '100,60,1');
  await page.evaluate(
    `document.querySelector('[data-canvas-theme]').dataset.canvasTheme = 'light'`,
  );
  await patch('fed-by-1', { status: 'error', errorMessage: 'The prompt was refused.' });
  await card('fed-by-1').getByTestId('node-failure').waitFor();
  const reason = 'document.querySelector("[data-testid=node-failure] strong")';
  expect(await page.evaluate(`getComputedStyle(${reason}).color`)).toBe('rgb(255, 255, 255)');
});

test('a failure is not written over what its card still lacks', async () => {
  await open('failures', '60,60,0.5');
  await page.getByTestId('node-failure').first().waitFor();
  // Collects the visible words outside the failure that share some height with its reason; left
  // and right are not compared. With a reason from 100 to 120, a word from 118 to 130 counts, and
  // one that starts at 120 does not.
  const covered = await page.evaluate(`
    [...document.querySelectorAll('[data-testid=node-failure]')].flatMap((failure) => {
      const reason = failure.querySelector('strong').getBoundingClientRect();
      const words = failure.closest('[data-testid=canvas-node]').querySelectorAll('span, strong');
      return [...words]
        .filter((word) => !failure.contains(word) && word.checkVisibility())
        .filter((word) => {
          const { top, bottom, height } = word.getBoundingClientRect();
          return height > 0 && top < reason.bottom && bottom > reason.top;
        })
        .map((word) => word.textContent);
    })`);
  expect(covered).toEqual([]);
});

test('a selected card says in words that its picture was uploaded or edited', async () => {
  await opened.open('canvas=empty&view=0,0,1');
  const picture = { status: 'success', resultUrl: '/a.png' } as const;
  await add(
    makeNode('photo', 'Image', { ...picture, isUploadedAsset: true }),
    makeNode('crop', 'Image', { ...picture, isUploadedAsset: true, isEditedAsset: true, x: 500 }),
  );
  await select('photo', 'crop');
  await card('photo').getByText('Uploaded', { exact: true }).waitFor();
  // The crop is marked as uploaded as well as edited, and has to say Edited all the same.
  await card('crop').getByText('Edited', { exact: true }).waitFor();
});

test('a title is written in place, and Escape leaves it as it was', async () => {
  await open('states', '-1080,40,1');
  const title = card('image-done').getByTestId('node-title');
  await title.dblclick();
  // Nothing is cleared first: the double click has to select the old title so that typing replaces
  // it, or the title would not be exactly 'Evening'.
  await page.keyboard.type('Evening');
  await page.keyboard.press('Enter');
  expect((await node('image-done'))?.title).toBe('Evening');
  await title.dblclick();
  await page.keyboard.type('Morning');
  await page.keyboard.press('Escape');
  expect((await node('image-done'))?.title).toBe('Evening');
  // The document was checked above; this is about the words on the card, where the discarded
  // 'Morning' could still stand.
  await expect.poll(() => title.innerText()).toBe('Evening');
});

test('the line above a running card says what the card says, in whole words', async () => {
  await open('states', '-500,-600,1');
  for (const id of ['image-loading', 'image-again']) {
    const line = card(id).getByTestId('node-status');
    const told = await card(id).getByTestId('generation-loader').getAttribute('aria-label');
    await expect.poll(() => line.textContent()).toBe(told);
    // A span whose content is wider than its box is cut off, say 90 pixels of words in a box of
    // 80.
    const cut = await line
      .locator('span')
      .evaluateAll((parts) => parts.filter((part) => part.scrollWidth > part.clientWidth).length);
    expect(cut).toBe(0);
  }
});

test('the light over a card stays until the new picture is there, so that the old one never returns', async () => {
  await open('states', '-500,-600,1');
  const again = card('image-again');
  const light = again.locator('[data-loader-style]');
  await light.waitFor();
  const arrival = Promise.withResolvers<void>();
  // Holds the new picture back until `arrival` is resolved, which gives the test a stretch of time
  // in which the card is done but its picture is not there.
  await page.route(/again=1/, async (route) => {
    await arrival.promise;
    await route.continue();
  });
  // Watches from inside the page, because the moment the loader goes could pass between two calls
  // from the test. The observer is set up before the edit, so it can't miss the change, and it
  // answers with the number of lights left at the first change that finds no loader.
  const lights = page.evaluate(`new Promise((answer) => {
    const card = document.querySelector('[data-node-id="image-again"]');
    new MutationObserver(() => {
      if (card.querySelector('[data-testid=generation-loader]')) return;
      answer(card.querySelectorAll('[data-loader-style]').length);
    }).observe(card, { childList: true, subtree: true });
    const { resultUrl } = canvas.getNode('image-done');
    const patch = { status: 'success', resultUrl: resultUrl + '?again=1' };
    canvas.edit({ kind: 'patch', id: 'image-again', patch });
  })`);
  expect(await lights).toBe(1);
  // Only now may the picture come: released any earlier, it could end the light before the count
  // was taken.
  arrival.resolve();
  await light.waitFor({ state: 'detached' });
  expect(await again.getByRole('img').getAttribute('src')).toContain('again=1');
  // The page is shared, so the route must not stay behind for later tests.
  await page.unrouteAll();

  // Whoever looks at an older picture afterwards sees it at once.
  const isLit = await page.evaluate(`(async () => {
    const { resultUrl } = canvas.getNode('image-done');
    canvas.edit({ kind: 'patch', id: 'image-again', patch: { resultUrl } });
    await new Promise(requestAnimationFrame);
    return document.querySelector('[data-node-id=image-again] [data-loader-style]') !== null;
  })()`);
  expect(isLit).toBe(false);

  await patch('image-again', { status: 'loading' });
  await again.getByTestId('generation-loader').waitFor();
  // This address can't be loaded, so the light has to go out without any picture arriving.
  await patch('image-again', { status: 'success', resultUrl: 'lost:picture' });
  await light.waitFor({ state: 'detached' });
});

test('missing pictures are told above the card, or in its panel while that is open', async () => {
  await open('states', '-1080,40,1');
  await patch('image-done', {
    errorMessage: 'Some pictures are missing',
    generationErrorDetails: { action: 'Image 2 was made, but could not be fetched.' },
    generationRecoveryLabel: 'Recovered result',
  });
  const line = card('image-done').getByTestId('node-status');
  await expect.poll(() => line.textContent()).toBe('Some missing');
  expect(await line.getAttribute('title')).toContain('Image 2 was made');
  // With the panel open, the report there tells what is missing, and the line above the card
  // changes from that to the recovery label.
  await select('image-done');
  await page.getByTestId('node-error-report').getByText('Image 2 was made').waitFor();
  await expect.poll(() => line.textContent()).toBe('Recovered result');
});

test('a result that came later is told beside the number of results', async () => {
  await open('states', '-1080,40,1');
  await patch('image-stack', { generationRecoveryLabel: 'Recovered result' });
  await card('image-stack').getByText('Recovered result').waitFor();
  await card('image-stack').getByTitle('4 results').waitFor();
});

test('the words on a running card can still be read at half the size', async () => {
  const height = async (zoom: number) => {
    await open('states', `-540,-300,${zoom}`);
    return (await card('image-loading').getByTestId('generation-cancel').boundingBox())!.height;
  };
  // Words that merely shrank with the canvas would have half the height. For a button 30 pixels
  // high at full size that is 15, while more than 19.5 is asked for, so the card has to make up
  // for part of the zoom.
  expect(await height(0.5)).toBeGreaterThan(0.65 * (await height(1)));
});

test('dragging the corner changes the width in one step and moves nothing', async () => {
  await open('states', '-540,40,0.5');
  await select('image-done');
  // What its model lacks is chosen for it then.
  await page.getByTestId('node-controls').waitFor();
  // Read only once the controls are there; otherwise the settings chosen on selection would show
  // up as a difference after the drag.
  const before = await node('image-done');
  await drag(page, await spotOf(card('image-done').getByTestId('node-resize-handle')), 100, 0);
  // Compares the whole node, so a changed position or any other changed field fails as well as a
  // wrong width.
  expect(await node('image-done')).toEqual({ ...before, customWidth: 565 });
  // However many pointer moves the drag had, undo gets a single step, and the settings chosen on
  // selection must not add another.
  expect(await page.evaluate('canvas.getState().history.past.length')).toBe(1);
});

test('whoever points at the number of results sees the arrows, and leafing through them wraps around', async () => {
  await open('states', '-1080,40,1');
  const stack = card('image-stack');
  const counter = `[data-node-id="image-stack"] [data-testid="node-result-counter"]`;
  const opacity = () =>
    page.evaluate(`getComputedStyle(document.querySelector('${counter}').parentElement).opacity`);
  expect(await opacity()).toBe('0');
  await stack.getByTitle('4 results').hover();
  await expect.poll(opacity).toBe('1');
  await stack.getByTestId('canvas-node-card').click();
  // The first step to 3 / 4 shows that the stack opens on its second result. From there it goes to
  // 4, round to 1, and backwards round to 4 again.
  for (const [title, place] of [
    ['Next image', '3 / 4'],
    ['Next image', '4 / 4'],
    ['Next image', '1 / 4'],
    ['Previous image', '4 / 4'],
  ] as const) {
    await stack.getByTitle(title).click();
    await expect.poll(() => stack.getByTestId('node-result-counter').innerText()).toBe(place);
  }
  // The index counts from 0, so 4 / 4 on the card is 3 in the document.
  expect((await node('image-stack'))?.carouselIndex).toBe(3);
});

test('pictures that are combined with a still of a clip are leafed through like any others', async () => {
  await opened.open('canvas=empty&view=0,0,1');
  const picture = (colour: string) =>
    `data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'><rect fill='${colour}'/></svg>`;
  // The still has no result of its own, only the frame taken from the clip, while the other card
  // has an ordinary result. Combining has to treat both as pictures.
  const nodes = [
    makeNode('clip', 'Video', { x: 100, y: 500, status: 'success', resultUrl: '/clip.mp4' }),
    makeNode('still', 'Image', {
      x: 100,
      y: 100,
      calloutCode: '1',
      parentIds: ['clip'],
      selectedVideoFrameTime: 1,
      selectedVideoFrameSourceNodeId: 'clip',
      selectedVideoFrameUrl: picture('red'),
    }),
    makeNode('other', 'Image', {
      x: 600,
      y: 100,
      calloutCode: '2',
      status: 'success',
      resultUrl: picture('blue'),
    }),
  ];
  await page.evaluate(`canvas.open({ ...canvas.getDocument(), nodes: ${JSON.stringify(nodes)} })`);
  await card('still').getByTestId('freeze-frame').waitFor();
  await select('still', 'other');
  // The right click falls on one of two selected cards and has to leave both selected, or there
  // would be nothing to combine.
  await card('still').click({ button: 'right' });
  await page.getByTestId(/^context-menu-item-combine/).click();
  await card('still').hover();
  // Two pictures, beginning with the first: Next leads to 2 / 2 and then wraps around to 1 / 2.
  for (const counter of ['2 / 2', '1 / 2']) {
    await card('still').getByTitle('Next image').click();
    await expect
      .poll(() => card('still').getByTestId('node-result-counter').innerText())
      .toBe(counter);
  }
});

test('inputs change places by drag and by arrow key, and their card stays where it is', async () => {
  await open('inputs', '-600,40,1');
  const handle = (id: string) => card('fed-by-3').locator(`button[data-input-id=${id}]`);
  // Where the card isn't selected, the same drag moves it.
  await drag(page, await spotOf(handle('source-3')), 0, 100);
  expect((await node('fed-by-3'))?.y).toBeGreaterThan(0);

  await select('fed-by-3');
  const before = await node('fed-by-3');
  // Both spots are measured once. That is enough because the first drag ends on no input and must
  // change nothing, so `from` still lies on the same handle for the second.
  const [from, to] = [await spotOf(handle('source-3')), await spotOf(handle('source-1'))];
  await drag(page, from, 0, 400);
  expect(await node('fed-by-3')).toEqual(before);
  await drag(page, from, to.x - from.x, to.y - from.y);
  const parentIds = ['source-3', 'source-2', 'source-1'];
  expect(await node('fed-by-3')).toEqual({ ...before, parentIds });
  await handle('source-3').focus();
  // Starting from 3, 2, 1 with the focus on source-3, the presses give 2 3 1, then 3 2 1, then 2 3
  // 1, and at last 2 1 3. Each press has to work on the order the one before it left, and the
  // focus has to travel along with the input.
  await pressAtOnce(page, 'ArrowRight', 'ArrowLeft', 'ArrowRight', 'ArrowRight');
  expect((await node('fed-by-3'))?.parentIds).toEqual(['source-2', 'source-1', 'source-3']);
  await patch('source-1', { title: 'Lake' });
  // The description follows the title of the source, even when that changes after the input was
  // drawn.
  await expect.poll(() => handle('source-1').getAttribute('aria-description')).toBe('Lake');
});

test('among 2,000 pictures a pan renders no card and a drag one', async () => {
  await open('pictures', '-2000,-2000,1');
  await page.waitForFunction(`document.querySelectorAll('[data-testid=canvas-node]').length > 11`);
  const rendersOfPan = async () => {
    // Throws away what was counted so far, so that the result covers these five pans alone.
    await page.evaluate('takeRenders()');
    for (let step = 1; step <= 5; step += 1) {
      await page.evaluate(
        `canvas.edit({ kind: 'viewport', viewport: { x: ${-2000 - step}, y: -2000, zoom: 1 } })`,
      );
    }
    await drawn();
    return page.evaluate('takeRenders()');
  };
  // Cards come a few at a time: the first pans may meet some that are still missing.
  await expect.poll(rendersOfPan).toEqual({});

  const id = await page.evaluate(
    `document.querySelector('[data-testid=canvas-node]').dataset.nodeId`,
  );
  // The last poll has emptied the counts, so what is read below comes from this move. Exactly one
  // CanvasNode may be in it: neither the other cards nor any named component inside the moved one
  // may render.
  await page.evaluate(`canvas.edit({ kind: 'move', ids: ['${id}'], dx: 5, dy: 5 })`);
  await drawn();
  expect(await page.evaluate('takeRenders()')).toEqual({ CanvasNode: 1 });
});

test('no picture is loaded larger than the next size above what is shown', async () => {
  await open('pictures', '20,20,0.1');
  await page.waitForFunction(`document.querySelectorAll('img').length > 500`);
  // Pictures still on their way are left out, since their natural width is not known yet.
  const widths = `[...new Set([...document.images].filter((image) => image.complete).map((image) => image.naturalWidth))]`;
  // Without this wait the check below could pass on an empty list, before a single picture had
  // loaded.
  await page.waitForFunction(`${widths}.includes(128)`);
  expect(await page.evaluate(`${widths}.filter((width) => width > 128)`)).toEqual([]);
});
