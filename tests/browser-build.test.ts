/*
 * Builds the browser version into a temporary folder, serves it from a small local server and
 * opens it in a real browser. The tests share the folder, the server and the page. The second one
 * renames a built file and closes the server for good, so a test that needs either of them has to
 * run before it.
 */
import { globSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import express from 'express';
import type { Browser, Page } from 'playwright-core';
import { build } from 'vite';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { launchBrowser } from './kit/browser.ts';

const folder = mkdtempSync(join(tmpdir(), 'morlavex-browser-build-'));
const PASSWORD = 'secret-of-a-developer';
let server: Server;
let browser: Browser;
let page: Page;

beforeAll(async () => {
  // The build runs in this process and can only take in what is in the environment by then. Set
  // later, the password could not turn up in a script, and the first test would prove nothing.
  vi.stubEnv('APP_DEVELOPMENT_PASSWORD', PASSWORD);
  await build({ base: '/', logLevel: 'error', build: { outDir: folder, emptyOutDir: true } });
  // Only built files and the echo are served. Any other path gets Express's own 404 page and not
  // the start page.
  const site = express()
    .use(express.static(folder))
    .all('/api/echo', (_request, response) => void response.send('from the network'));
  server = createServer(site).listen(0, '127.0.0.1');
  await new Promise((done) => server.once('listening', done));
  browser = await launchBrowser();
  page = await browser.newPage();
});

afterAll(async () => {
  await browser?.close();
  server?.close();
  rmSync(folder, { recursive: true, force: true });
});

test('no built page holds the password of a developer', () => {
  const scripts = globSync(join(folder, '**/*.js')).map((file) => readFileSync(file, 'utf8'));
  // Without any scripts, the next check would pass on an empty list.
  expect(scripts.length).toBeGreaterThan(0);
  expect(scripts.filter((script) => script.includes(PASSWORD))).toEqual([]);
});

const waitForSignIn = () => page.getByRole('heading', { name: 'account' }).waitFor();
const answerOf = (path: string) =>
  page.evaluate(`fetch('${path}').then((answer) => answer.text(), () => 'failed')`);

/** Replaces the entry script, as each new build does. Answers the older one's name. */
function installNewerBuild() {
  const startPage = join(folder, 'index.html');
  const [older = ''] = /index-[\w-]+\.js/.exec(readFileSync(startPage, 'utf8')) ?? [];
  // With the file renamed, the server no longer has it under the older name, so whoever still gets
  // that name gets it from the browser's cache. The two files that mention it are changed to
  // match.
  renameSync(join(folder, 'assets', older), join(folder, 'assets/index-newer.js'));
  for (const file of [startPage, join(folder, 'build-files.json')]) {
    writeFileSync(file, readFileSync(file, 'utf8').replaceAll(older, 'index-newer.js'));
  }
  return older;
}

test('the browser build opens offline at any address, and keeps no answers of the backend', async () => {
  const site = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  await page.goto(site);
  // The first load happened without the service worker. Once it is ready, the reload goes through
  // it.
  await page.evaluate('navigator.serviceWorker.ready');
  await page.reload();
  await waitForSignIn();
  expect(await answerOf('/api/echo')).toBe('from the network');
  expect(await answerOf('/missing')).toContain('Cannot GET');

  const older = installNewerBuild();
  await page.reload();
  const keptPage = `caches.match('/index.html').then((answer) => answer.text())`;
  // The worker may still answer this reload from the older build and fetch the newer one
  // meanwhile, so the kept page is polled.
  await expect.poll(() => page.evaluate(keptPage)).toContain('index-newer.js');
  // A tab that is still open with the older build needs its files.
  expect(await answerOf(`/assets/${older}`)).toContain('import');
  server.close();
  // close only refuses new connections. One that the browser has kept open could still bring
  // answers, so those are cut too.
  server.closeAllConnections();
  await page.goto(`${site}/some/project`);
  await waitForSignIn();
  // The address was never visited and the server is gone, so the page comes from what was kept,
  // and it has to be the newer build.
  expect(await page.locator('script[src*=index-newer]').count()).toBe(1);
  expect(await answerOf('/api/echo')).toBe('failed');
  expect(await answerOf('/missing')).toBe('failed');
});
