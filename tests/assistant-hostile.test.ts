import { expect, test } from 'vitest';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isSignedIn: true });

test('an answer without measure is shown as it was written, and the window stays quick', async () => {
  const { window } = running.application;
  await window.getByTestId('ask-morly-button').click();
  await window.getByTestId('new-agent-prompt-input').fill('sandbox:overgrown');
  await window.getByTestId('new-agent-send-button').click();
  await window.getByTestId('new-agent-agree').click();
  const end = window.getByRole('log').locator('strong', { hasText: 'end' });
  await end.waitFor();
  // Drawing any of it as meant would take seconds; so would one more word after it.
  const begin = Date.now();
  await window.getByTestId('new-agent-prompt-input').fill('And now?');
  expect(Date.now() - begin).toBeLessThan(2000);
  await window.getByTestId('new-agent-new-conversation-button').click();
  await end.waitFor({ state: 'detached' });
}, 120_000);

test('an answer loads no address, runs no script and opens no file', async () => {
  const { window } = running.application;
  const pages = () => window.context().pages();
  const loaded: string[] = [];
  window.on('request', (request) => loaded.push(request.url()));
  window.on('framenavigated', (frame) => loaded.push(frame.url()));

  await window.getByTestId('ask-morly-button').click();
  await window.getByTestId('new-agent-prompt-input').fill('sandbox:hostile');
  await window.getByTestId('new-agent-send-button').click();
  await window.getByTestId('new-agent-agree').click();
  const log = window.getByRole('log');
  await log.getByText('That was all.').waitFor();
  await window.getByTestId('new-agent-send-button').waitFor();

  // Formulas are drawn by a part of the window that comes when it is needed.
  await expect.poll(() => log.locator('.katex').count()).toBe(3);

  // Whatever looks as if it could be pressed is pressed, in each of the ways in which links open.
  const links = log.locator('a, area, iframe, form, [onclick], [href]');
  await expect.poll(() => links.allInnerTexts()).toEqual(['A web page']);
  for (const words of ['A script', 'A page', 'A file', 'The library', 'An application']) {
    for (const button of ['left', 'middle'] as const) {
      await log.getByText(words, { exact: true }).click({ button });
    }
  }
  expect(pages()).toHaveLength(1);
  const outside = window.context().waitForEvent('page');
  await links.click();
  await outside;

  expect(await window.evaluate('globalThis.isFooled')).toBeUndefined();
  expect(loaded.filter((url) => /hostile|passwd|missing|customToken/.test(url))).toEqual([]);
  expect(window.url()).toContain('/dist/index.html');
  await window.getByTestId('canvas').waitFor();
}, 120_000);
