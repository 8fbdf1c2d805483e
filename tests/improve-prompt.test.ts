/*
 * Follows one prompt on an image node through refusal, improvement, a change of model and undo.
 * The steps build on each other: the undos at the end take back just what the steps before them
 * did.
 */
import { expect, test } from 'vitest';
import { runApplication } from './kit/run-application.ts';

const PATIENCE = { timeout: 30_000 };

const running = runApplication({ isShared: true, isSignedIn: true });
const find = (testId: string) => running.application.window.getByTestId(testId);

test('a prompt is written anew, follows its model, and can be taken back', async () => {
  const { window } = running.application;
  const prompt = find('node-prompt-input');
  const improve = window.getByRole('button', { name: 'Improve prompt' });
  await find('canvas-background').dblclick({ position: { x: 300, y: 200 } });
  await find('context-menu-item-image').click();
  await improve.click();
  // The prompt is still empty here, so there is nothing to improve and an error shows until words
  // are typed.
  await find('node-improve-error').waitFor(PATIENCE);

  await prompt.fill('A fox in the snow');
  await expect.poll(() => find('node-improve-error').count()).toBe(0);
  await improve.click();
  await window.locator('[data-testid=node-improve-prompt][aria-pressed=true]').waitFor(PATIENCE);
  const improved = 'A fox in the snow, in soft morning light, with a shallow depth of field';
  await expect.poll(() => prompt.inputValue()).toBe(improved);

  await find('node-model-picker').click();
  await window
    .getByTestId(/^model-picker-provider-/)
    .first()
    .click();
  await window.locator('[role=option][aria-selected=false]').last().click();
  // The light now comes after the field, the reverse of the first improvement, which proves that
  // the prompt was written again for the other model.
  await expect.poll(() => prompt.inputValue(), PATIENCE).toMatch(/field, in soft morning light/);

  await find('canvas-background').click({ position: { x: 900, y: 700 } });
  // The loop's words are never read. They name what each undo takes back, latest first.
  for (const _ of ['the words', 'the model', 'the words']) await window.keyboard.press('Control+z');
  await find('canvas-node').click();
  await expect.poll(() => prompt.inputValue(), PATIENCE).toBe('A fox in the snow');
}, 120_000);
