/*
 * Drives the running application through its window with key presses, clicks and drags, and checks
 * how nodes, recipes and blueprints get onto the canvas and off it again. The tests share one
 * application, so each starts with the canvas, keys and open panels that the test before it left
 * behind. The third therefore empties the canvas itself, and the blueprint test opens a new one.
 * Counts are polled, because the canvas may change a moment after the input.
 */
import { expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { askShell } from './kit/ask-shell.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true, hasProviders: true });

test('the library opens and closes by keys, and a recipe comes and goes in one step', async () => {
  const { window } = running.application;
  const library = window.getByRole('dialog', { name: 'Add a node' });
  const nodes = window.getByTestId('canvas-node');
  await window.getByTestId('toolbar-add').press('Enter');
  await library.waitFor();
  await window.keyboard.press('Escape');
  await library.waitFor({ state: 'detached' });
  // No element is named here, so the key goes to whatever holds the focus. The library comes back
  // only if Escape gave the focus back to the button that opened it.
  await window.keyboard.press('Enter');
  await library.waitFor();
  // A click in the corner of the window, outside the dialog, has to close it as Escape does.
  await window.mouse.click(4, 4);
  await library.waitFor({ state: 'detached' });

  await window.getByTestId('toolbar-add').click();
  await window.getByTestId('node-library-item-first-last-frame-video').press('Enter');
  await expect.poll(() => nodes.count()).toBe(3);
  // The recipe's three nodes arrive selected together. The click on the background below ends
  // that, so that the last card can then be chosen alone.
  await expect
    .poll(() => window.locator('[data-testid="canvas-node"][data-selected]').count())
    .toBe(3);
  await window.getByTestId('canvas-background').click({ position: { x: 700, y: 840 } });
  await nodes.last().getByTestId('canvas-node-card').click();
  // The model that clips usually start with takes no last frame.
  await window.getByTestId('node-model-picker').getByText('Video Omni 1.1').waitFor();
  expect(await window.getByTestId('node-model-notice').count()).toBe(0);
  await window.keyboard.press('Escape');
  // A single undo has to take away all three nodes. If the recipe were stored as several steps,
  // one or two of them would stay.
  await window.keyboard.press('Control+z');
  await expect.poll(() => nodes.count()).toBe(0);
});

test('the model of a recipe stays while its inputs are still empty', async () => {
  const { window } = running.application;
  await window.keyboard.press('Control+,');
  await window.getByTestId('api-provider-key-fal').fill('fal-own-secret:4321');
  await window.keyboard.press('Enter');
  // The models appear once the key has been taken, so the recipe below is added with this provider
  // in place.
  await window.getByTestId('api-provider-models-fal').waitFor();
  await window.getByTestId('api-provider-close').click();

  await window.getByTestId('toolbar-add').click();
  await window.getByTestId('node-library-item-motion-control').click();
  await window.getByTestId('canvas-background').click({ position: { x: 700, y: 840 } });
  // The recipe may bring other nodes too, so the one that holds the result is found by its text.
  const result = window.getByTestId('canvas-node').filter({ hasText: 'Motion Control' });
  await result.getByTestId('canvas-node-card').click({ position: { x: 30, y: 30 } });
  await result.getByTestId('node-model-picker').getByText('Motion Control').waitFor();
});

test('what is added twice does not hide what was there', async () => {
  const { window } = running.application;
  const cards = window.getByTestId('canvas-node-card');
  await window.keyboard.press('Escape');
  await window.getByTestId('canvas-background').click({ position: { x: 1200, y: 700 } });
  // The node that the test before left is cleared away, as the counts below start from nothing.
  await window.keyboard.press('Control+a');
  await window.keyboard.press('Delete');
  await expect.poll(() => cards.count()).toBe(0);
  for (const count of [1, 2]) {
    await window.getByTestId('toolbar-add').click();
    await window.getByTestId('node-library-item-image-node').click();
    await expect.poll(() => cards.count()).toBe(count);
  }
  const [first, second] = await Promise.all(
    [cards.first(), cards.last()].map((card) => card.boundingBox()),
  );
  // The second card must begin to the right of where the first one ends: a first card at 100 that
  // is 300 wide needs a second beyond 400.
  expect(second!.x).toBeGreaterThan(first!.x + first!.width);
});

const { find } = running;

async function addNode(type: string, x: number) {
  await addCard(running.application.window, { x, type });
}

test('a group is kept as a blueprint, renamed, and placed twice in another project', async () => {
  const { window } = running.application;
  const { keyboard, mouse } = window;
  await openNewCanvas(window);
  await addNode('text', 300);
  await addNode('image', 900);
  await find('canvas-background').click({ position: { x: 1200, y: 100 } });
  await keyboard.press('Control+A');
  await find('canvas-node').first().click({ button: 'right' });
  await find('context-menu-item-group-nodes').click();
  await find('canvas-node').first().click({ button: 'right' });
  await find('context-menu-item-save-blueprint').click();
  await find('alert').getByText('“New Group” is among your blueprints now.').waitFor();
  // Further down it would cover the controls of a card.
  expect((await find('alert').boundingBox())!.y).toBeLessThan(64);

  await find('canvas-background').click({ position: { x: 1200, y: 100 } });
  await keyboard.press('Control+S');
  await find('topbar-projects').click();
  await find('projects-new').click();
  // The new project is empty, so the nodes that are counted from here on can come from the
  // blueprint alone.
  await expect.poll(() => find('canvas-node').count()).toBe(0);

  await find('toolbar-blueprint').click();
  await find('blueprint-rename').click();
  await find('blueprint-name').fill('Opening shot');
  await keyboard.press('Enter');
  // A locator looks its element up anew at each use, so this one still works after the panel was
  // closed and opened again.
  const card = find('blueprint-use-button');
  await card.getByText('Opening shot').waitFor();
  await card.click();
  await find('blueprint-ghost-hint').waitFor();
  await mouse.move(700, 300);
  // The preview stays at the pointer while the canvas moves below it.
  const height = async () => (await find('blueprint-ghost-preview').boundingBox())?.y;
  const before = await height();
  await mouse.wheel(0, 200);
  // Nothing is expected to change, so there is nothing to poll for: a preview that wrongly
  // scrolled along needs this time to show it. The comparison below allows less than half a pixel.
  await window.waitForTimeout(300);
  expect(await height()).toBeCloseTo(before!, 0);
  await mouse.click(700, 300);
  await expect.poll(() => find('canvas-node').count()).toBe(2);

  await keyboard.press('Control+Z');
  await expect.poll(() => find('canvas-node').count()).toBe(0);
  await find('toolbar-blueprint').click();
  await card.dragTo(find('canvas-background'), { targetPosition: { x: 900, y: 600 } });
  await expect.poll(() => find('canvas-node').count()).toBe(2);
  await expect.poll(() => find('blueprint-ghost-hint').count()).toBe(0);
  // The news of the saved blueprint may still be on show, so only other alerts count as trouble.
  const otherNews = find('alert').filter({ hasNotText: 'among your blueprints' });
  expect(await otherNews.count()).toBe(0);

  // Whoever lets go of it beside the canvas doesn't want it.
  await find('toolbar-blueprint').click();
  await card.dragTo(find('toolbar-add'));
  await mouse.move(700, 300);
  await find('blueprint-panel').waitFor({ state: 'detached' });
  // A blueprint still held by the pointer would show its hint once the pointer moves over the
  // canvas.
  await mouse.move(710, 310);
  expect(await find('blueprint-ghost-hint').count()).toBe(0);

  // A quick hand lets go before it is read.
  await keyboard.press('Control+Z');
  await expect.poll(() => find('canvas-node').count()).toBe(0);
  // The drop below carries nothing but an id, which has to be that of the stored blueprint.
  const [stored] = await askShell(window, 'list-blueprints');
  // The text runs inside the page, with the id already written into it. The drop comes without the
  // drag events that a slow hand would cause first.
  await window.evaluate(`{
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('application/x-blueprint-id', '${stored!.id}');
    const drop = { dataTransfer, clientX: 900, clientY: 600, bubbles: true, cancelable: true };
    document.querySelector('#canvas-background').dispatchEvent(new DragEvent('drop', drop));
  }`);
  await expect.poll(() => find('canvas-node').count()).toBe(2);

  // By the keys it comes to lie beside what stands in the middle of the view.
  await find('toolbar-blueprint').click();
  await card.press('Enter');
  await find('blueprint-ghost-hint').waitFor();
  await keyboard.press('Enter');
  await find('toolbar-blueprint').click();
  await card.press('Enter');
  await find('blueprint-ghost-hint').waitFor();
  await keyboard.press('Enter');
  // Two nodes from the drop and two from each placement by the keys make six.
  await expect.poll(() => find('canvas-node').count()).toBe(6);
  const places = await Promise.all(
    (await find('canvas-node').all()).map((node) => node.getAttribute('style')),
  );
  // Takes the second number of the translation, so "translate(300px, 120px)" gives "120". Six
  // nodes have to show three different heights; a blueprint laid over another at the same height
  // would leave fewer.
  const tops = places.map((place) => place?.match(/translate\(.*?, (.*?)px/)?.[1]);
  expect(new Set(tops).size).toBe(3);

  await find('toolbar-blueprint').click();
  await find('blueprint-delete').click();
  await find('blueprint-delete-confirm').click();
  await find('blueprint-panel').getByText('No saved blueprints yet').waitFor();
});
