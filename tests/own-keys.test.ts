/*
 * Follows somebody from signing up to connecting an OpenAI key, drawing one picture and
 * disconnecting again, all through the window of the running application. The steps build on each
 * other: the model can be picked once the key is accepted, and the search for leftovers of the key
 * comes after it was removed.
 */
import { expect, test } from 'vitest';
import { signUp } from './kit/application.ts';
import { runApplication } from './kit/run-application.ts';

const KEY = 'sk-own-secret-4321';

const running = runApplication({ hasProviders: true });

test('somebody connects a provider by keyboard, draws with it, and disconnects it', async () => {
  const { window } = running.application;
  const modal = window.getByTestId('api-provider-modal');
  await signUp(window);
  await window.keyboard.press('Control+,');

  // Meets only the first check of the key; the second Enter tries the same key again and gets
  // through.
  await running.providers.addFault('GET /openai/v1/models', {
    status: 401,
    message: 'Incorrect API key',
  });
  const field = window.getByTestId('api-provider-key-openai');
  const companies = () =>
    modal
      .locator('[data-testid^="api-provider-connection-"]')
      .evaluateAll((cards) => cards.map((card) => card.getAttribute('data-testid')));
  await field.waitFor();
  const before = await companies();
  await field.focus();
  await window.keyboard.type(KEY);
  await window.keyboard.press('Enter');
  await modal.getByRole('alert').getByText('OpenAI refused this key').waitFor();
  // Focus may return a little after the message appears, so it is polled. Without it, the next
  // Enter wouldn't reach the field.
  await expect.poll(() => field.evaluate((input) => input.matches(':focus'))).toBe(true);
  await window.keyboard.press('Enter');
  const card = window.getByTestId('api-provider-connection-openai');
  await card.getByText('••••4321').waitFor();
  // Who moved now would get the key that is typed next.
  expect(await companies()).toEqual(before);
  await window.getByTestId('api-provider-models-openai').getByLabel('GPT Image 2').waitFor();
  await window.keyboard.press('Escape');
  await window.getByTestId('api-provider-close').click();
  // The dialog has to be gone before the canvas below it gets the double click.
  await modal.waitFor({ state: 'detached' });

  await window.getByTestId('canvas-background').dblclick({ position: { x: 400, y: 300 } });
  await window.getByTestId('context-menu-item-image').click();
  await window.getByTestId('node-model-picker').click();
  await window.getByTestId('model-picker-provider-openai').click();
  await window.getByTestId('model-picker-option-openai-gpt-image-2').click();
  await window.getByTestId('node-prompt-input').fill('A fox in the snow');
  await window.getByTestId('node-generate-button').click();
  await window.getByRole('img', { name: 'Generated' }).waitFor();
  // One press of Generate may lead to one order, no more.
  expect(await running.providers.requests('POST /openai/v1/images/generations')).toHaveLength(1);

  await window.getByTestId('topbar-settings').click();
  await window.getByTestId('topbar-settings-api').click();
  await window.getByTestId('api-provider-delete-openai').click();
  // The key field comes back when the provider is disconnected, so the storage is read only after
  // that.
  await field.waitFor();
  const kept = await window.evaluate(() => JSON.stringify(Object.entries(localStorage)));
  expect(kept + running.application.log()).not.toContain(KEY);
}, 60_000);
