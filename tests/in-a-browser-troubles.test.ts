/*
 * Breaks things around a page in the browser and checks that neither work nor money is lost: saves
 * fail, tabs close, the network goes, the server stops answering and uploads are cancelled.
 * Trouble is made by catching requests in the page, by holding or delaying answers at the gateway
 * and the provider sandbox, and by editing files in the library. Results are read from the screen,
 * the project files and the number of requests that arrived. Orders are counted because a repeated
 * one could be charged twice.
 */
import { randomBytes } from 'node:crypto';
import { copyFileSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { MORLAVEX_IMAGE_LITE_MODEL } from '../shared/morlavex-managed-models.ts';
import { buildCanvasClipboardHtml } from '../src/canvas/clipboard/write-html.ts';
import { addCard } from './kit/add-card.ts';
import { signUp, submissions } from './kit/application.ts';
import { serveBrowserPage } from './kit/browser-page.ts';
import { countRequests } from './kit/count-requests.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { makeNode } from './kit/make-node.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

const { served } = serveBrowserPage();
/**
 * Awaited while the module loads, so the sandbox is there before the first test starts.
 */
const providers = await shareProviderSandbox();

const words = (page: Page) => page.getByTestId('text-node-input');
const saved = (page: Page) => page.getByTestId('topbar-save-state').getByText('Saved');

async function write(page: Page, text: string) {
  await words(page).fill(text);
  // Waits until the page has noticed the change. Otherwise a "Saved" left from before could pass
  // for the save of these words.
  await page.getByText('Edited', { exact: true }).waitFor();
  await page.keyboard.press('Control+s');
}

/** The keys' own way is shut to a page that is not in front. */
const paste = (type: string, content: string) => `{
  const clipboardData = new DataTransfer();
  clipboardData.setData(${JSON.stringify(type)}, ${JSON.stringify(content)});
  document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
}`;
/**
 * The type and words go through `JSON.stringify` above, which makes them quoted literals, so
 * quotes or line breaks in pasted HTML can't end the script early.
 */
const PASTE = paste('text/plain', 'Written elsewhere');

test('what a page could not save outlasts its reload, whatever another computer saves meanwhile', async () => {
  // Failed requests are part of this test, so errors written to the console are kept out of its
  // output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page } = served;
  await page.evaluate(PASTE);
  await write(page, 'A lantern');
  await saved(page).waitFor();
  const folder = join(served.profile.libraryDir, 'workflows');
  const readProjects = () =>
    readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  // Saves fail from here on, so the file on the disk keeps "A lantern" while the page holds "My
  // lantern".
  await page.route('**/api/workflows', (route) => route.abort());
  await write(page, 'My lantern');
  const trouble = page.getByTestId('save-trouble');
  await trouble.getByText('Your canvas could not be saved.').waitFor();
  const theirs = JSON.parse(readProjects().find((text) => text.includes('A lantern'))!);
  const [lantern] = theirs.nodes;
  theirs.nodes = [{ ...lantern, prompt: 'Two lanterns' }];
  // The higher revision makes the file look like a later save from elsewhere. With the old number
  // the page's next save would have no conflict to meet.
  theirs.revision += 1;
  writeFileSync(join(folder, `${theirs.id}.json`), JSON.stringify(theirs));
  // The way must be open again before the next save, which has to reach the server to find out
  // about the other version.
  await page.unroute('**/api/workflows');
  await words(page).press('Control+s');
  const conflict = trouble.getByText('This project was changed elsewhere.');
  await conflict.waitFor();
  // The reload drops all that the page held in memory, so both the conflict and "My lantern" must
  // come from what it stored.
  await page.reload();
  await conflict.waitFor();
  await expect.poll(() => words(page).inputValue()).toBe('My lantern');
  await page.getByRole('button', { name: 'Keep mine as a copy' }).click();
  await saved(page).waitFor();
  // One file for each text shows that the copy was written beside the other version and replaced
  // nothing.
  for (const text of ['My lantern', 'Two lanterns']) {
    expect(readProjects().filter((file) => file.includes(text))).toHaveLength(1);
  }
});

const DRAWING = 'POST /v1/images/generations';

async function generateAll(page: Page) {
  await page.keyboard.press('Control+a');
  // The last card is part of the selection made by Control+a, so its menu acts on all of them. A
  // point near its left edge is pressed.
  const { x, y } = (await page.getByTestId('canvas-node').last().boundingBox())!;
  // Not the card's own `click`, which fails when the menu opens before the button is released.
  await page.mouse.click(x + 4, y + 40, { button: 'right' });
  await page.getByTestId('context-menu-item-generate').click();
}

test('a queue that a closed tab leaves is finished by the next one, which orders nothing again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page } = served;
  // At half size there is room on the screen for all the copies made below.
  await page.getByTestId('topbar-zoom').click();
  await page.getByTestId('topbar-zoom-50').click();
  await placePicture(page, 'A heron');
  await page.keyboard.press('Escape');
  await page.getByTestId('canvas-background').click({ position: { x: 30, y: 100 } });
  // Each round selects everything and doubles it: 1 becomes 2, then 4, then 8, where the loop
  // stops.
  for (let copies = 1; copies < 8; copies *= 2) {
    await page.keyboard.press('Control+a');
    await page.keyboard.press('Control+d');
  }
  const { gateway } = served.profile;
  const answer = await holdAnswers(gateway, DRAWING, 8);
  await generateAll(page);
  // Only five of the eight orders go out at once. The other three wait in the tab's queue, which
  // is what the next tab has to take over.
  await expect.poll(() => countRequests(gateway, DRAWING)).toBe(5);
  const next = await page.context().newPage();
  await next.goto('/');
  await next.getByText('Morlavex is open in another tab.').waitFor();
  served.page = next;
  await page.close();
  // A picture comes with the answer to its order, which nobody hears after the tab has gone.
  const mayBePaid = next.getByTestId('node-failure').getByText('may have been charged');
  // Exactly the five that were sent have an unknown end, so they are reported and not ordered
  // again.
  await expect.poll(() => mayBePaid.count()).toBe(5);
  await answer();
  // The three that had not been sent are ordered by the new tab. Five and three make the eight
  // requests counted below, with none repeated.
  await expect.poll(() => next.getByRole('img', { name: 'Generated' }).count()).toBe(3);
  expect(await countRequests(gateway, DRAWING)).toBe(8);
});

/** A browser that lets nobody read its clipboard, and counts who wants to. */
const CLOSED_CLIPBOARD = `
  asked = 0;
  navigator.clipboard.read = async () => {
    asked += 1;
    throw new DOMException('Read permission denied.', 'NotAllowedError');
  };
  undefined`;

test('words are pasted by keys without leave, and pictures come down as files', async () => {
  const { page } = served;
  await page.evaluate(CLOSED_CLIPBOARD);
  // The words come to the pointer.
  await page.mouse.move(640, 360);
  await page.evaluate(PASTE);
  await expect.poll(() => words(page).inputValue()).toBe('Written elsewhere');
  // The paste event brings its own data, so the clipboard needn't be read and no leave is asked.
  // The menu has no such event, must read it, and ends in the hint below.
  expect(await page.evaluate('asked')).toBe(0);
  await page
    .getByTestId('canvas-background')
    .click({ button: 'right', position: { x: 40, y: 90 } });
  await page.getByTestId('context-menu-item-paste').click();
  await page.getByTestId('alert').getByText('Press Ctrl+V instead').waitFor();

  await addCard(page, { x: 120, y: 120, prompt: 'A fox in the snow' });
  await page.getByTestId('node-generate-button').click();
  const picture = page.getByRole('img', { name: 'Generated' });
  await picture.waitFor();
  // Without the browser's save dialog, which a test can't operate, the picture comes as an
  // ordinary download.
  await page.evaluate('showSaveFilePicker = undefined');
  // Waiting starts before the click, or a quick download could be missed.
  const coming = page.waitForEvent('download');
  await picture.click({ button: 'right' });
  await page.getByTestId('context-menu-item-save-to-device').click();
  expect((await coming).suggestedFilename()).toMatch(/\.(png|jpg)$/);
});

test('what needs the desktop application says so, and what does not is there', async () => {
  const { page } = served;
  await page.getByTestId('account-button').click();
  await page.getByTestId('sign-out').click();
  await page.getByTestId('sign-in-google').click();
  await page.getByText('Google needs the Morlavex desktop application').waitFor();
  // Still a single page: the refusal comes in place of a sign-in window, not beside one.
  expect(page.context().pages()).toHaveLength(1);
  await signUp(page, 'cleo@example.com');
  await page.getByTestId('topbar-settings').click();
  await page.getByTestId('topbar-settings-mcp').click();
  await page.getByText('Open Morlavex desktop to manage local agent connections.').waitFor();
  await page.getByTestId('mcp-connect-close').click();
  await page.getByTestId('account-button').click();
  // Set up before the choice is made, since the answer may come before the next line runs.
  const chosen = page.waitForResponse((answer) => answer.url().endsWith('/cookie-browser'));
  await page.getByLabel('Cookie browser').selectOption('auto');
  expect((await chosen).status()).toBe(200);
  await page.keyboard.press('Escape');
});

async function placePicture(page: Page, prompt: string) {
  await addCard(page, { y: 260, prompt });
}

test('without a network the page says what did not happen, and saves once there is one', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page } = served;
  await placePicture(page, 'A wolf');
  await saved(page).waitFor();
  // The wolf is saved by now, so what follows comes from the lost network alone: the order is
  // refused and the next save fails.
  await page.context().setOffline(true);
  await page.getByTestId('node-generate-button').click();
  await page.getByTestId('node-error-report').getByText('nothing was ordered').waitFor();
  const unsaved = page.getByTestId('save-trouble').getByText("can't be reached");
  await unsaved.waitFor();
  await page.context().setOffline(false);
  // No key is pressed after the network returns. The page has to try the save again by itself.
  await saved(page).waitFor();
  await expect.poll(() => unsaved.count()).toBe(0);
});

test('while the server restarts, pictures stay, and those not seen before come by themselves', async () => {
  const { page } = served;
  await page.getByTestId('topbar-zoom').click();
  await page.getByTestId('topbar-zoom-50').click();
  await placePicture(page, 'A stork');
  await page.getByTestId('node-generate-button').click();
  const picture = page.getByRole('img', { name: 'Generated' });
  await picture.waitFor();
  await page.keyboard.press('Escape');
  // The address of the picture as shown at half size, kept to tell later whether this one or a
  // larger one is on screen.
  const small = await picture.getAttribute('src');
  const images = join(served.profile.libraryDir, 'images');
  // A copy under a new name is a real picture that the page has never loaded, so it can't have it
  // at hand once the library is shut off.
  copyFileSync(
    join(images, readdirSync(images).find((name) => name.endsWith('.png'))!),
    join(images, 'other.png'),
  );

  // Refuses the connection for library files only, as a stopped server would, and leaves the rest
  // of the page working.
  await page.route('**/library/**', (route) => route.abort('connectionrefused'));
  const other = makeNode('other', 'Image', {
    status: 'success',
    resultUrl: '/library/images/other.png',
  });
  await page.evaluate(paste('text/html', buildCanvasClipboardHtml([other], '')));
  const lost = page.getByTestId('node-picture-lost');
  await lost.getByText('comes back as soon as Morlavex can be reached').waitFor();
  await page.getByTestId('topbar-zoom').click();
  await page.getByTestId('topbar-zoom-125').click();
  // At 125 percent a preview of width 1024 is wanted but can't be fetched. The small one must stay
  // in view meanwhile instead of an empty frame.
  await page.locator(`[src="${small}"][data-canvas-preview-width="1024"]`).waitFor();
  // Only the picture not seen before counts as lost. The stork, still shown small, doesn't.
  expect(await lost.count()).toBe(1);
  await page.unroute('**/library/**');
  await lost.waitFor({ state: 'detached' });
  // Once files come through again, the small picture gives way to the larger one without any
  // click.
  await page.locator(`[src="${small}"]`).waitFor({ state: 'detached' });
});

async function connect(page: Page, provider: string, key: string) {
  await page.keyboard.press('Control+,');
  await page.getByTestId(`api-provider-key-${provider}`).fill(key);
  // The browser would offer to save the key in place of the account's password.
  expect(await page.locator('input[type="password"]').count()).toBe(0);
  await page.keyboard.press('Enter');
  // The delete button appears when there is a key to delete, so closing the dialog waits for the
  // key to be taken.
  await page.getByTestId(`api-provider-delete-${provider}`).waitFor();
  await page.getByTestId('api-provider-close').click();
}

test('eight running orders with own keys outlast their tab, and keep neither saving nor the next one waiting', async () => {
  const { page } = served;
  await connect(page, 'google', 'google-own-secret-4321');
  const order = 'POST /gemini/v1beta/interactions';
  // Ten minutes is far longer than the test waits, so the eight orders are surely still running
  // when the tab closes.
  await providers.addFault(order, { delayMs: 10 * 60_000, times: 8 });
  const fields = { prompt: 'A fox', imageModel: 'gemini-flash', variationCount: 4 } as const;
  // Two nodes with four variations each make the eight orders. The second lies 500 to the right,
  // so the cards don't share one place.
  const foxes = ['a', 'b'].map((id, index) => makeNode(id, 'Image', { ...fields, x: index * 500 }));
  await page.evaluate(paste('text/html', buildCanvasClipboardHtml(foxes, '')));
  await page.getByTestId('canvas-node').nth(1).waitFor();
  await generateAll(page);
  await expect.poll(() => providers.requests(order)).toHaveLength(8);

  await page.evaluate(PASTE);
  await write(page, 'Written while foxes are drawn');
  // The save has to come through while all eight orders are open, so they mustn't use up the
  // connections it needs.
  await saved(page).waitFor();
  const next = await page.context().newPage();
  await next.goto('/');
  await next.getByText('Morlavex is open in another tab.').waitFor();
  // These words are not saved by hand. The next tab must get them although the first one closes at
  // once.
  await words(page).fill('The last words');
  served.page = next;
  await page.close();
  await expect.poll(() => words(next).inputValue()).toBe('The last words');
  // The second loader shows that both nodes are still seen as running in the new tab, not as
  // failed.
  await next.getByTestId('generation-loader').nth(1).waitFor();
  await providers.reset();
  // Two pictures, one for each node, although each node ordered four.
  await expect.poll(() => next.getByRole('img', { name: 'Generated' }).count()).toBe(2);
});

test('an order that is cancelled while its large picture goes up is not placed', async () => {
  const { page, profile } = served;
  const [width, height] = [1200, 900];
  // Random pixels hardly compress, so the PNG stays near its raw 1200 × 900 × 3 = 3,240,000 bytes,
  // large enough for its upload to be caught halfway.
  const noise = sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } });
  await noise.png().toFile(join(profile.libraryDir, 'images/noise.png'));
  const photo = { status: 'success', resultUrl: '/library/images/noise.png' } as const;
  const order = { prompt: 'As a painting', imageModel: MORLAVEX_IMAGE_LITE_MODEL.id };
  const nodes = [
    makeNode('photo', 'Image', photo),
    makeNode('edit', 'Image', { x: 500, parentIds: ['photo'], ...order }),
  ];
  await page.evaluate(paste('text/html', buildCanvasClipboardHtml(nodes, '')));
  const card = page.getByTestId('canvas-node').nth(1);
  await card.getByTestId('canvas-node-card').click();
  const generate = page.getByTestId('node-generate-button');
  const edits = () => submissions(profile, 'As a painting');
  await generate.click();
  await card.getByRole('img', { name: 'Generated' }).waitFor();
  // The first run goes through at full speed. It shows that the order works, so the unchanged
  // count at the end can only come from the cancelling.
  expect(await edits()).toBe(1);

  const network = await page.context().newCDPSession(page);
  const throttle = (uploadThroughput: number) =>
    network.send('Network.emulateNetworkConditions', {
      offline: false,
      latency: 0,
      downloadThroughput: -1,
      uploadThroughput,
    });
  // 100,000 bytes a second stretch the three million over about half a minute, which leaves time
  // to press cancel.
  await throttle(100_000);
  await generate.click();
  await page.getByTestId('generation-loader').getByText('Uploading').waitFor();
  await page.getByTestId('generation-cancel').click();
  // A throughput of -1 lifts the limit, so a wrongly placed order would no longer be held back by
  // it.
  await throttle(-1);
  await generate.waitFor();
  expect(await edits()).toBe(1);
});

test('an order with an own key outlasts its connection, and goes out once', async () => {
  const { page } = served;
  await connect(page, 'fal', 'sk-own-secret-4321');
  await placePicture(page, 'A fox in the snow');
  await page.getByTestId('node-model-picker').click();
  await page.getByTestId('model-picker-provider-fal').click();
  await page.getByTestId('model-picker-option-fal-fal-nano-banana-2').click();
  // The request does reach the server, but its answer is thrown away and the page sees a broken
  // connection. It can't tell from that whether the order was placed.
  await page.route('**/api/generate-image', async (route) => {
    await route.fetch();
    await route.abort('connectionreset');
  });
  await page.getByTestId('node-generate-button').click();
  await page.getByRole('img', { name: 'Generated' }).waitFor();
  // The picture came in spite of the lost answer, and the provider still got a single order.
  expect(await providers.requests('POST /fal/queue/*endpoint')).toHaveLength(1);
  const logged = await page.evaluate(() => localStorage.getItem('morlavex.api.logs.v1'));
  // The page's own log must hold the order once as well, not a second time for the broken
  // connection.
  expect(logged?.match(/"model":"fal-nano-banana-2"/g)).toHaveLength(1);
});
