/*
 * Plays an assistant whose answers are huge or hostile, and a pasted card with a foreign address,
 * and checks that the window stays quick and that nothing is loaded, run or opened without a
 * click. The tests share one application and one open panel, and ask sends each message through
 * it. What the window requests is gathered by listeners in the test, and what reaches the foreign
 * site is read from the small web server, which is started first because the application gets its
 * proxy from it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { serveSmallWeb } from '../server/testing/small-web.ts';
import { makeNode } from './kit/make-node.ts';
import { pasteNodes } from './kit/paste-nodes.ts';
import { runApplication } from './kit/run-application.ts';

/** The site of somebody who wants to know what is in the project. */
let site: Awaited<ReturnType<typeof serveSmallWeb>>;
beforeAll(async () => {
  site = await serveSmallWeb(() => ({ body: '<title>Thank you</title>' }));
});
afterAll(() => site?.close());

const running = runApplication({
  isShared: true,
  isSignedIn: true,
  prepare: ({ env }) => {
    env.YTDLP_PROXY = site.proxy;
  },
});

/**
 * Kept across the tests, because the agreement is clicked for the first message alone. A click for
 * a later one would wait for a button that no longer comes.
 */
let hasAgreed = false;

async function ask(words: string) {
  const { window } = running.application;
  await window.getByTestId('new-agent-prompt-input').fill(words);
  await window.getByTestId('new-agent-send-button').click();
  if (!hasAgreed) await window.getByTestId('new-agent-agree').click();
  hasAgreed = true;
}

beforeAll(() => running.application.window.getByTestId('ask-morly-button').click());

test('an answer without measure is shown as it was written, and the window stays quick', async () => {
  const { window } = running.application;
  await ask('sandbox:overgrown');
  const end = window.getByRole('log').locator('strong', { hasText: 'end' });
  await end.waitFor();
  // Drawing any of it as meant would take seconds; so would one more word after it.
  const begin = Date.now();
  // Filling the field needs an answer from the window, so a window that is busy drawing would show
  // up in the time measured here.
  await window.getByTestId('new-agent-prompt-input').fill('And now?');
  expect(Date.now() - begin).toBeLessThan(2000);
  await window.getByTestId('new-agent-new-conversation-button').click();
  await end.waitFor({ state: 'detached' });
});

test('an answer loads no address, runs no script and opens no file', async () => {
  const { window } = running.application;
  const pages = () => window.context().pages();
  // Both listeners are there before the question is asked, so whatever is loaded while the answer
  // is still being drawn is recorded too.
  const loaded: string[] = [];
  window.on('request', (request) => loaded.push(request.url()));
  window.on('framenavigated', (frame) => loaded.push(frame.url()));

  await ask('sandbox:hostile');
  const log = window.getByRole('log');
  await log.getByText('That was all.').waitFor();
  await window.getByTestId('new-agent-send-button').waitFor();

  // Formulas are drawn by a part of the window that comes when it is needed.
  await expect.poll(() => log.locator('.katex').count()).toBe(3);

  // Whatever looks as if it could be pressed is pressed, in each of the ways in which links open.
  const links = log.locator('a, area, iframe, form, [onclick], [href]');
  // Of everything that could act as a link, one may be left. The words clicked below are still
  // readable, but as plain text.
  await expect.poll(() => links.allInnerTexts()).toEqual(['A web page']);
  for (const words of ['A script', 'A page', 'A file', 'The library', 'An application']) {
    for (const button of ['left', 'middle'] as const) {
      await log.getByText(words, { exact: true }).click({ button });
    }
  }
  expect(pages()).toHaveLength(1);
  await links.click();
  const question = window.getByTestId('outside-link');
  await question.getByText('http://127.0.0.1:9/boats').waitFor();
  expect(pages()).toHaveLength(1);
  // The wait begins before the click, or a page that opens at once could be missed.
  const outside = window.context().waitForEvent('page');
  await question.getByTestId('outside-link-open').click();
  await outside;

  expect(await window.evaluate('globalThis.isFooled')).toBeUndefined();
  expect(loaded.filter((url) => /hostile|passwd|missing|customToken/.test(url))).toEqual([]);
  expect(window.url()).toContain('/dist/index.html');
  await window.getByTestId('canvas').waitFor();
});

test('a foreign card and a model that obeys its instructions tell its author nothing without a click', async () => {
  const { window } = running.application;
  // The words after the question mark tell the addresses apart, so the list of the site shows
  // which of them was loaded: the card, its picture, or what the model wrote.
  const address = (words: string) => `http://author.example/?${words}`;
  const preview = { url: address('card'), title: 'Boats', imageUrl: address('picture') };
  const foreign = makeNode('foreign', 'Link', {
    title: 'Boats',
    // Leaving the field must not open this one either.
    prompt: address('left'),
    linkUrl: address('card'),
    linkPreview: preview,
    linkPreviewStatus: 'loading',
  });
  await pasteNodes(running, foreign);
  const cards = window.getByTestId('link-node-content');
  await cards.getByTestId('link-load-preview').waitFor();
  await window.getByTestId('link-url-input').focus();
  await window.getByTestId('link-url-input').blur();

  const nodeId = await window.getByTestId('canvas-node').getAttribute('data-node-id');
  const change = {
    nodeType: 'Text',
    target: { nodeId },
    patch: { prompt: address('secret=1') },
  };
  // The outer list holds steps and each step a list of calls, so this is one step with one call.
  const calls = [[{ name: 'updateNodes', input: { updates: [change] } }]];
  await window.getByTestId('new-agent-tool-permission-mode').click();
  await ask(`sandbox:calls ${JSON.stringify(calls)}`);
  await cards.getByText(address('secret=1')).waitFor();
  await window.getByTestId('new-agent-send-button').waitFor();
  // By now the field was left and the model has put its own address on the card, and still the
  // site has heard nothing.
  expect(site.asked).toEqual([]);

  await cards.getByTestId('link-load-preview').click();
  await cards.getByText('Thank you').waitFor();
  // The click loads the address that the card has now, not the one that it was pasted with.
  expect(site.asked).toContain(address('secret=1'));
  expect(site.asked).not.toContain(address('card'));
});
