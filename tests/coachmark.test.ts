import { afterAll, beforeEach, expect, test } from 'vitest';
import { openPage } from './kit/browser.ts';
import { serveCoachmarkPage } from './kit/canvas-page.ts';

const server = await serveCoachmarkPage();
const { page, close } = await openPage(server, {
  viewport: { width: 1280, height: 800 },
  reducedMotion: 'reduce',
});
afterAll(close);
beforeEach(async () => {
  await page.goto(server.url);
});

const TARGET = '[data-testid="target"]';
const ALL = ['onPrimary', 'onSecondary', 'onBack', 'onExit'];

const teach = (sample: object) =>
  page.evaluate(`teach(${JSON.stringify({ open: true, actions: ALL, ...sample })})`);
const begin = async (sample: object) => {
  await teach(sample);
  await expect.poll(focused).toBe('onboarding-coachmark');
};
const calls = () => page.evaluate('calls.splice(0)');
const focused = () => page.evaluate('document.activeElement.dataset.testid');
const card = () => page.getByTestId('onboarding-coachmark');
const cornerOf = async (testId: string) => {
  const { x, y } = (await page.getByTestId(testId).boundingBox()) ?? {};
  return [x, y];
};

test('the light and the card follow their target, wherever it goes', async () => {
  await begin({ targetSelector: TARGET });
  const spotlight = page.getByTestId('onboarding-spotlight');
  expect(await spotlight.boundingBox()).toEqual({ x: 94, y: 94, width: 52, height: 52 });
  expect(await cornerOf('onboarding-coachmark')).toEqual([156, 100]);
  await teach({ targetSelector: TARGET, place: { top: 300, left: 1200 } });
  await expect.poll(() => cornerOf('onboarding-spotlight')).toEqual([1194, 294]);
  await expect.poll(() => cornerOf('onboarding-coachmark')).toEqual([824, 300]);

  await teach({ targetSelector: TARGET, place: { display: 'none' } });
  await spotlight.waitFor({ state: 'detached' });
  const middle = await card().boundingBox();
  expect(middle!.x).toBe(460);
  expect(middle!.y * 2 + middle!.height).toBe(800);
  await teach({ targetSelector: TARGET });
  await spotlight.waitFor();

  // All but the card lets the pointer through.
  await page.getByTestId('target').click();
  expect(await focused()).toBe('target');
});

test('the light comes on where its target is, without a way to fly', async () => {
  await page.emulateMedia({ reducedMotion: 'no-preference' });
  await begin({ targetSelector: TARGET, place: { display: 'none' } });
  const firstPlace = page.evaluate(`new Promise((done) => {
    new MutationObserver(() => {
      const light = document.querySelector('[data-testid="onboarding-spotlight"]');
      if (light) done([light.getBoundingClientRect().x, light.getBoundingClientRect().y]);
    }).observe(document.body, { childList: true, subtree: true, attributes: true });
  })`);
  await teach({ targetSelector: TARGET });
  expect(await firstPlace).toEqual([94, 94]);
  await page.emulateMedia({ reducedMotion: 'reduce' });
});

test('after the last button, Tab goes to what the lesson points at', async () => {
  await begin({ targetSelector: TARGET, secondaryLabel: 'Later' });
  await page.getByTestId('onboarding-secondary').press('Tab');
  expect(await focused()).toBe('target');
});

test('Enter does the next thing, unless it is pressed on something else', async () => {
  await begin({ primaryLabel: 'Next', secondaryLabel: 'Later' });
  await page.keyboard.press('Enter');
  expect(await calls()).toEqual(['onPrimary']);
  await page.getByTestId('onboarding-back').press('Enter');
  await page.getByTestId('onboarding-secondary').press('Enter');
  await page.getByTestId('field').press('Enter');
  expect(await calls()).toEqual(['onBack', 'onSecondary']);

  await teach({ primaryLabel: 'Next', primaryDisabled: true });
  await card().focus();
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await expect.poll(calls).toEqual(['onExit']);
});

test('Escape ends the lesson from anywhere, but not together with a menu or a window', async () => {
  await begin({ targetSelector: TARGET });
  await page.getByTestId('field').press('Escape');
  await expect.poll(calls).toEqual(['onExit']);

  await page.getByTestId('menu').click();
  await page.keyboard.press('Escape');
  await page.getByTestId('entry').waitFor({ state: 'detached' });
  await page.getByTestId('menu').click();
  await page.getByTestId('entry').click();
  await page.getByTestId('window-field').press('Escape');
  await page.getByTestId('window').waitFor({ state: 'detached' });
  expect(await calls()).toEqual([]);
  await page.keyboard.press('Escape');
  await expect.poll(calls).toEqual(['onExit']);
});

test('a lesson about a menu lies above it, and leaves it open', async () => {
  await begin({ targetSelector: '[data-testid="entry"]' });
  const [middle] = await cornerOf('onboarding-coachmark');
  await page.getByTestId('menu').click();
  await page.getByTestId('onboarding-spotlight').waitFor();
  // Nobody presses a card that is still on its way.
  await expect.poll(async () => (await cornerOf('onboarding-coachmark'))[0]).not.toBe(middle);
  await card().getByRole('heading').click();
  await page.getByTestId('onboarding-back').click();
  expect(await calls()).toEqual(['onBack']);
  await page.getByTestId('entry').click();
  await page.getByTestId('window').waitFor();
});

test('a lesson about a window is part of it, and waits under any other', async () => {
  await begin({ targetSelector: TARGET, primaryLabel: 'Next' });
  await page.getByTestId('menu').click();
  await page.getByTestId('entry').click();
  await page.getByTestId('window-field').fill('a');
  const opacity = () =>
    page.evaluate(
      `getComputedStyle(document.querySelector('[data-testid="onboarding-layer"]')).opacity`,
    );
  await expect.poll(opacity).toBe('0');

  await teach({ targetSelector: '[data-testid="window-field"]', primaryLabel: 'Next' });
  await expect.poll(opacity).toBe('1');
  await page.keyboard.type('b');
  await expect.poll(() => page.getByTestId('window-field').inputValue()).toBe('ab');
  await page.getByTestId('onboarding-primary').click();
  expect(await calls()).toEqual(['onPrimary']);

  // Whoever is led by the card goes on there when the window closes.
  await page.keyboard.press('Escape');
  await page.getByTestId('window').waitFor({ state: 'detached' });
  await expect.poll(focused).toBe('onboarding-coachmark');
  await page.keyboard.press('Enter');
  expect(await calls()).toEqual(['onPrimary']);
});

test('the keys stay on the card when their button goes, and return at the end', async () => {
  await page.getByTestId('field').focus();
  await begin({ primaryLabel: 'Next' });
  await page.getByTestId('onboarding-primary').focus();
  await teach({});
  await expect.poll(focused).toBe('onboarding-coachmark');
  await teach({ open: false });
  await expect.poll(focused).toBe('field');
  await card().waitFor({ state: 'detached' });
});
