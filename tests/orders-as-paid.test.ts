/*
 * Works the application through its window as a person does and counts the orders that reach the
 * providers. The tests share one running application; before each, a new canvas is opened and the
 * record of the providers is emptied. Whether a key for fal is connected depends on the steps of
 * the tests themselves: connectFal needs the open provider dialog with an empty key field, which
 * the first test leaves behind by disconnecting. Pictures and orders arrive late, so counts are
 * polled unless a finished step already settles them.
 */
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { manyPictures } from './fixtures/canvases.ts';
import { drawPictures } from './fixtures/draw-pictures.ts';
import { addCard } from './kit/add-card.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { drag, spotOf } from './kit/pointer.ts';
import { runApplication } from './kit/run-application.ts';

const KEY = 'sk-own-secret-4321';

const running = runApplication({ isShared: true, isSignedIn: true, hasProviders: true });
// The reset comes last, so requests made while the canvas opens aren't counted as orders of the
// test.
beforeEach(async () => {
  await openNewCanvas(running.application.window);
  await running.providers.reset();
});
const { find } = running;
const press = (keys: string) => running.application.window.keyboard.press(keys);
const ordersOf = async (route: string) => (await running.providers.requests(route)).length;

async function addPicture(prompt: string, x: number) {
  await addCard(running.application.window, { x, y: 130, prompt });
}

async function chooseModel(provider: string, model: string) {
  // Each click reveals what the next one needs. The option's id joins provider and model, so "fal"
  // and "fal-nano-banana-2" give "model-picker-option-fal-fal-nano-banana-2".
  await find('node-model-picker').click();
  await find(`model-picker-provider-${provider}`).click();
  await find(`model-picker-option-${provider}-${model}`).click();
}

/** Enters a key for fal in "API Providers" and closes it. */
async function connectFal() {
  await find('api-provider-key-fal').fill(KEY);
  await press('Enter');
  // The last four characters of the key appear once it is connected. Closing earlier could leave
  // the check unfinished.
  await find('api-provider-connection-fal').getByText('••••4321').waitFor();
  await find('api-provider-close').click();
}

async function generateAll() {
  // A click on the empty canvas takes the cursor out of any field, where Control+A would mark text
  // instead of cards. The menu is then opened on one card of the selection and acts on all of it.
  await find('canvas-background').click({ position: { x: 700, y: 800 } });
  await press('Control+A');
  await find('selection-toolbar').waitFor();
  await find('canvas-node').first().click({ button: 'right' });
  await find('context-menu-item-generate').click();
}

const ROUTE = 'POST /fal/queue/*endpoint';

/** What a letter gets from the card of fal, when it is marked and copied. */
const COPY_CARD = `(() => {
  const card = document.querySelector('[data-testid="api-provider-connection-fal"]');
  document.activeElement.blur();
  getSelection().selectAllChildren(card);
  const clipboardData = new DataTransfer();
  document.body.dispatchEvent(new ClipboardEvent('copy', { clipboardData, bubbles: true }));
  getSelection().removeAllRanges();
  return clipboardData.getData('text/html');
})()`;

test('somebody connects a provider by keyboard, draws with it, and disconnects it', async () => {
  const { window } = running.application;
  const modal = window.getByTestId('api-provider-modal');
  await window.keyboard.press('Control+,');

  // Only the first check of the key meets this refusal. The second Enter sends the same key again
  // and succeeds.
  await running.providers.addFault('GET /fal/api/v1/models', {
    status: 401,
    message: 'Incorrect API key',
  });
  const field = window.getByTestId('api-provider-key-fal');
  // Reads the ids in the order of the page, so comparing two lists shows a card that moved as well
  // as one that came or went.
  const companies = () =>
    modal
      .locator('[data-testid^="api-provider-connection-"]')
      .evaluateAll((cards) => cards.map((card) => card.getAttribute('data-testid')));
  await field.waitFor();
  const before = await companies();
  await field.focus();
  await window.keyboard.type(KEY);
  await window.keyboard.press('Enter');
  await modal.getByRole('alert').getByText('Fal refused this key').waitFor();
  const isInField = () => field.evaluate((input) => input.matches(':focus'));
  await expect.poll(isInField).toBe(true);
  // Whoever asks somebody about the error doesn't send the hidden key along.
  const copied = await window.evaluate<string>(COPY_CARD);
  expect(copied).toContain('Fal refused this key');
  expect(copied).not.toContain(KEY);
  // COPY_CARD takes the focus away to mark the card. The Enter below goes to whatever has the
  // focus, so the field must have it back first.
  await expect.poll(isInField).toBe(true);
  await window.keyboard.press('Enter');
  const card = window.getByTestId('api-provider-connection-fal');
  await card.getByText('••••4321').waitFor();
  // Who moved now would get the key that is typed next.
  expect(await companies()).toEqual(before);
  await window.getByTestId('api-provider-models-fal').getByLabel('Nano Banana 2').waitFor();
  await window.keyboard.press('Escape');
  await window.getByTestId('api-provider-close').click();
  await modal.waitFor({ state: 'detached' });

  await addCard(window);
  await window.getByTestId('node-model-picker').click();
  await window.getByTestId('model-picker-provider-fal').click();
  await window.getByTestId('model-picker-option-fal-fal-nano-banana-2').click();
  await window.getByTestId('node-prompt-input').fill('A fox in the snow');
  await window.getByTestId('node-generate-button').click();
  await window.getByRole('img', { name: 'Generated' }).waitFor();
  expect(await running.providers.requests(ROUTE)).toHaveLength(1);

  await window.getByTestId('topbar-settings').click();
  await window.getByTestId('topbar-settings-api').click();
  await window.getByTestId('api-provider-delete-fal').click();
  await field.waitFor();
  // The field's return shows that the key is disconnected. From then on, neither the window's
  // storage nor the application's log may contain it.
  const kept = await window.evaluate(() => JSON.stringify(Object.entries(localStorage)));
  expect(kept + running.application.log()).not.toContain(KEY);
  await window.getByTestId('api-provider-close').click();
});

test('what is generated together costs only what was chosen, on the account that was chosen', async () => {
  const { window } = running.application;
  await press('Control+,');
  await connectFal();
  for (const [prompt, x] of [
    ['A fox', 420],
    ['A boat', 860],
  ] as const) {
    await addPicture(prompt, x);
    await chooseModel('fal', 'fal-nano-banana-2');
    await find('node-generate-button').click();
    // The first picture is still there in the second round, so waiting for any picture would end
    // at once. The fox at 420 waits for index 0, the boat at 860 for index 1.
    await window
      .getByRole('img', { name: 'Generated' })
      .nth(x > 500 ? 1 : 0)
      .waitFor();
  }
  // The third card holds an uploaded picture. It is marked with the others below, but must not
  // lead to an order.
  const [photo] = manyPictures(1);
  await drawPictures(running.profile.folder, [photo!]);
  const path = join(running.profile.folder, photo!.resultUrl!.replace('/library/', ''));
  await find('canvas-background').click({ button: 'right', position: { x: 300, y: 800 } });
  // The wait starts before the click, otherwise the file chooser could open unnoticed.
  const choosing = window.waitForEvent('filechooser');
  await find('context-menu-item-upload').click();
  await (await choosing).setFiles([path]);
  await expect.poll(() => find('canvas-node').count()).toBe(3);

  await generateAll();
  // Two orders come from the loop and two from generating the selection: 2 + 2 = 4. An order for
  // the uploaded picture would make it 5.
  await expect.poll(() => ordersOf(ROUTE)).toBe(4);
  await expect.poll(() => find('generation-loader').count()).toBe(0);

  await press('Control+,');
  await find('api-provider-delete-fal').click();
  await find('api-provider-key-fal').waitFor();
  await find('api-provider-close').click();
  await generateAll();
  const failures = find('node-failure').filter({ hasText: 'needs your own Fal AI key' });
  await expect.poll(() => failures.count()).toBe(2);
  // Opens the provider dialog from the failed card. connectFal relies on it being open further
  // down.
  await find('node-open-api-providers').first().click();
  // Without the key, both cards fail: the count stays at 4, and the empty list of the gateway
  // shows that the orders weren't moved to another account either.
  expect(await ordersOf(ROUTE)).toBe(4);
  const gateway = await fetch(`${running.profile.gateway.url}/sandbox/requests`);
  expect(await gateway.json()).toEqual([]);

  // With its key, the chosen model is available again.
  await connectFal();
  await expect.poll(() => failures.count()).toBe(0);
  await generateAll();
  // The two cards are ordered once more, 4 + 2 = 6, without choosing the model again.
  await expect.poll(() => ordersOf(ROUTE)).toBe(6);
});

test('a shape and a size that a reference changes are told where one presses Generate', async () => {
  await addPicture('A fox', 420);
  await chooseModel('morlavex', 'morlavex-nano-banana-2');
  // Shape and size are chosen while the card has no reference. The connection drawn later is what
  // changes them.
  await find('node-aspect-ratio').click();
  await find('node-aspect-ratio-21:9').click();
  await find('node-resolution').click();
  await find('node-resolution-4K').click();
  await press('Escape');
  await addPicture('A hat', 900);
  await find('node-generate-button').click();
  const { window } = running.application;
  await window.getByRole('img', { name: 'Generated' }).waitFor();
  const from = await spotOf(find('node-connector-right').last());
  const to = await find('canvas-node').first().boundingBox();
  // Longer than a double click takes.
  await drag(window, from, to!.x + 60 - from.x, to!.y + 60 - from.y, 250);
  await window.mouse.click(to!.x + 60, to!.y + 60);
  await find('node-model-notice')
    .getByText('Image doesn’t take the aspect ratio 21:9 and the resolution 4K here.')
    .waitFor();
  // The notice alone isn't enough: the size shown on the card has to change from 4K to 1K too.
  await find('node-resolution').getByText('1K', { exact: true }).waitFor();
});
