import { cpSync, globSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, onTestFinished, vi } from 'vitest';
import { createAppLocals } from '../../server/app-locals.ts';
import { openDatabase } from '../../server/db/database.ts';
import { createGenerationJobs } from '../../server/db/generation-jobs.ts';
import { createLibraryFolders } from '../../server/services/library/library-dir.ts';
import { createProfile, type Profile } from './application.ts';
import { startBackend } from './backend.ts';
import { launchBrowser } from './canvas-browser.ts';
import { makeOnce } from './run-folder.ts';

const placeholder = (name: string) => `http://${name.toLowerCase().replaceAll('_', '-')}.invalid`;

/** Builds the page for browsers, with placeholders for the settings, which differ for each test. */
async function buildPage(outDir: string, settings: Record<string, string>) {
  for (const name of Object.keys(settings)) vi.stubEnv(name, placeholder(name));
  await build({ logLevel: 'error', build: { outDir } });
}

function insertSettings(pageDir: string, settings: Record<string, string>) {
  for (const file of globSync(join(pageDir, '**/*.{html,js}'))) {
    let text = readFileSync(file, 'utf8');
    for (const [name, value] of Object.entries(settings)) {
      text = text.replaceAll(placeholder(name), value);
    }
    writeFileSync(file, text);
  }
}

/** Builds the page for browsers, and serves it with the backend, without the desktop application. */
export function serveBrowserPage() {
  const served = {} as { profile: Profile; pageDir: string };
  let browser: Browser;

  beforeAll(async () => {
    const profile = await createProfile();
    const pageDir = join(profile.folder, 'page');
    Object.assign(served, { profile, pageDir });
    const { settings } = profile.cloud;
    const built = await makeOnce('browser-page', (outDir) => buildPage(outDir, settings));
    cpSync(built, pageDir, { recursive: true });
    insertSettings(pageDir, settings);
    for (const [name, value] of Object.entries(settings)) vi.stubEnv(name, value);
    createLibraryFolders(profile.libraryDir);
    browser = await launchBrowser();
  }, 120_000);

  afterAll(async () => {
    await browser?.close();
    await served.profile?.remove();
  });

  /** Opens the page in a new browser profile. */
  async function openPage() {
    const { libraryDir, folder } = served.profile;
    const jobs = createGenerationJobs(openDatabase(libraryDir));
    const locals = createAppLocals({ libraryDir, configDir: join(folder, 'config') }, {});
    const browserKey = 'k'.repeat(32);
    const { url } = await startBackend(jobs, locals, { pageDir: served.pageDir, browserKey });
    const context = await browser.newContext({ reducedMotion: 'reduce', baseURL: url });
    onTestFinished(() => context.close());
    const page = await context.newPage();
    await page.goto(`/?key=${browserKey}`);
    return page;
  }

  return { served, openPage };
}
