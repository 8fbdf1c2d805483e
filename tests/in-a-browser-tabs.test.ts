import { readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test, vi } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { submissions } from './kit/application.ts';
import { serveBrowserPage } from './kit/browser-page.ts';
import { removeBlur } from './kit/plain-drawing.ts';

const { served } = serveBrowserPage();

const words = (page: Page) => page.getByTestId('text-node-input');
const saved = (page: Page) => page.getByTestId('topbar-save-state').getByText('Saved');
const picture = (page: Page) => page.getByRole('img', { name: 'Generated' });
const title = (page: Page) => page.getByTestId('topbar-title').innerText();

/** The address to which a tab sends its orders for pictures. */
const DRAWING = '**/v1/images/generations';

const PASTE = `{
  const clipboardData = new DataTransfer();
  clipboardData.setData('text/plain', 'Written elsewhere');
  document.body.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true }));
}`;

/** Tells a page that it came to the front, because the test's browser doesn't send this event. */
const comeToFront = (page: Page) => page.evaluate('window.dispatchEvent(new Event("focus"))');

/** Duplicates a tab as browsers do, including a copy of its session storage. */
async function duplicate(page: Page) {
  const opened = page.waitForEvent('popup');
  await page.evaluate('void window.open(location.href)');
  const copy = await opened;
  await copy.locator('[data-testid="canvas"][aria-busy="false"]').waitFor();
  await removeBlur(copy);
  return copy;
}

async function rename(page: Page, name: string) {
  await page.getByTestId('topbar-title').dblclick();
  await page.getByTestId('topbar-title-input').fill(name);
  await page.keyboard.press('Enter');
  await saved(page).waitFor();
}

/** Holds a tab's requests to this address back until the returned function is called. */
async function holdBack(page: Page, address: string) {
  const { promise, resolve } = Promise.withResolvers<void>();
  await page.route(address, async (route) => {
    await promise;
    await route.continue();
  });
  return resolve;
}

/** The contents of the project files. */
function projects() {
  const folder = join(served.profile.libraryDir, 'workflows');
  return readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
}

/** Replaces the editor's script by one with another name, as a new build does. */
function installNewerBuild() {
  const assets = join(served.pageDir, 'assets');
  for (const name of readdirSync(assets).filter((file) => /^ImageEditModal.*js$/.test(file))) {
    renameSync(join(assets, name), join(assets, 'ImageEditModal-newer.js'));
    const list = join(served.pageDir, 'build-files.json');
    writeFileSync(list, readFileSync(list, 'utf8').replaceAll(name, 'ImageEditModal-newer.js'));
  }
}

const FILL_STORAGE = `
  for (let size = 1 << 20; size >= 1; size >>= 1) {
    try {
      for (;;) localStorage.setItem('filling ' + Math.random(), 'x'.repeat(size));
    } catch {}
  }`;
const EMPTY_STORAGE = `
  for (const key of Object.keys(localStorage)) {
    if (key.startsWith('filling')) localStorage.removeItem(key);
  }`;

/**
 * Lets a tab fail to save while its session storage says so, also after a reload. A request that is held
 * back outside the page can still get through when the page is reloaded.
 */
const FAIL_TO_SAVE = `{
  const { fetch } = window;
  window.fetch = (address, request) =>
    address === '/api/workflows' && sessionStorage.getItem('fails-to-save')
      ? Promise.reject(new TypeError('Failed to fetch'))
      : fetch(address, request);
}`;

test('two tabs lose no word, order nothing twice, and each opens its own project again', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { page } = served;
  await page.evaluate(PASTE);
  await words(page).fill('A lantern');
  await rename(page, 'Lanterns');

  // Both tabs have changes and can't save them.
  const copy = await duplicate(page);
  await expect.poll(() => words(copy).inputValue()).toBe('A lantern');
  await page.context().addInitScript(FAIL_TO_SAVE);
  for (const tab of [page, copy]) {
    await tab.evaluate(`${FAIL_TO_SAVE} sessionStorage.setItem('fails-to-save', 'yes');`);
  }
  const letSave = (tab: Page) => tab.evaluate("sessionStorage.removeItem('fails-to-save')");
  await words(page).fill('My lantern');
  await words(copy).fill('Your lantern');
  for (const [tab, text] of [
    [page, 'My lantern'],
    [copy, 'Your lantern'],
  ] as const) {
    await tab.getByText('Edited', { exact: true }).waitFor();
    await tab.reload();
    await expect.poll(() => words(tab).inputValue()).toBe(text);
  }
  await letSave(page);
  await words(page).press('Control+s');
  await saved(page).waitFor();
  await letSave(copy);
  await words(copy).press('Control+s');
  await copy.getByTestId('save-trouble-copy').click();
  await saved(copy).waitFor();
  for (const text of ['My lantern', 'Your lantern']) {
    expect(projects().filter((file) => file.includes(text))).toHaveLength(1);
  }

  // After the copy was saved, each tab has another project.
  await page.reload();
  await expect.poll(() => title(page)).toBe('Lanterns');
  await copy.reload();
  await expect.poll(() => title(copy)).toBe('Lanterns (copy)');
  await copy.close();

  // A tab shows the results of the other before it orders something itself.
  await addCard(page, { x: 860, y: 90, prompt: 'A heron' });
  await saved(page).waitFor();
  const second = await duplicate(page);
  await page.getByTestId('node-generate-button').click();
  await picture(second).waitFor();
  await saved(page).waitFor();
  await comeToFront(second);
  expect(await submissions(served.profile, 'A heron')).toBe(1);

  // The server gets a newer build while the page still runs the old one.
  installNewerBuild();
  await picture(second).click({ button: 'right' });
  await second.getByTestId('context-menu-item-edit').click();
  await second.getByTestId('image-edit-cancel').click();
  await second.getByTestId('image-edit-cancel-discard').click();

  // With a full storage, orders are refused because they can't be recorded, but the prompt is still
  // saved.
  await second.evaluate(FILL_STORAGE);
  await addCard(second, { x: 90, y: 90, prompt: 'A crane' });
  await second.getByTestId('node-generate-button').click();
  await second.getByTestId('node-error-report').getByText('no room left').waitFor();
  expect(await submissions(served.profile, 'A crane')).toBe(0);
  await expect.poll(() => projects().filter((file) => file.includes('A crane')).length).toBe(1);
  await comeToFront(page);
  await expect.poll(() => page.getByTestId('canvas-node-card').count()).toBe(3);
  await page.evaluate(EMPTY_STORAGE);
});

test('what one tab is still making is not ordered by another', async () => {
  const { page } = served;
  await addCard(page, { y: 260, prompt: 'A slow heron' });
  await saved(page).waitFor();
  const second = await duplicate(page);
  await second.getByTestId('canvas-node-card').click();
  const draw = await holdBack(page, DRAWING);
  await page.getByTestId('node-generate-button').click();
  await page.getByTestId('generation-loader').getByText('Generating').waitFor();
  // The button goes by itself as soon as this tab hears of the order.
  await second.evaluate(`document.querySelector('[data-testid="node-generate-button"]')?.click()`);
  await second.getByTestId('generation-loader').waitFor();
  draw();
  await picture(page).waitFor();
  await picture(second).waitFor();
  expect(await submissions(served.profile, 'A slow heron')).toBe(1);
});

test('each tab keeps its own waiting orders, and takes over those of a closed one', async () => {
  const { page } = served;
  const prompts = ['A patient heron', 'A patient crane'];
  for (const [place, prompt] of prompts.entries()) {
    const position = { x: 300 + 500 * place, y: 200 };
    await addCard(page, { ...position, prompt });
    await page.keyboard.press('Escape');
  }
  await saved(page).waitFor();
  const second = await duplicate(page);
  const card = (tab: Page, place: number) => tab.getByTestId('canvas-node').nth(place);
  const waiting = (tab: Page, place: number) =>
    card(tab, place).getByText('Queued', { exact: true }).first().isVisible();
  const queue = (tab: Page, place: number) =>
    card(tab, place).getByTestId('node-queue-button').click();

  await queue(page, 0);
  await queue(second, 1);
  await expect.poll(() => waiting(page, 0)).toBe(true);
  await expect.poll(() => waiting(second, 1)).toBe(true);
  for (const tab of [page, second]) {
    await tab.reload();
    await card(tab, 1).waitFor();
  }
  await expect.poll(() => waiting(page, 0)).toBe(true);
  await expect.poll(() => waiting(second, 1)).toBe(true);
  expect([await waiting(page, 1), await waiting(second, 0)]).toEqual([false, false]);

  served.page = second;
  await page.close();
  const waitsHere = async () => {
    await comeToFront(second);
    return waiting(second, 0);
  };
  await expect.poll(waitsHere).toBe(true);
  await second.getByTestId('queue-history-button').click();
  await second.getByTestId('queue-generate-button').click();
  await expect.poll(() => picture(second).count()).toBe(2);
  for (const prompt of prompts) expect(await submissions(served.profile, prompt)).toBe(1);
});

test('a picture that is being made outlasts what another tab saves meanwhile', async () => {
  const { page } = served;
  await addCard(page, { y: 260, prompt: 'A calm heron' });
  await saved(page).waitFor();
  const second = await duplicate(page);
  const draw = await holdBack(page, DRAWING);
  const save = await holdBack(page, '**/api/workflows');
  await page.getByTestId('node-generate-button').click();
  await page.getByTestId('generation-loader').waitFor();
  // Both tabs have changes, and the other one saves first.
  await rename(second, 'Herons');
  await expect.poll(() => projects().filter((file) => file.includes('Herons')).length).toBe(1);
  save();
  await expect.poll(() => title(page)).toBe('Herons');
  await page.getByTestId('generation-loader').waitFor();
  draw();
  await picture(page).waitFor();
  await picture(second).waitFor();
  expect(await page.getByTestId('save-trouble').count()).toBe(0);
  expect(await submissions(served.profile, 'A calm heron')).toBe(1);
});

test('who wants to load a newer build and then stays for a picture goes on working', async () => {
  const { page } = served;
  await fetch(`${served.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true }),
  });
  await addCard(page, { y: 260, prompt: 'A slow fox' });
  await page.getByTestId('node-generate-button').click();
  await expect.poll(() => submissions(served.profile, 'A slow fox')).toBe(1);
  const startPage = join(served.pageDir, 'index.html');
  const built = readFileSync(startPage, 'utf8');
  writeFileSync(startPage, built.replace(/index-[\w-]+\.css/, 'index-newer.css'));
  await comeToFront(page);
  const isAnswered = page.waitForEvent('dialog').then((question) => question.dismiss());
  await page.getByTestId('restart-now').click();
  await isAnswered;
  await page.getByTestId('loading-screen').waitFor({ state: 'detached' });
  await addCard(page, { x: 1000, y: 160 });
  await expect.poll(() => page.getByTestId('canvas-node-card').count()).toBe(2);
  expect(await submissions(served.profile, 'A slow fox')).toBe(1);
});
