/*
 * Runs the whole application on a library with one style, "Ink", and changes that style on cards
 * of the canvas by mouse and keyboard. One application serves both tests, each under a new
 * account. A new picture first belongs to the card on which it was made, and lies among the
 * ordinary images. Only saving moves it into the folder of the style and shows it on the other
 * cards and in the library. The second test follows such a picture while its project is closed and
 * after its style is deleted.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test } from 'vitest';
import { submissions } from './kit/application.ts';
import { countRequests } from './kit/count-requests.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { signUpAnew } from './kit/new-account.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { runApplication } from './kit/run-application.ts';

const FOLDER = 'assets/Style/ink';
const pictures = await Promise.all(
  ['teal', 'olive'].map(async (background) => ({
    name: `${background}.png`,
    bytes: await sharp({ create: { width: 512, height: 512, channels: 3, background } })
      .png()
      .toBuffer(),
  })),
);
const running = runApplication({
  isShared: true,
  prepare({ libraryDir }) {
    const folder = join(libraryDir, FOLDER);
    mkdirSync(folder, { recursive: true });
    for (const { name, bytes } of pictures) writeFileSync(join(folder, name), bytes);
    const imageUrls = pictures.map(({ name }) => `/library/${FOLDER}/${name}`);
    const createdAt = new Date().toISOString();
    // The index and the address have to agree: faceIndex 1 is the second picture, olive.png, and
    // url is the address of the same one.
    const asset = {
      id: 'ink',
      name: 'Ink',
      category: 'Style',
      styleId: 'INK123',
      prompt: 'Ink on paper',
      imageUrls,
      url: imageUrls[1],
      faceIndex: 1,
      type: 'image',
      createdAt,
    };
    writeFileSync(join(libraryDir, 'assets/assets.json'), JSON.stringify([asset]));
  },
});
beforeEach(() => signUpAnew(running.application.window));

const { find } = running;
const cards = () => find('canvas-node');
/**
 * Leaves out what follows the question mark, so that two addresses of the same file compare as
 * equal.
 */
const sourceOf = async (picture: ReturnType<typeof find>) =>
  (await picture.locator('img').getAttribute('src'))?.split('?')[0];

/**
 * Adds cards until there are as many as asked for, and none if there are enough. It waits for each
 * card to appear, because the loop would otherwise count too early and add one too many.
 */
async function placeCards(count: number) {
  while ((await cards().count()) < count) {
    const before = await cards().count();
    await find('toolbar-asset-library').click();
    await find('asset-library-card').getByLabel('Ink').click();
    await expect.poll(() => cards().count()).toBe(before + 1);
  }
}

test('a style is changed in words and picture, and saved for all of its cards', async () => {
  const { window } = running.application;
  await placeCards(2);
  const [card, other] = [cards().first(), cards().last()];
  const before = await sourceOf(card);
  // Whoever drags the card has its middle in hand.
  const place = (await card.boundingBox())!;
  await card.click({ position: { x: 20, y: 60 } });
  // The drag begins on the button itself. It has to move the card and must not count as a press,
  // so no controls may be open afterwards.
  await card.getByTestId('reference-edit').hover();
  await window.mouse.down();
  await window.mouse.move(place.x - 200, place.y, { steps: 10 });
  await window.mouse.up();
  await expect.poll(async () => (await card.boundingBox())!.x).toBeLessThan(place.x);
  await expect.poll(() => find('node-controls').count()).toBe(0);
  // Waits for the focus as well, because the keys that follow go to whatever has it.
  const edit = async () => {
    await card.hover({ position: { x: 20, y: 60 } });
    await card.getByTestId('reference-edit').click();
    await window.locator('[data-testid="node-prompt-input"]:focus').waitFor();
  };
  await edit();
  await window.keyboard.press('Control+a');
  await window.keyboard.type('Oil on canvas');
  await find('node-generate-button').click();
  await find('node-generate-button').waitFor();
  // The new picture is still a draft in the folder of the images, and the other card keeps the old
  // one.
  await expect.poll(() => sourceOf(card)).toContain('/library/images/');
  expect(await submissions(running.profile, 'Oil on canvas')).toBe(1);
  expect(await sourceOf(other)).toBe(before);

  await find('reference-edit-save').click();
  await find('node-controls').waitFor({ state: 'detached' });
  await expect.poll(() => sourceOf(card)).toContain(`/library/${FOLDER}/ink_`);
  const after = await sourceOf(card);
  expect(await sourceOf(other)).toBe(after);
  // Still two pictures: the new one took the place of the second and wasn't added as a third.
  await other.getByText('2 / 2').waitFor();
  await find('toolbar-asset-library').click();
  await expect.poll(() => sourceOf(find('asset-library-card'))).toBe(after);
  await find('toolbar-asset-library').click();

  // Cancelling drops the words that were typed, so the next edit begins with the saved ones, not
  // with "Crayons".
  await edit();
  await find('node-prompt-input').fill('Crayons');
  await find('reference-edit-cancel').click();
  await edit();
  await expect.poll(() => find('node-prompt-input').inputValue()).toBe('Oil on canvas');
  expect(await sourceOf(card)).toBe(after);
});

test('a new picture outlasts another project and the loss of its asset', async () => {
  const { window, log } = running.application;
  const { keyboard } = window;
  await placeCards(1);
  // To the card, to its button, and into the words.
  await find('canvas-background').click({ position: { x: 300, y: 250 } });
  // Each key acts on what has the focus, so each step waits for it to arrive before the next key
  // is pressed.
  await keyboard.press('Tab');
  await window.locator('[data-testid="canvas-node"]:focus').waitFor();
  await keyboard.press('Enter');
  await window.locator('[data-testid="reference-edit"]:focus').waitFor();
  await keyboard.press('Enter');
  await window.locator('[data-testid="node-prompt-input"]:focus').waitFor();
  await keyboard.press('Control+a');
  await keyboard.type('Chalk on slate');
  const { gateway } = running.profile;
  const order = 'POST /v1/images/edits';
  const before = await countRequests(gateway, order);
  // The answer has to be held before the order is sent. Otherwise the picture could arrive while
  // its project is still open.
  const answer = await holdAnswers(gateway, order);
  await keyboard.press('Control+Enter');
  await expect.poll(() => countRequests(gateway, order)).toBe(before + 1);
  await openNewCanvas(window);
  await find('topbar-projects').click();
  await find('project-row').last().getByRole('button').first().click();
  await cards().first().waitFor();
  // Let go only when the first project is open again, so the card has to pick up an order that was
  // sent before the project was left.
  await answer();
  await expect.poll(() => sourceOf(cards())).toContain('/library/images/');
  const made = await sourceOf(cards());
  // Coming back must not order a second time. The log is shown if the count is wrong.
  expect(await submissions(running.profile, 'Chalk on slate'), log()).toBe(1);

  await cards().click({ position: { x: 20, y: 60 } });
  await find('reference-edit').click();
  // The style is deleted while its card is being edited, so saving has nowhere to go. The card has
  // to say so and keep both the words and the picture that was paid for.
  await find('toolbar-asset-library').click();
  await find('asset-library-card').hover();
  await find('asset-delete').click();
  await find('asset-delete-confirm').click();
  await find('asset-library-card').waitFor({ state: 'detached' });
  await find('asset-library-close').click();
  await find('reference-edit-save').click();
  await find('reference-edit-trouble').getByText('no longer in your library').waitFor();
  await expect.poll(() => find('node-prompt-input').inputValue()).toBe('Chalk on slate');
  expect(await sourceOf(cards())).toBe(made);
});
