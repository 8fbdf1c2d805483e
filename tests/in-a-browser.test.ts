import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { createAppLocals } from '../server/app-locals.ts';
import { openDatabase } from '../server/db/database.ts';
import { createGenerationJobs } from '../server/db/generation-jobs.ts';
import { createLibraryFolders } from '../server/services/library/library-dir.ts';
import { createProfile, type Profile, signUp, submissions } from './application.ts';
import { startBackend } from './backend.ts';
import { launchBrowser } from './canvas-browser.ts';

let profile: Profile;
let pageDir: string;
let browser: Browser;

beforeAll(async () => {
  profile = await createProfile();
  pageDir = join(profile.folder, 'page');
  for (const [name, value] of Object.entries(profile.cloud.settings)) vi.stubEnv(name, value);
  await build({ logLevel: 'error', build: { outDir: pageDir, emptyOutDir: true } });
  createLibraryFolders(profile.libraryDir);
  browser = await launchBrowser();
}, 120_000);

afterAll(async () => {
  await browser?.close();
  await profile?.remove();
});

/** The page as the backend serves it, without the desktop application. */
async function openPage() {
  const jobs = createGenerationJobs(openDatabase(profile.libraryDir));
  const { libraryDir, folder } = profile;
  const locals = createAppLocals({ libraryDir, configDir: join(folder, 'config') }, {});
  const { url } = await startBackend(jobs, locals, pageDir);
  const page = await browser.newPage({ reducedMotion: 'reduce' });
  onTestFinished(() => page.close());
  await page.goto(url);
  return page;
}

test('projects are kept by the backend, and the last words of a page that goes by the browser', async () => {
  const page = await openPage();
  const title = page.getByTestId('topbar-title');
  const prompt = page.getByTestId('node-prompt-input');
  await signUp(page, 'bea@example.com');
  await title.dblclick();
  await page.getByTestId('topbar-title-input').fill('Lanterns');
  await page.keyboard.press('Enter');
  await page.getByTestId('canvas-background').dblclick({ position: { x: 400, y: 260 } });
  await page.getByTestId('context-menu-item-image').click();
  await prompt.fill('A lantern on the lake');
  await page.getByTestId('topbar-projects').click();
  await page.getByTestId('projects-new').click();
  await page.getByTestId('topbar-new-save-and-new').click();
  await page.getByTestId('empty-hint').waitFor();
  const folder = join(profile.libraryDir, 'workflows');
  const files = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  expect(files.filter((file) => file.includes('A lantern on the lake'))).toHaveLength(1);

  await page.getByTestId('topbar-projects').click();
  await page.getByTestId('project-row').getByRole('button', { name: 'Lanterns' }).first().click();
  await title.getByText('Lanterns').waitFor();
  await page.getByTestId('canvas-node-card').click();
  await prompt.fill('Two lanterns');
  await page.reload();
  await page.getByTestId('canvas-node-card').click();
  expect(await prompt.inputValue()).toBe('Two lanterns');
}, 120_000);

test('a managed model draws once, however often the page is loaded anew', async () => {
  const page = await openPage();
  await signUp(page, 'cleo@example.com');
  const place = async (words: string, x: number) => {
    await page.getByTestId('canvas-background').dblclick({ position: { x, y: 260 } });
    await page.getByTestId('context-menu-item-image').click();
    await page.locator('[data-testid="node-prompt-input"]:focus').waitFor();
    await page.keyboard.type(words);
    await page.getByTestId('node-generate-button').click();
  };
  await place('A fox in the snow', 300);
  const picture = page.getByTestId('canvas-node').getByRole('img', { name: 'Generated' });
  await picture.waitFor();
  expect(readdirSync(join(profile.libraryDir, 'images')).join()).toMatch(/\.png/);

  await fetch(`${profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true }),
  });
  await place('A slow fox', 760);
  await expect.poll(() => submissions(profile, 'A slow fox')).toBe(1);
  await page.reload();
  await page.getByTestId('node-failure').getByText('may have been charged').waitFor();
  await picture.waitFor();
  expect(await submissions(profile, 'A slow fox')).toBe(1);
  expect(await submissions(profile, 'A fox in the snow')).toBe(1);
  const stored = await page.evaluate<string>('JSON.stringify({ ...localStorage })');
  expect(stored).not.toContain('sk-sandbox');
}, 120_000);

test('a tool of the image editor is paid for once, and given back when it fails', async () => {
  const page = await openPage();
  const find = (name: string) => page.getByTestId(`image-edit-${name}`);
  await signUp(page, 'dora@example.com');
  await page.getByTestId('canvas-background').dblclick({ position: { x: 400, y: 300 } });
  await page.getByTestId('context-menu-item-image').click();
  await page.getByTestId('node-prompt-input').fill('A lighthouse');
  await page.getByTestId('node-generate-button').click();
  await page.getByTestId('canvas-node').getByRole('img', { name: 'Generated' }).waitFor();
  await page.getByTestId('canvas-node').click({ button: 'right' });
  await page.getByTestId('context-menu-item-edit').click();
  await find('tool-upscale').click();
  await fetch(`${profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/edits', status: 400 }),
  });
  const released = page.waitForResponse((answer) => answer.url().endsWith('/release'));
  await find('apply-upscale').click();
  expect((await released).status()).toBe(200);
  await expect.poll(() => find('apply-upscale').isEnabled()).toBe(true);
  await find('apply-upscale').click();
  const result = () => find('upscale-upscaled').getAttribute('aria-label');
  await expect.poll(result).toMatch(/^Crisp upscale\./);
}, 120_000);

const comeBack = (page: Page) => page.evaluate('window.dispatchEvent(new Event("focus"))');

test('the page tells of a newer build once, and loads it', async () => {
  const page = await openPage();
  await signUp(page);
  await comeBack(page);
  const notice = page.getByText('New Morlavex update is ready');
  expect(await notice.count()).toBe(0);

  const startPage = join(pageDir, 'index.html');
  const built = readFileSync(startPage, 'utf8');
  const [style = ''] = /index-[\w-]+\.css/.exec(built) ?? [];
  const stylesheet = readFileSync(join(pageDir, 'assets', style));
  writeFileSync(join(pageDir, 'assets/index-newer.css'), stylesheet);
  writeFileSync(startPage, built.replace(style, 'index-newer.css'));
  await expect
    .poll(async () => {
      await comeBack(page);
      return notice.count();
    })
    .toBe(1);
  await page.getByTestId('restart-now').click();
  await page.locator('link[href*=index-newer]').waitFor({ state: 'attached' });
  await page.getByTestId('canvas').waitFor();
  expect(await notice.count()).toBe(0);
}, 120_000);
