import { expect, test } from 'vitest';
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
  await window.keyboard.press('Enter');
  await library.waitFor();
  await window.mouse.click(4, 4);
  await library.waitFor({ state: 'detached' });

  await window.getByTestId('toolbar-add').click();
  await window.getByTestId('node-library-item-first-last-frame-video').press('Enter');
  await expect.poll(() => nodes.count()).toBe(3);
  await expect
    .poll(() => window.locator('[data-testid="canvas-node"][data-selected]').count())
    .toBe(3);
  await window.getByTestId('canvas-background').click({ position: { x: 700, y: 840 } });
  await nodes.last().getByTestId('canvas-node-card').click();
  // The model that clips usually start with takes no last frame.
  await window.getByTestId('node-model-picker').getByText('Video Omni 1.1').waitFor();
  expect(await window.getByTestId('node-model-notice').count()).toBe(0);
  await window.keyboard.press('Escape');
  await window.keyboard.press('Control+z');
  await expect.poll(() => nodes.count()).toBe(0);
});

test('the model of a recipe stays while its inputs are still empty', async () => {
  const { window } = running.application;
  await window.keyboard.press('Control+,');
  await window.getByTestId('api-provider-key-fal').fill('fal-own-secret:4321');
  await window.keyboard.press('Enter');
  await window.getByTestId('api-provider-models-fal').waitFor();
  await window.getByTestId('api-provider-close').click();

  await window.getByTestId('toolbar-add').click();
  await window.getByTestId('node-library-item-motion-control').click();
  await window.getByTestId('canvas-background').click({ position: { x: 700, y: 840 } });
  const result = window.getByTestId('canvas-node').filter({ hasText: 'Motion Control' });
  await result.getByTestId('canvas-node-card').click({ position: { x: 30, y: 30 } });
  await result.getByTestId('node-model-picker').getByText('Motion Control').waitFor();
});

test('what is added twice does not hide what was there', async () => {
  const { window } = running.application;
  const cards = window.getByTestId('canvas-node-card');
  await window.keyboard.press('Escape');
  await window.getByTestId('canvas-background').click({ position: { x: 1200, y: 700 } });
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
  expect(second!.y).toBeGreaterThan(first!.y + first!.height);
});
