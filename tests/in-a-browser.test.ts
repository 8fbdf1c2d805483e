/*
 * Drives the served page in a real browser and checks what it does both on screen and behind it. A
 * test takes the shared page from `served`, or a page of its own from `openPage`, acts on it by
 * test ids and labels, and then compares with the library folder on disk or with the orders that
 * the gateway has counted. Faults and held answers are set at the gateway just before the step
 * that should meet them, so their order matters. The last test rewrites the served start page
 * itself.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { addCard } from './kit/add-card.ts';
import { submissions } from './kit/application.ts';
import { serveBrowserPage } from './kit/browser-page.ts';
import { countRequests } from './kit/count-requests.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { openNewCanvas } from './kit/new-canvas.ts';

const { served, openPage } = serveBrowserPage();

test('projects are kept by the backend, and the last words of a page that goes by the browser', async () => {
  const { page } = served;
  const title = page.getByTestId('topbar-title');
  const prompt = page.getByTestId('node-prompt-input');
  await title.dblclick();
  await page.getByTestId('topbar-title-input').fill('Lanterns');
  await page.keyboard.press('Enter');
  await addCard(page, { y: 260 });
  await prompt.fill('A lantern on the lake');
  // Nothing waits for a save here. The folder is then read once, without polling, so the project
  // must be on disk by the time the new canvas is open.
  await openNewCanvas(page);
  const folder = join(served.profile.libraryDir, 'workflows');
  const files = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  expect(files.filter((file) => file.includes('A lantern on the lake'))).toHaveLength(1);

  await page.getByTestId('topbar-projects').click();
  await page.getByTestId('project-row').getByRole('button', { name: 'Lanterns' }).first().click();
  await title.getByText('Lanterns').waitFor();
  // The `translate` property is false when the page opts out of translation, which keeps a
  // browser's translator from rewriting its text.
  expect(await page.evaluate('document.body.translate')).toBe(false);
  await page.getByTestId('canvas-node-card').click();
  await prompt.fill('Two lanterns');
  // The reload follows the typing at once, without waiting for "Saved", so the words have to
  // survive the page's own departure.
  await page.reload();
  await page.getByTestId('canvas-node-card').click();
  await expect.poll(() => prompt.inputValue()).toBe('Two lanterns');
});

test('a browser without the key shows nothing of the application until somebody enters it', async () => {
  const page = await openPage();
  await page.getByLabel('Password').waitFor();
  // The wait before this shows that the page was let in. Without its cookies, the next load comes
  // from a browser that holds no key.
  await page.context().clearCookies();
  await page.reload();
  const key = page.getByLabel('Key');
  await key.fill('a guess');
  await key.press('Enter');
  // The wrong guess loads the page anew. Waiting for its address keeps the right key from being
  // typed into the form that is about to go.
  await page.waitForURL('**/?key=*');
  await key.fill('k'.repeat(32));
  await key.press('Enter');
  await page.getByLabel('Password').waitFor();
  // The accepted key must be gone from the address. The reload after this then shows that the
  // browser itself remembers it.
  expect(new URL(page.url()).search).toBe('');
  await page.reload();
  await page.getByLabel('Password').waitFor();
});

test('no link on another page can take the key away from the browser', async () => {
  const { page, url } = served;
  // If the page were already open at this address, a change of the fragment alone would not load
  // it again. The blank page in between forces a real load.
  await page.goto('about:blank');
  await page.goto(`${url}/#key=0`);
  await openNewCanvas(page);
  await addCard(page, { prompt: 'A lighthouse' });
  // "Saved" needs a backend that still accepts this browser, so the key in the fragment has
  // replaced nothing.
  await page.getByTestId('topbar-save-state').getByText('Saved').waitFor();
});

test('a managed model draws once, however often the page is loaded anew', async () => {
  const { page } = served;
  // Adds a card, types its prompt and orders the picture. The words go to whatever has the focus,
  // so the new prompt must have it first. Callers pass different `x` values to keep the cards
  // apart.
  const place = async (words: string, x: number) => {
    await addCard(page, { x, y: 260 });
    await page.locator('[data-testid="node-prompt-input"]:focus').waitFor();
    await page.keyboard.type(words);
    await page.getByTestId('node-generate-button').click();
  };
  await place('A fox in the snow', 300);
  const picture = page.getByTestId('canvas-node').getByRole('img', { name: 'Generated' });
  await picture.waitFor();
  expect(readdirSync(join(served.profile.libraryDir, 'images')).join()).toMatch(/\.png/);

  // The fault is set after the first picture has arrived, so it meets the order for the slow fox.
  await fetch(`${served.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', stall: true }),
  });
  await place('A slow fox', 760);
  // The order must have reached the gateway before the reload; otherwise there would be nothing
  // that may have been charged.
  await expect.poll(() => submissions(served.profile, 'A slow fox')).toBe(1);
  const question = page.waitForEvent('dialog');
  // The reload can't finish until the dialog is accepted, so awaiting it here would hang. The
  // listener for the dialog is in place before the reload begins.
  const reloaded = page.reload();
  await (await question).accept();
  await reloaded;
  await page.getByTestId('node-failure').getByText('may have been charged').waitFor();
  await picture.waitFor();
  expect(await submissions(served.profile, 'A slow fox')).toBe(1);
  expect(await submissions(served.profile, 'A fox in the snow')).toBe(1);

  // A window that fails waits for the picture that it has ordered before it is loaded again.
  const { gateway } = served.profile;
  const drawing = 'POST /v1/images/generations';
  // Earlier orders are in this count already, so the late fox is recognised by one more than
  // `before`.
  const before = await countRequests(gateway, drawing);
  const answer = await holdAnswers(gateway, drawing);
  await place('A late fox', 1000);
  await expect.poll(() => countRequests(gateway, drawing)).toBe(before + 1);
  // Makes the application fail as soon as it draws the context menu, which the double click below
  // opens. The change lives in this document, so loading the page again removes it.
  await page.evaluate(`{
    const { setAttribute } = Element.prototype;
    Element.prototype.setAttribute = function (name, value) {
      if (value === 'context-menu-item-image') throw new Error('A fault');
      return setAttribute.call(this, name, value);
    };
  }`);
  await page.getByTestId('canvas-background').dblclick({ position: { x: 300, y: 620 } });
  await page.getByTestId('reload-window').click();
  // The answer is let go after the reload was asked for, so the picture arrives while the failed
  // window is still waiting.
  await answer();
  // Two pictures are the fox in the snow and the late fox. The slow fox failed and has none.
  await expect.poll(() => picture.count()).toBe(2);
  expect(await submissions(served.profile, 'A late fox')).toBe(1);
  const stored = await page.evaluate<string>('JSON.stringify({ ...localStorage })');
  expect(stored).not.toContain('sk-sandbox');
});

test('a tool of the image editor is paid for once, and given back when it fails or its page goes', async () => {
  const { page } = served;
  const find = (name: string) => page.getByTestId(`image-edit-${name}`);
  const misbehave = (fault: object) =>
    fetch(`${served.profile.gateway.url}/sandbox/faults`, {
      method: 'POST',
      body: JSON.stringify({ route: 'POST /v1/images/edits', ...fault }),
    });
  // Runs `act` and expects it to lead to a release. Listening starts before `act`, since a quick
  // answer could otherwise pass unnoticed.
  const isReleased = async (act: () => Promise<unknown>) => {
    const released = page.waitForResponse((answer) => answer.url().endsWith('/release'));
    await act();
    // A page may still bring it on the way as it goes; then the next one finds nothing to give back.
    expect([200, 404]).toContain((await released).status());
  };
  async function openUpscale() {
    await page.getByTestId('canvas-node').click({ button: 'right' });
    await page.getByTestId('context-menu-item-edit').click();
    await find('tool-upscale').click();
  }
  await addCard(page, { prompt: 'A lighthouse' });
  await page.getByTestId('node-generate-button').click();
  await page.getByTestId('canvas-node').getByRole('img', { name: 'Generated' }).waitFor();
  await openUpscale();
  await misbehave({ status: 400 });
  await isReleased(() => find('apply-upscale').click());

  await misbehave({ stall: true });
  await expect.poll(() => find('apply-upscale').isEnabled()).toBe(true);
  // Reloading before the request has left the page would test nothing, so the order is awaited
  // first. Its answer stalls, which leaves the tool unfinished when the page goes.
  const ordered = page.waitForRequest((request) => request.url().endsWith('/v1/images/edits'));
  await find('apply-upscale').click();
  await ordered;
  await isReleased(() => page.reload());

  await openUpscale();
  await find('apply-upscale').click();
  const result = () => find('upscale-upscaled').getAttribute('aria-label');
  await expect.poll(result).toMatch(/^Crisp upscale\./);
  await find('cancel').click();
  await find('cancel-discard').click();
});

/**
 * Imitates a return to the window. The page looks for a newer build on this event.
 */
const comeBack = (page: Page) => page.evaluate('window.dispatchEvent(new Event("focus"))');

test('the page tells of a newer build once, and loads it', async () => {
  const { page } = served;
  await comeBack(page);
  const notice = page.getByTestId('restart-notice').getByText('New Morlavex update is ready');
  await expect.poll(() => notice.count()).toBe(0);

  const startPage = join(served.pageDir, 'index.html');
  const built = readFileSync(startPage, 'utf8');
  const [style = ''] = /index-[\w-]+\.css/.exec(built) ?? [];
  const stylesheet = readFileSync(join(served.pageDir, 'assets', style));
  // The copy has the same content under another name, and it is there before the start page refers
  // to it. The name alone makes the build a newer one.
  writeFileSync(join(served.pageDir, 'assets/index-newer.css'), stylesheet);
  writeFileSync(startPage, built.replace(style, 'index-newer.css'));
  await expect
    .poll(async () => {
      // Repeats the event with each poll, as the first may come too early. The count must still be
      // one notice, however many events there were.
      await comeBack(page);
      return notice.count();
    })
    .toBe(1);
  await page.getByTestId('restart-now').click();
  // A `link` element is never visible, so the wait is for its presence. It shows that the
  // rewritten start page was loaded.
  await page.locator('link[href*=index-newer]').waitFor({ state: 'attached' });
  await page.getByTestId('canvas').waitFor();
  await expect.poll(() => notice.count()).toBe(0);
});
