import { hash } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator } from 'playwright-core';
import { beforeEach, expect, test } from 'vitest';
import type { LibraryAsset } from '../shared/library-documents.ts';
import type { WorkflowNode } from '../shared/workflow-node.ts';
import { manyPictures } from './fixtures/canvases.ts';
import { drawPictures } from './fixtures/draw-pictures.ts';
import { addCard } from './kit/add-card.ts';
import { closeAndAnswer } from './kit/close-and-answer.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { runApplication } from './kit/run-application.ts';

/**
 * The route by which a picture for an asset is ordered, used both to hold back its answers and to
 * count the orders that arrived.
 */
const ORDER = 'POST /gemini/v1beta/interactions';
const running = runApplication({ isShared: true, isSignedIn: true, hasProviders: true });
beforeEach(() => openNewCanvas(running.application.window));
const { find } = running;

/**
 * Puts a picture on the canvas as a user does, from a file. The file has to be drawn before it is
 * chosen, and the picture needs a resultUrl, as its path comes from there: "/library/a.png" is
 * looked for as "a.png" in the profile's folder. The card just added is taken to be the last one,
 * so nothing else may add cards meanwhile.
 */
async function upload(picture: WorkflowNode, position: { x: number; y: number }) {
  const { folder } = running.profile;
  await drawPictures(folder, [picture]);
  await addCard(running.application.window, position);
  const card = find('canvas-node-card').last();
  const file = join(folder, picture.resultUrl!.replace('/library/', ''));
  await card.getByTestId('image-file').setInputFiles(file);
  await card.getByAltText('Uploaded').waitFor();
}

async function openForm(card: Locator) {
  await card.click({ button: 'right' });
  await find('context-menu-item-create-asset').click();
}

/**
 * Kept outside the tests because the application is shared: once the key is entered, later forms
 * are used without the step that asks for it. Each test that needs the key still calls
 * addGoogleKey, so it can run alone too.
 */
let hasGoogleKey = false;

/**
 * Expects an open asset form, from which the first call goes to the keys and comes back. Later
 * calls return at once. The flag is set before the clicks, so a call that fails halfway isn't
 * repeated by the next test.
 */
async function addGoogleKey() {
  if (hasGoogleKey) return;
  hasGoogleKey = true;
  await find('create-asset-add-key').click();
  await find('api-provider-key-google').fill('google-key');
  await running.application.window.keyboard.press('Enter');
  await find('api-provider-connection-google').getByText('Connected').waitFor();
  await find('api-provider-close').click();
  // What led to the keys is gone; one goes on in the form.
  await expect
    .poll(() => find('create-asset-name').evaluate((field) => field.matches(':focus')))
    .toBe(true);
}

/**
 * Sends the form with Enter and returns once the form has gone, so it suits only a form that
 * nobody closes by hand.
 */
async function createAsset(name: string) {
  await find('create-asset-name').fill(name);
  await find('create-asset-name').press('Enter');
  await awaitAsset();
}

/**
 * Reads the file anew at each call, so it can be polled, and it still works after the application
 * has ended.
 */
const assets = (): LibraryAsset[] =>
  JSON.parse(readFileSync(join(running.profile.libraryDir, 'assets/assets.json'), 'utf8'));

const awaitAsset = () => find('create-asset').waitFor({ state: 'detached' });

test('a picture becomes a character, which takes part in another picture', async () => {
  const { window } = running.application;
  const { keyboard } = window;
  const card = find('canvas-node-card');
  const [picture] = manyPictures(1);
  await upload(picture!, { x: 300, y: 250 });
  await openForm(card.first());
  await addGoogleKey();
  await createAsset('Lake spirit');

  await find('toolbar-asset-library').click();
  await find('asset-tab-character').click();
  await find('asset-library-card').hover();
  await find('asset-library-card').getByLabel('Lake spirit').click();
  await card.getByText('Lake spirit').waitFor();
  // The keys mean what was placed last.
  await keyboard.press('Delete');
  await card.getByText('Lake spirit').waitFor({ state: 'detached' });
  await keyboard.press('Control+z');
  await card.getByText('Lake spirit').waitFor();
  await find('toolbar-asset-library').click();
  await find('asset-library-card').getByLabel('Lake spirit').click();
  // The uploaded picture, the character that undo brought back, and the one placed just now.
  await expect.poll(() => card.count()).toBe(3);
  const nodes = await find('canvas-node').all();
  const places = await Promise.all(nodes.map((node) => node.getAttribute('style')));
  // Equal styles would mean that one card lies exactly on another, so three different ones show
  // that the second character wasn't put on top of the first.
  expect(new Set(places).size).toBe(3);
  await find('toolbar-asset-library').click();
  // The question has the keys, on its harmless answer, and keeps Escape for itself.
  await find('asset-library-card').hover();
  await find('asset-delete').click();
  // The focus is part of the selector, so this waits until it has arrived instead of looking once.
  await window.locator('[data-testid="asset-delete-cancel"]:focus').waitFor();
  await keyboard.press('Escape');
  // Escape has taken back the question only: the focus is on the delete button again, and the
  // library is still open for the drag that follows.
  await window.locator('[data-testid="asset-delete"]:focus').waitFor();
  await find('asset-library-card')
    .getByLabel('Lake spirit')
    .dragTo(find('canvas-background'), { targetPosition: { x: 1000, y: 600 } });
  await expect.poll(() => card.count()).toBe(4);
  const dropped = (await card.last().boundingBox())!;
  // The card's top left corner lands where the pointer let go. Rounding allows for fractions of a
  // pixel.
  expect([dropped.x, dropped.y].map(Math.round)).toEqual([1000, 600]);

  await find('asset-library-close').click();
  await find('asset-library-panel').waitFor({ state: 'detached' });
  // In a window of its own as well.
  await find('canvas-background').click({ button: 'right', position: { x: 1250, y: 200 } });
  await find('context-menu-item-add-assets').click();
  await find('asset-library-card').hover();
  await find('asset-delete').click();
  // The first Escape answers the question, and only the second closes the window.
  await keyboard.press('Escape');
  await window.locator('[data-testid="asset-delete"]:focus').waitFor();
  await keyboard.press('Escape');
  await find('asset-library-window').waitFor({ state: 'detached' });
});

test('a person becomes a character, whose pictures go into all that is made with her', async () => {
  const { libraryDir, gateway } = running.profile;
  const card = find('canvas-node-card');
  const [front, side] = manyPictures(2);
  await upload(front!, { x: 250, y: 200 });
  await upload(side!, { x: 250, y: 550 });
  await openForm(card.first());
  await addGoogleKey();

  // The next form stays open, with its words, when the work of the first ends.
  await running.providers.reset();
  // From here on orders arrive but get no answer until the returned function is called. The reset
  // before it lets the count of orders start at zero.
  const answer = await holdAnswers(running.providers, ORDER);
  await find('create-asset-name').fill('Anna');
  await find('create-asset-name').press('Enter');
  // The form may be closed only when the order has arrived. Otherwise the test wouldn't show that
  // the work goes on without its form.
  await expect.poll(async () => (await running.providers.requests(ORDER)).length).toBe(1);
  await find('create-asset-close').click();
  await openForm(card.last());
  await find('create-asset-name').fill('Anna from the side');
  await answer();
  await find('alert').getByText('“Anna” is among your assets now.').waitFor();
  expect(await find('create-asset-name').inputValue()).toBe('Anna from the side');

  await find('create-asset-mode-append').click();
  await find('create-asset-append-choice').filter({ hasText: 'Anna' }).click();
  const answerAgain = await holdAnswers(running.providers, ORDER);
  await find('create-asset-submit').click();
  await find('spoken-news').getByText('Saving...').waitFor();
  await find('create-asset-close').click();
  await answerAgain();
  await awaitAsset();
  // The form was closed by hand, so its absence doesn't tell when the saving ended. The file is
  // asked until Anna has two pictures, and a missing entry just means asking again.
  await expect.poll(() => assets().find(({ name }) => name === 'Anna')?.imageUrls.length).toBe(2);
  await find('alert').getByText('“Anna” is among your assets now.').waitFor();
  const anna = assets().find(({ name }) => name === 'Anna');
  // The gateway notes pictures by their hashes, so the files are hashed in the order of imageUrls
  // to be compared with them. Two different hashes also show that the second picture isn't a copy
  // of the first.
  const pictures = anna!.imageUrls.map((url) =>
    hash('sha256', readFileSync(join(libraryDir, url.replace('/library/', '')))),
  );
  expect(new Set(pictures).size).toBe(2);

  await find('toolbar-asset-library').click();
  await find('asset-library-card').getByLabel('Anna').click();
  const character = running.application.window.locator('[data-node-type="Character"]');
  await character.click({ position: { x: 20, y: 60 } });
  // From further away, she stays in sight beside all that is made with her.
  for (const key of ['-', '-', '-']) await running.application.window.keyboard.press(key);
  for (const [place, scene] of ['At a lake', 'In a library', 'On a horse'].entries()) {
    // The first two scenes use the picture that the character shows by itself. Before the third,
    // the character is turned to its other picture.
    if (place === 2) {
      await character.hover({ position: { x: 20, y: 60 } });
      await character.getByTestId('node-result-next').click();
    }
    await character.getByTestId('node-connector-right').click();
    await find('context-menu-item-image-node').click();
    await find('node-prompt-input').fill(scene);
    await find('node-generate-button').click();
    await find('canvas-node').last().getByRole('img', { name: 'Generated' }).waitFor();
    await character.click({ position: { x: 20, y: 60 } });
  }
  const received = await fetch(`${gateway.url}/sandbox/requests`);
  const orders = (await received.json()) as { route: string; notes: { pictures?: string[] } }[];
  const sent = orders.flatMap(({ notes }) => notes.pictures ?? []);
  // The picture added last, pictures[1], goes with the first two scenes and pictures[0] with the
  // third. Orders without pictures drop out above, and equality leaves no room for two pictures in
  // one scene.
  expect(sent).toEqual([pictures[1], pictures[1], pictures[0]]);
});

test('a reference is made and paid as its form says: a new picture, on the own Google key', async () => {
  const { window } = running.application;
  await addCard(running.application.window, { x: 300, y: 250, prompt: 'A fisher on a lake' });
  await find('node-generate-button').click();
  await window.getByRole('img', { name: 'Generated' }).waitFor();
  await openForm(find('canvas-node-card'));
  await addGoogleKey();
  const says =
    'From this image and its prompt, Google makes a new image that shows only the asset. It is charged to your own Google key.';
  await find('create-asset').getByText(says).waitFor();

  const askGateway = async () =>
    (await fetch(`${running.profile.gateway.url}/sandbox/requests`)).text();
  // Taken after the card's own picture is done, so that whatever the gateway receives later can
  // come only from making the asset. The raw text is compared, so one more request of whatever
  // kind would show.
  const before = await askGateway();
  await running.providers.reset();
  await createAsset('Fisher');
  const routes = (await running.providers.requests()).map(({ route }) => route);
  expect(routes).toEqual(['POST /gemini/v1beta/models/:method', ORDER]);
  expect(await askGateway()).toBe(before);
});

test('who closes while a reference is being made can finish it first', async () => {
  const { window, process } = running.application;
  const [picture] = manyPictures(1);
  await upload(picture!, { x: 300, y: 250 });
  await openForm(find('canvas-node-card').first());
  await addGoogleKey();
  await running.providers.reset();
  const answer = await holdAnswers(running.providers, ORDER);
  await find('create-asset-name').fill('Grace');
  await find('create-asset-name').press('Enter');
  await expect.poll(async () => (await running.providers.requests(ORDER)).length).toBe(1);

  // Listened for before the window is asked to close, as an exit that came earlier would be
  // missed.
  const ended = once(process, 'exit');
  await closeAndAnswer(window, 'A generation is still running', 'Finish first, then close');
  await answer();
  await ended;
  // Read after the process has ended, so the asset was saved before the exit, and exactly once.
  expect(assets().filter(({ name }) => name === 'Grace')).toHaveLength(1);
});
