import type { Page } from 'playwright-core';
import { createServer } from 'vite';
import { expect, onTestFinished, test } from 'vitest';
import { createProfile, signUp, startApplication } from './kit/application.ts';
import { launchBrowser } from './kit/browser.ts';

/** Everything the page's content policy has refused so far. */
function refusalsIn(page: Page) {
  const refusals: string[] = [];
  page.on('console', (message) => {
    if (message.text().includes('Content Security Policy')) refusals.push(message.text());
  });
  return refusals;
}

/** How a picture or an answer from the address gets on. */
const load = (page: Page, url: string) =>
  page.evaluate<string>(`new Promise((done) => {
    const refuse = () => done('refused');
    document.addEventListener('securitypolicyviolation', refuse, { once: true });
    const finish = (outcome) => setTimeout(() => {
      document.removeEventListener('securitypolicyviolation', refuse);
      done(outcome);
    }, 300);
    const picture = new Image();
    picture.onload = () => finish('loaded');
    picture.onerror = () => finish('asked for');
    picture.src = '${url}';
  })`);

const FOREIGN = ['http://127.0.0.1:9/a.png', 'https://example.com/a.png', '//example.com/a.png'];

test('the window loads its own media and the library, and nothing that a project names', async () => {
  const profile = await createProfile();
  onTestFinished(profile.remove);
  const application = await startApplication(profile);
  onTestFinished(() => application.stop('SIGKILL'));
  const { window } = application;
  const refusals = refusalsIn(window);
  await signUp(window);
  await window.keyboard.press('n');
  expect(await load(window, 'app://page/node-library/runner.webp')).toBe('loaded');
  expect(refusals).toEqual([]);
  const files = ['file:///etc/hosts.png', 'file://server/share/a.png'];
  for (const url of [...FOREIGN, ...files])
    expect([url, await load(window, url)]).toEqual([url, 'refused']);
  const call = `fetch('https://example.com/').then(() => 'answered', () => 'failed')`;
  expect(await window.evaluate(call)).toBe('failed');
  expect(
    refusals.filter((text) => text.includes("Connecting to 'https://example.com/'")),
  ).toHaveLength(1);
});

test('the page in development lives with the same policy', async () => {
  const profile = await createProfile();
  onTestFinished(profile.remove);
  const env = Object.entries(profile.cloud.settings);
  const server = await createServer({
    logLevel: 'error',
    server: { host: '127.0.0.1', port: 0 },
    define: Object.fromEntries(
      env.map(([name, value]) => [`import.meta.env.${name}`, `"${value}"`]),
    ),
  });
  onTestFinished(() => server.close());
  await server.listen();
  const browser = await launchBrowser();
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  const refusals = refusalsIn(page);
  await page.goto(server.resolvedUrls?.local[0] ?? '');
  await signUp(page);
  expect(refusals).toEqual([]);
  expect(await load(page, '/node-library/runner.webp')).toBe('loaded');
  for (const url of FOREIGN) expect([url, await load(page, url)]).toEqual([url, 'refused']);
});
