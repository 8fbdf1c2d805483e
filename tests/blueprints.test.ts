/*
 * Walks one blueprint through its life in the real window: saved from a group in one project, then
 * renamed, placed and deleted in another. The steps build on each other, and each way of placing
 * is first undone where the next needs an empty canvas. Node counts are polled, because the canvas
 * may change a moment after the input.
 */
import { expect, test } from 'vitest';
import { askShell } from './kit/ask-shell.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isSignedIn: true });
/**
 * The window is looked up at each call and not when the file loads.
 */
const find = (testId: string) => running.application.window.getByTestId(testId);

/**
 * The double click has to hit bare background to open its menu, so each call needs an x that no
 * earlier node covers.
 */
async function addNode(type: string, x: number) {
  await find('canvas-background').dblclick({ position: { x, y: 300 } });
  await find(`context-menu-item-${type}`).click();
}

test('a group is kept as a blueprint, renamed, and placed twice in another project', async () => {
  const { window } = running.application;
  const { keyboard, mouse } = window;
  await addNode('text', 300);
  await addNode('image', 900);
  await find('canvas-background').click({ position: { x: 1200, y: 100 } });
  await keyboard.press('Control+A');
  await find('canvas-node').first().click({ button: 'right' });
  await find('context-menu-item-group-nodes').click();
  await find('canvas-node').first().click({ button: 'right' });
  await find('context-menu-item-save-blueprint').click();
  // Waiting for the message makes sure that the blueprint is stored before the project is left.
  await find('alert').getByText('“New Group” is among your blueprints now.').waitFor();

  await find('canvas-background').click({ position: { x: 1200, y: 100 } });
  await keyboard.press('Control+S');
  await find('topbar-projects').click();
  await find('projects-new').click();
  await expect.poll(() => find('canvas-node').count()).toBe(0);

  await find('toolbar-blueprint').click();
  await find('blueprint-rename').click();
  await find('blueprint-name').fill('Opening shot');
  await keyboard.press('Enter');
  // A locator searches anew at each use, so this one still works after the panel has closed and
  // opened again.
  const card = find('blueprint-use-button');
  await card.getByText('Opening shot').waitFor();
  await card.click();
  await find('blueprint-ghost-hint').waitFor();
  await mouse.move(700, 300);
  await mouse.click(700, 300);
  // The blueprint brings two nodes, so a placement shows as a step from 0 to 2. The single undo
  // that follows has to take back both.
  await expect.poll(() => find('canvas-node').count()).toBe(2);

  await keyboard.press('Control+Z');
  await expect.poll(() => find('canvas-node').count()).toBe(0);
  await find('toolbar-blueprint').click();
  await card.dragTo(find('canvas-background'), { targetPosition: { x: 900, y: 600 } });
  await expect.poll(() => find('canvas-node').count()).toBe(2);
  // Dropping the card is already the placement. A hint that stayed would mean that another copy
  // still waits for a click.
  await expect.poll(() => find('blueprint-ghost-hint').count()).toBe(0);

  // A quick hand lets go before it is read.
  await keyboard.press('Control+Z');
  await expect.poll(() => find('canvas-node').count()).toBe(0);
  // The drop carries nothing but the blueprint's id, which the shell knows. It is dispatched by
  // script with no drag events before it, so the page has had no chance to prepare the blueprint.
  const [stored] = await askShell(window, 'list-blueprints');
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
  // Two nodes from the drop and two from each of the two placements by keyboard. All six must be
  // there before their places are read.
  await expect.poll(() => find('canvas-node').count()).toBe(6);
  const places = await Promise.all(
    (await find('canvas-node').all()).map((node) => node.getAttribute('style')),
  );
  // Takes the vertical part of each place: "translate(120px, 340px)" gives "340".
  const tops = places.map((place) => place?.match(/translate\(.*?, (.*?)px/)?.[1]);
  // The two nodes of a blueprint were made at the same height, so three placements give three
  // values for six nodes. If one came to lie over another, there would be fewer.
  expect(new Set(tops).size).toBe(3);

  await find('toolbar-blueprint').click();
  await find('blueprint-delete').click();
  await find('blueprint-delete-confirm').click();
  await find('blueprint-panel').getByText('No saved blueprints yet').waitFor();
}, 120_000);
