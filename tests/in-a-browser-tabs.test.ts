/*
 * Plays through what can happen to a page in a browser tab: a second tab, a newer build on the
 * disk, a full storage and a reload that is called off. The tests change the served files and the
 * page's own globals, then check the words on screen, the project files and the count of submitted
 * orders. `served` holds the current page and the folders, and a test that closes its page puts
 * another in its place first.
 */
import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { submissions } from './kit/application.ts';
import { serveBrowserPage } from './kit/browser-page.ts';

const { served } = serveBrowserPage();

const words = (page: Page) => page.getByTestId('text-node-input');
const picture = (page: Page) => page.getByRole('img', { name: 'Generated' });

const PASTE = `{
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', 'Written elsewhere');
  document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
}`;

/** Tells a page that it came to the front, because the test's browser doesn't send this event. */
const comeToFront = (page: Page) => page.evaluate('window.dispatchEvent(new Event("focus"))');

/** The contents of the project files. */
function projects() {
  // Read from the disk afresh at each call, so that a poll sees a save as soon as it is written.
  const folder = join(served.profile.libraryDir, 'workflows');
  return readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
}

/** Replaces the editor's script by one with another name, as a new build does. */
function installNewerBuild() {
  const assets = join(served.pageDir, 'assets');
  for (const name of readdirSync(assets).filter((file) => /^ImageEditModal.*js$/.test(file))) {
    renameSync(join(assets, name), join(assets, 'ImageEditModal-newer.js'));
    const list = join(served.pageDir, 'build-files.json');
    // The list of build files has to name the new file too, or it would point to one that no
    // longer exists.
    writeFileSync(list, readFileSync(list, 'utf8').replaceAll(name, 'ImageEditModal-newer.js'));
  }
}

/**
 * Starts with pieces of 1,048,576 characters and halves them down to 1. The inner loop ends only
 * when `setItem` throws, and the next smaller size then fills what is left. Random keys make each
 * write add an entry instead of replacing one.
 */
const FILL_STORAGE = `
  for (let size = 1 << 20; size >= 1; size >>= 1) {
    try {
      for (;;) localStorage.setItem('filling ' + Math.random(), 'x'.repeat(size));
    } catch {}
  }`;
/**
 * `Object.keys` gives a finished list, so removing entries doesn't disturb the loop. Only the
 * filling goes, and what the page stored itself stays.
 */
const EMPTY_STORAGE = `
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith('filling')) localStorage.removeItem(key);
  }`;

/** The test's browser shows all of its tabs at once. */
const HIDE = "Object.defineProperty(document, 'hidden', { value: true, configurable: true })";
/**
 * Deleting the page's own property uncovers the browser's real one again. The event must be sent
 * by hand, since no real change of visibility happened.
 */
const SHOW = "delete document.hidden; document.dispatchEvent(new Event('visibilitychange'))";

test('a second tab waits for the first one, and goes on with its last words', async () => {
  const { page } = served;
  await page.evaluate(PASTE);
  await words(page).fill('A lantern');
  const second = await page.context().newPage();
  await second.goto('/');
  const notice = second.getByTestId('other-tab-notice');
  await notice.getByText('Morlavex is open in another tab.').waitFor();
  await notice.getByText('Close that one to go on here.').waitFor();

  // Whoever loads the first tab again keeps it, since nobody looks at the second one.
  await second.evaluate(HIDE);
  await page.reload();
  await expect.poll(() => words(page).inputValue()).toBe('A lantern');
  await notice.waitFor();
  await second.evaluate(SHOW);
  await words(page).fill('Two lanterns');
  // Set before the first tab closes, so that `served.page` doesn't point to a closed page.
  served.page = second;
  await page.close();
  await expect.poll(() => words(second).inputValue()).toBe('Two lanterns');
});

test('a page that runs on after a newer build was installed, or with a full storage, loses nothing', async () => {
  const { page } = served;
  await addCard(page, { x: 860, y: 90, prompt: 'A heron' });
  await page.getByTestId('node-generate-button').click();
  await picture(page).waitFor();
  // The page has been loaded by now and still knows the editor's script by its old name when the
  // editor is opened below.
  installNewerBuild();
  await picture(page).click({ button: 'right' });
  await page.getByTestId('context-menu-item-edit').click();
  await page.getByTestId('image-edit-cancel').click();
  await page.getByTestId('image-edit-cancel-discard').click();

  // Orders are refused because they can't be recorded, but the prompt is still saved.
  await page.evaluate(FILL_STORAGE);
  // More words than fit into the room that finished orders leave.
  await addCard(page, { x: 90, y: 90, prompt: `A crane ${'by the lake '.repeat(400)}` });
  await page.getByTestId('node-generate-button').click();
  await page.getByTestId('node-error-report').getByText('no room left').waitFor();
  // Refused means that nothing reached the gateway, while the project file with the crane is
  // written all the same.
  expect(await submissions(served.profile, 'A crane')).toBe(0);
  await expect.poll(() => projects().filter((file) => file.includes('A crane')).length).toBe(1);
  await page.evaluate(EMPTY_STORAGE);
});

test('who wants to load a newer build and then stays for a picture goes on working', async () => {
  const { page } = served;
  // The stalled answer keeps the order running, so there is still a picture to stay for when the
  // reload is asked for.
  await fetch(`${served.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true }),
  });
  await addCard(page, { y: 260, prompt: 'A slow fox' });
  await page.getByTestId('node-generate-button').click();
  await expect.poll(() => submissions(served.profile, 'A slow fox')).toBe(1);
  const startPage = join(served.pageDir, 'index.html');
  const built = readFileSync(startPage, 'utf8');
  // A changed stylesheet name in the start page is enough to pass for a newer build. The page
  // learns of it on coming to the front.
  writeFileSync(startPage, built.replace(/index-[\w-]+\.css/, 'index-newer.css'));
  await comeToFront(page);
  // Listens before the click, because the question comes up during it. Dismissing it means staying
  // on the page.
  const isAnswered = page.waitForEvent('dialog').then((question) => question.dismiss());
  await page.getByTestId('restart-now').click();
  await isAnswered;
  await page.getByTestId('loading-screen').waitFor({ state: 'detached' });
  await addCard(page, { x: 1000, y: 160 });
  await expect.poll(() => page.getByTestId('canvas-node-card').count()).toBe(2);
  // Still one: staying must not send the running order a second time.
  expect(await submissions(served.profile, 'A slow fox')).toBe(1);
});
