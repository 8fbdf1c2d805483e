import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createAppLocals } from '../server/app-locals.ts';
import { openDatabase } from '../server/db/database.ts';
import { createGenerationJobs } from '../server/db/generation-jobs.ts';
import { createLibraryFolders } from '../server/services/library/library-dir.ts';
import { createProfile, type Profile, signUp } from './application.ts';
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
  await page.goto(url);
  return page;
}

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
});
