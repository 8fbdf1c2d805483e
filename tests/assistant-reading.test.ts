import { beforeAll, expect, test } from 'vitest';
import { runApplication } from './run-application.ts';

const running = runApplication({ isShared: true, isSignedIn: true });
const find = (testId: string) => running.application.window.getByTestId(testId);
const log = () => running.application.window.getByRole('log');

async function ask(words: string) {
  await find('new-agent-prompt-input').fill(words);
  await find('new-agent-send-button').click();
}

const distanceToEnd = () =>
  log().evaluate((view) => view.scrollHeight - view.scrollTop - view.clientHeight);
const lengthOf = async () => (await log().innerText()).length;

async function untilLonger() {
  const length = await lengthOf();
  await expect.poll(lengthOf).toBeGreaterThan(length + 200);
}

beforeAll(async () => {
  await find('ask-morly-button').click();
  await ask('sandbox:answer');
  await find('new-agent-agree').click();
  await log().getByText('Mind the storm drain.').waitFor();
  await find('new-agent-send-button').waitFor();
});

/** Where the question stands in each frame, and whether the answer still has room below it. */
const WATCH = `{
  globalThis.seen = [];
  const view = document.querySelector('[role="log"]');
  const question = [...view.querySelectorAll('[data-scroll-anchor]')].at(-1);
  const watch = () => {
    const hasRoom = Number.parseFloat(view.firstElementChild.style.paddingBottom) > 0;
    seen.push({ hasRoom, y: question.getBoundingClientRect().y });
    requestAnimationFrame(watch);
  };
  watch();
}`;

test('who is at the end stays there while an answer grows, and who reads above is left in peace', async () => {
  const { window } = running.application;
  await ask('sandbox:slow-answer');
  await log().getByText('The boat turns once').first().waitFor();
  await window.evaluate(WATCH);
  const seen = () => window.evaluate<{ hasRoom: boolean; y: number }[]>('seen');
  await expect.poll(async () => (await seen()).at(-1)!.y, { timeout: 20_000 }).toBeLessThan(0);
  const places = (await seen()).filter(({ hasRoom }) => hasRoom).map(({ y }) => y);
  expect(new Set(places).size).toBe(1);
  await untilLonger();
  expect(await distanceToEnd()).toBeLessThan(60);

  await log().hover();
  await window.mouse.wheel(0, -500);
  const jump = find('agent-jump-to-latest');
  await expect.poll(() => jump.getAttribute('data-shown')).toBe('true');
  const above = log().getByText('Mind the storm drain.');
  await above.scrollIntoViewIfNeeded();
  const read = await above.boundingBox();
  await untilLonger();
  expect(await above.boundingBox()).toEqual(read);

  await jump.click();
  await untilLonger();
  expect(await distanceToEnd()).toBeLessThan(60);
  await find('new-agent-cancel-run').click();
}, 90_000);

test('what one folds and unfolds at the end stays under the hand', async () => {
  const { window } = running.application;
  await window.setViewportSize({ width: 1024, height: 560 });
  await find('new-agent-send-button').waitFor();
  await ask('sandbox:answer');
  await log().getByText('They want to fold a boat.').waitFor();
  await find('new-agent-send-button').waitFor();
  await log().hover();
  await window.mouse.wheel(0, 5000);
  await expect.poll(distanceToEnd).toBeLessThan(2);
  for (const title of ['Reasoning', 'Agent progress']) {
    const head = log().getByRole('button', { name: title, exact: true }).last();
    const place = await head.boundingBox();
    for (const isOpen of ['false', 'true', 'false']) {
      await head.click();
      await expect.poll(() => head.getAttribute('aria-expanded')).toBe(isOpen);
      await window.evaluate('new Promise((done) => requestAnimationFrame(() => setTimeout(done)))');
      expect(await head.boundingBox()).toEqual(place);
    }
  }
}, 60_000);
