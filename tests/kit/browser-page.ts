import { cpSync } from 'node:fs';
import { join } from 'node:path';
import type { Browser, Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { createAppLocals } from '../../server/app-locals.ts';
import { openDatabase } from '../../server/db/database.ts';
import { createGenerationJobs } from '../../server/db/generation-jobs.ts';
import { createLibraryFolders } from '../../server/services/library/library-dir.ts';
import { createProfile, type Profile, signUp } from './application.ts';
import { serveBackend } from './backend.ts';
import { launchBrowser } from './browser.ts';
import { openNewCanvas } from './new-canvas.ts';
import { removeBlur } from './plain-drawing.ts';

const BROWSER_KEY = 'k'.repeat(32);

/**
 * Serves the built page with the backend, without the desktop application. The tests of a file share an
 * account and the tab `served.page`, in which each starts with an empty canvas.
 */
export function serveBrowserPage() {
  const served = {} as { profile: Profile; pageDir: string; url: string; page: Page };
  let browser: Browser | undefined;
  let closeBackend: (() => void) | undefined;

  beforeAll(async () => {
    const profile = await createProfile();
    const { folder, libraryDir } = profile;
    const pageDir = join(folder, 'page');
    Object.assign(served, { profile, pageDir });
    // Some tests change it, as a newer build would.
    cpSync(join(import.meta.dirname, '../../dist'), pageDir, { recursive: true });
    for (const [name, value] of Object.entries(profile.cloud.settings)) vi.stubEnv(name, value);
    createLibraryFolders(libraryDir);
    const configDir = join(folder, 'config');
    vi.stubEnv('MORLAVEX_CONFIG_DIR', configDir);
    const jobs = createGenerationJobs(openDatabase(libraryDir));
    const locals = createAppLocals({ libraryDir, configDir }, {});
    const backend = await serveBackend(jobs, locals, { pageDir, browserKey: BROWSER_KEY });
    closeBackend = backend.close;
    served.url = backend.url;
    browser = await launchBrowser();
    served.page = await openPage();
    await signUp(served.page);
  });

  beforeEach(async () => {
    const { profile, page } = served;
    // The backend keeps there from which browser it may take cookies.
    vi.stubEnv('HOME', profile.folder);
    await fetch(`${profile.gateway.url}/sandbox/faults`, { method: 'DELETE' });
    for (const other of page.context().pages()) if (other !== page) await other.close();
    await page.unrouteAll();
    await openNewCanvas(page);
  });

  afterAll(async () => {
    await browser?.close();
    closeBackend?.();
    await served.profile?.remove();
  });

  /** Opens the page in a new browser profile, where nobody is signed in. */
  async function openPage() {
    const context = await browser!.newContext({ reducedMotion: 'reduce', baseURL: served.url });
    const page = await context.newPage();
    await removeBlur(page);
    await page.goto(`/?key=${BROWSER_KEY}`);
    return page;
  }

  return { served, openPage };
}
