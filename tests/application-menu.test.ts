/*
 * Presses the shortcuts of the menu and the restart button, and reads their effect from the
 * window. Both tests use one running application, and a new account before each keeps the work of
 * one out of the other.
 */
import { beforeEach, expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { signUpAnew } from './kit/new-account.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true });
beforeEach(() => signUpAnew(running.application.window));

test('the shortcuts of the application menu save, start anew, and change theme and size', async () => {
  const { window } = running.application;
  const cancel = window.getByTestId('topbar-new-cancel');
  const emptyCanvas = window.getByTestId('empty-hint');
  // One that has just saved itself starts anew without a question.
  while (!(await cancel.isVisible())) {
    // Each round ends with either the question or an empty canvas. In the second case the card was
    // already saved, and another round is tried with a new one.
    await addCard(window, { type: 'text' });
    await window.getByTestId('canvas-node').waitFor();
    await emptyCanvas.waitFor({ state: 'detached' });
    await window.keyboard.press('Control+n');
    await cancel.or(emptyCanvas).waitFor();
  }
  // Cancelling keeps the card on the canvas. Once it is saved, the same shortcut must clear the
  // canvas without asking.
  await cancel.click();
  await window.keyboard.press('Control+s');
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  await window.keyboard.press('Control+n');
  await window.getByTestId('canvas-node').waitFor({ state: 'detached' });

  const theme = () => window.evaluate(() => localStorage.getItem('morlavex-appearance-settings'));
  // The shortcut switches away from the current theme, so the light one can be expected only after
  // a dark start.
  await window.locator('html.dark').waitFor({ state: 'attached' });
  await window.keyboard.press('Control+Alt+t');
  await window.locator('html[data-canvas-theme="light"]:not(.dark)').waitFor({ state: 'attached' });
  expect(await theme()).toContain('"theme":"light"');

  const size = () => window.evaluate('[innerWidth, innerHeight]');
  await window.keyboard.press('F11');
  await expect.poll(size).toEqual([3840, 2160]);
  await window.keyboard.press('Control+Shift+0');
  await expect.poll(size).toEqual([1920, 1080]);
});

test('a restart loads the window anew, with what was written a moment before', async () => {
  const { window } = running.application;
  await addCard(window, { prompt: 'A lake at dusk' });
  await window.getByTestId('topbar-settings').click();
  await window.getByTestId('topbar-settings-restart').click();
  // The wait begins before the click, because a load that came quickly could otherwise be missed.
  const loaded = window.waitForEvent('load');
  await window.getByTestId('restart-now').click();
  await loaded;
  // Nothing waited for a save before the restart, so the prompt read here shows that the last
  // change was written in time.
  await window.getByTestId('canvas-node').click();
  await expect
    .poll(() => window.getByTestId('node-prompt-input').inputValue())
    .toBe('A lake at dusk');
});
