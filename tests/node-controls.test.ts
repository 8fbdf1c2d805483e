import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { Canvas } from '../src/canvas/store.ts';
import { openCanvasPage } from './canvas-browser.ts';

declare const canvas: Canvas;

let opened: Awaited<ReturnType<typeof openCanvasPage>>;
let page: Page;

beforeAll(async () => {
  opened = await openCanvasPage('canvas=inputs&view=300,100,0.8');
  page = opened.page;
}, 90_000);
afterAll(() => opened?.close());

const select = (id: string) => page.evaluate((nodeId) => canvas.select([nodeId]), id);
const node = (id: string) => page.evaluate((nodeId) => canvas.getNode(nodeId), id);
const press = async (...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key);
};
const focusOn = (testId: string) => page.locator(`[data-testid="${testId}"]:focus`).waitFor();

test('a picture is described and set up by keys alone', async () => {
  await page.evaluate(() =>
    canvas.edit({ kind: 'patch', id: 'fed-by-2', patch: { aspectRatio: '1:1' } }),
  );
  await select('fed-by-2');
  await focusOn('node-controls');
  await press('Tab');
  await page.keyboard.type('Boats as in /2');
  await press('Enter');
  await page.keyboard.type('at night');
  expect(await node('fed-by-2')).toMatchObject({ prompt: 'Boats as in image 2 at night' });

  await press('Tab', 'Tab', 'Enter');
  await focusOn('node-aspect-ratio-1:1');
  await press('ArrowDown', 'Enter');
  await focusOn('node-aspect-ratio');
  expect(await node('fed-by-2')).toMatchObject({ aspectRatio: '3:2' });

  await press('Enter');
  await focusOn('node-aspect-ratio-3:2');
  await press('Escape');
  await focusOn('node-aspect-ratio');
  expect(await page.evaluate(() => canvas.getState().selectedNodeIds)).toEqual(['fed-by-2']);

  await press('Control+z', 'Control+z');
  expect((await node('fed-by-2'))?.prompt).toBe('');
});

test('a model that cannot be used gives way with a reason, and the project stays unchanged', async () => {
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
  expect(notice).toBe('Nano Banana Pro needs your own Google key. Image takes its place.');
  expect(await node('fed-by-3')).toMatchObject({ imageModel: 'morlavex-nano-banana-2' });
  expect(await page.evaluate(() => canvas.getState().version)).toBe(before);
});

test('the panel lies inside the window, in a size to be read, at any zoom', async () => {
  await select('fed-by-2');
  for (const zoom of [0.1, 0.5, 1, 2]) {
    await page.evaluate((to) => {
      canvas.edit({ kind: 'viewport', viewport: { x: 500 - 560 * to, y: 500, zoom: to } });
    }, zoom);
    const box = await page.getByTestId('node-controls').boundingBox();
    const { x = 0, y = 0, width = 0, height = 0 } = box ?? {};
    expect(width, `zoom ${zoom}`).toBeCloseTo(600 * Math.min(1, Math.max(0.8, zoom)), 0);
    expect([x >= 0, y >= 0, x + width <= 1200, y + height <= 800]).toEqual([
      true,
      true,
      true,
      true,
    ]);
  }
});
