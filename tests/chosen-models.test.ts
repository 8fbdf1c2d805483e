/*
 * Checks that the model and settings chosen for a clip outlast the loss of their key, an order
 * with a substitute model, and a restart. Everything is done through the window, and the requests
 * that reach the Fal queue are the proof: none while the key is gone, and one with the chosen
 * settings once it is back.
 */
import { expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { startApplication } from './kit/application.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isSignedIn: true, hasProviders: true });
const { find } = running;
/**
 * Looks up the window at each press, because the test replaces `running.application` halfway.
 */
const press = (keys: string) => running.application.window.keyboard.press(keys);

const ORDER = 'POST /fal/queue/*endpoint';
const readOrders = async () =>
  (await running.providers.requests(ORDER)).map(({ notes }) => notes.input);

async function connectFal() {
  await press('Control+,');
  await find('api-provider-key-fal').fill('fal-own-secret:4321');
  await press('Enter');
  await find('api-provider-models-fal').waitFor();
  await find('api-provider-close').click();
}

async function disconnectFal() {
  await press('Control+,');
  await find('api-provider-delete-fal').click();
  await find('api-provider-key-fal').waitFor();
  await find('api-provider-close').click();
}

test('what was chosen for a clip comes back with its key, whatever happened meanwhile', async () => {
  // This is the window of the first application, so it is of no use after the restart below.
  const { window } = running.application;
  await connectFal();
  await addCard(running.application.window, {
    x: 420,
    y: 130,
    type: 'video',
    prompt: 'A fox in the snow',
  });
  await find('node-model-picker').click();
  await find('model-picker-provider-fal').click();
  // The first `fal` is the provider, and `fal-veo-3.1` is the id of the model.
  await find('model-picker-option-fal-fal-veo-3.1').click();
  for (const [menu, option] of [
    ['node-aspect-ratio', '9:16'],
    ['node-duration', '6'],
  ]) {
    await find(menu!).click();
    await find(`${menu}-${option}`).click();
  }

  await disconnectFal();
  const notice = find('node-model-notice').getByText(
    'Veo 3.1 needs your own Fal AI key. Video Omni takes its place. Your Morlavex account pays for it.',
  );
  await notice.waitFor();
  await find('node-generate-button').click();
  await window.locator('video').first().waitFor();
  // The finished clip is awaited first, since an empty list would prove nothing while the order
  // was still on its way.
  expect(await readOrders()).toEqual([]);

  await running.application.stop();
  // The same profile is used again, so the choice has to come from what was stored there.
  running.application = await startApplication(running.profile);
  await find('canvas-node').click();
  await find('node-model-notice').waitFor();
  await connectFal();
  await expect.poll(() => find('node-model-notice').count()).toBe(0);
  await find('node-generate-button').click();
  // The list must match in length too, so a second order would fail here. The option `6` arrives
  // as `6s`.
  await expect.poll(readOrders).toMatchObject([{ aspect_ratio: '9:16', duration: '6s' }]);
});
