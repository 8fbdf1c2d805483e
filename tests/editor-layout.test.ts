/*
 * Measures where the parts of the editor lie on the screen, and checks that panels, titles and
 * handles have room and can be reached. Before each test a new editor is opened around a blank
 * picture of 900 by 600, and the test waits until it is drawn. The page is shared, so a changed
 * window size outlasts a test unless it is set back.
 */
import { afterAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import type { DoodleText } from '../src/editor/model/doodles.ts';
import { openEditorPage } from './kit/editor-page.ts';

const { page, close } = await openEditorPage({ reducedMotion: 'reduce' });
afterAll(close);
const find = (name: string) => page.getByTestId(`image-edit-${name}`);
const press = async (...names: string[]) => {
  for (const name of names) await find(name).click();
};

beforeEach(async () => {
  await page.evaluate(`{
    const canvas = Object.assign(document.createElement('canvas'), { width: 900, height: 600 });
    window.editor = openEditor(canvas.toDataURL());
  }`);
  await page.waitForFunction('editor.view.getState().renderCount > 0');
});

/** Its edges: left, top, right, bottom. */
async function edgesOf(name: string) {
  const box = await find(name).boundingBox();
  if (!box) throw new Error(`${name} can't be seen`);
  return [box.x, box.y, box.x + box.width, box.y + box.height] as const;
}

/** From place to place, in parts of what is seen of the picture. */
async function drag(...places: [x: number, y: number][]) {
  const { mouse } = page;
  // Measured once, before the button goes down, so the picture has to stay in place during the
  // drag.
  const [left, top, right, bottom] = await edgesOf('canvas');
  for (const [index, [x, y]] of places.entries()) {
    await mouse.move(left + x * (right - left), top + y * (bottom - top));
    // Pressed only at the first place; with no further place this is a click.
    if (index === 0) await mouse.down();
  }
  await mouse.up();
}

test('as many crops as there can be have room in their panel', async () => {
  // There is one crop to begin with, so five presses make six.
  for (let count = 2; count <= 6; count++) await press('add-crop');
  const [left, , right] = await edgesOf('crop-controls');
  expect((await edgesOf('delete-crop'))[0]).toBeGreaterThan(left);
  expect((await edgesOf('add-crop'))[2]).toBeLessThan(right);
});

test('what lies beyond the edge of a list makes no window scroll', async () => {
  // Registered before the window shrinks, so that the size is set back even if the test fails.
  onTestFinished(() => page.setViewportSize({ width: 1200, height: 900 }));
  await page.setViewportSize({ width: 550, height: 350 });
  await press('tool-adjustments');
  // How far the panel could be scrolled sideways: 0 if nothing in it is wider than itself.
  const hidden = `(() => {
    const panel = document.querySelector('[data-testid="image-edit-adjustments"]');
    return panel.scrollWidth - panel.clientWidth;
  })()`;
  await expect.poll(() => page.evaluate(hidden)).toBe(0);
});

test('on a part of a picture a title is as large as on all of it, and is seen whole', async () => {
  await press('crop-chip-0', 'aspect-4-5', 'tool-doodle', 'doodle-accessory-text');
  await press('doodle-text-size-large');
  // So close to the right edge that the title has to be moved inwards to be seen whole.
  await drag([0.95, 0.1]);
  await page.keyboard.type('Lantern');
  await page.keyboard.press('Enter');
  // The size of the letters is kept as a part of the picture's width: 0.05 of 800 pixels, at a
  // scale of 1, would be 40 on the screen.
  const size = await page.evaluate<number>(`(() => {
    const { displaySize, viewScale } = editor.view.getState();
    const [{ fontSize }] = editor.session.store.getState().snapshot.doodleObjects;
    return fontSize * displaySize.width * viewScale;
  })()`);
  expect(size).toBeCloseTo(40);
  const isInside = async () => {
    const [left, , right] = await edgesOf('canvas');
    const [start, , end] = await edgesOf('doodle-selection-box');
    // One pixel is allowed on either side for rounding.
    return start >= left - 1 && end <= right + 1;
  };
  expect(await isInside()).toBe(true);

  // Wider letters need a wider box.
  const widthOfBox = async () => {
    const [start, , end] = await edgesOf('doodle-selection-box');
    return end - start;
  };
  const before = await widthOfBox();
  await press('doodle-text-family-mono');
  // Has to differ by at least half a pixel, and may take a moment to do so.
  await expect.poll(widthOfBox).not.toBeCloseTo(before, 0);
  const [text] = await page.evaluate<DoodleText[]>(
    'editor.session.store.getState().snapshot.doodleObjects',
  );
  expect(text).toMatchObject({ family: 'mono', size: 'large' });
});

test('what is done to a selection can be pressed, however small it is and wherever it lies', async () => {
  await press('tool-doodle');
  for (const x of [0.04, 0.5, 0.96]) {
    await press('doodle-accessory-ink');
    // Just a dot, the smallest thing there is to select.
    await drag([x, 0.5]);
    await press('doodle-accessory-select');
    // A loop of 0.03 to either side, which stays inside the picture even at the edges: 0.96
    // reaches up to 0.99.
    await drag([x - 0.03, 0.45], [x + 0.03, 0.45], [x + 0.03, 0.55], [x - 0.03, 0.55]);
    for (const part of ['rotate-top-left', 'resize-bottom-right', 'duplicate', 'delete', 'move']) {
      // A trial checks that the button could be clicked and that nothing covers it, but doesn't
      // press it, so the selection is still there for the next one.
      await find(`doodle-selection-${part}`).click({ trial: true });
    }
    await find('doodle-selection-move-surface').click({ trial: true });
  }
});
