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

/** Builds the page for browsers, and serves it with the backend, without the desktop application. */
export function serveBrowserPage() {
  const served = {} as { profile: Profile; pageDir: string };
  let browser: Browser;

  beforeAll(async () => {
    const profile = await createProfile();
    const pageDir = join(profile.folder, 'page');
    Object.assign(served, { profile, pageDir });
    for (const [name, value] of Object.entries(profile.cloud.settings)) vi.stubEnv(name, value);
    await build({ logLevel: 'error', build: { outDir: pageDir, emptyOutDir: true } });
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
