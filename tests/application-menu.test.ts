import { expect, test } from 'vitest';
import { signUp } from './application.ts';
import { runApplication } from './run-application.ts';

const running = runApplication();

test('the shortcuts of the application menu save, start anew and change the theme', async () => {
  const { window } = running.application;
  await signUp(window);
  await window.getByTestId('canvas-background').dblclick({ position: { x: 400, y: 300 } });
  await window.getByTestId('context-menu-item-text').click();
  await window.getByTestId('canvas-node').waitFor();

  await window.keyboard.press('Control+n');
  await window.getByTestId('topbar-new-cancel').click();
  await window.keyboard.press('Control+s');
  await window.getByTestId('topbar-save-state').getByText('Saved').waitFor();
  await window.keyboard.press('Control+n');
  await window.getByTestId('canvas-node').waitFor({ state: 'detached' });

  const theme = () => window.evaluate(() => localStorage.getItem('morlavex-appearance-settings'));
  await window.locator('html.dark').waitFor({ state: 'attached' });
  await window.keyboard.press('Control+Alt+t');
  await window.locator('html[data-canvas-theme="light"]:not(.dark)').waitFor({ state: 'attached' });
  expect(await theme()).toContain('"theme":"light"');
}, 60_000);
