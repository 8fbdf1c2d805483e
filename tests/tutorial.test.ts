import { beforeEach, expect, test } from 'vitest';
import { TUTORIAL_EXAMPLE_PROMPTS } from '../src/onboarding/quickstart.ts';
import { startApplication, submissions } from './kit/application.ts';
import { signUpAnew } from './kit/new-account.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isShared: true, isNewcomer: true });
beforeEach(() => signUpAnew(running.application.window));
/** A clip takes a while on a machine that has other things to do. */
const PATIENCE = { timeout: 60_000 };

const { find } = running;
const card = () => find('onboarding-coachmark');

/** The two ways to do what a step asks for. */
interface Hand {
  /** Whatever the light is on. */
  pressLit(): Promise<void>;
  choose(button: string): Promise<void>;
  /** To what the assistant does with data. */
  agree(): Promise<void>;
}

const middleOfLight = async () => {
  const { window } = running.application;
  const lit = async () => JSON.stringify(await find('onboarding-spotlight').boundingBox(PATIENCE));
  let before = '';
  // It may still be on its way, with a card or a menu that opens.
  for (let now = await lit(); now !== before; now = await lit()) {
    before = now;
    await window.waitForTimeout(100);
  }
  const { x, y, width, height } = JSON.parse(before);
  return { x: x + width / 2, y: y + height / 2 };
};

const mouse: Hand = {
  async pressLit() {
    const { x, y } = await middleOfLight();
    await running.application.window.mouse.click(x, y);
  },
  choose: (name) => card().getByRole('button', { name, exact: true }).click({ timeout: 8_000 }),
  agree: () => find('new-agent-agree').click(),
};

const WELCOME = 'Make your first AI shot in five minutes';
const END = "Congrats, you're an AI creator now.";

/** The key that leads on to what is wanted; none once it has the focus. */
const NEXT_KEY = `(wanted) => {
  const { activeElement } = document;
  const onwards = activeElement.closest('[role="menu"]') ? 'ArrowDown' : 'Tab';
  if (typeof wanted === 'string') return activeElement.textContent.trim() === wanted ? '' : onwards;
  const { x, y } = wanted;
  const { left, right, top, bottom } = activeElement.getBoundingClientRect();
  const isUnderLight = left <= x && x <= right && top <= y && y <= bottom;
  if (isUnderLight && right - left < innerWidth / 2) return '';
  // What belongs to a card is behind it.
  const isCard = activeElement.matches('[data-testid="canvas-node"], [data-testid="canvas-node-card"]');
  const frame = activeElement.closest('[data-testid="canvas-node"]');
  const isAround = isCard && document.elementsFromPoint(x, y).some((lit) => frame.contains(lit));
  return isAround ? 'Enter' : onwards;
}`;

async function reach(wanted: string | { x: number; y: number }) {
  const { window } = running.application;
  const nextKey = () => window.evaluate<string>(`(${NEXT_KEY})(${JSON.stringify(wanted)})`);
  let pressed = 0;
  for (let key = await nextKey(); key; key = await nextKey()) {
    pressed += 1;
    expect(pressed, `No key leads to ${JSON.stringify(wanted)}`).toBeLessThan(60);
    await window.keyboard.press(key);
  }
  await window.keyboard.press('Enter');
}

const keys: Hand = {
  pressLit: async () => reach(await middleOfLight()),
  choose: (name) => reach(name),
  agree: () => reach('Agree and continue'),
};

/** What one does about what the card says, in the order of the lesson. */
const LESSON: Record<string, (hand: Hand) => Promise<void>> = {
  [WELCOME]: (hand) => hand.choose('Start'),
  'Add an Image node': (hand) => hand.pressLit(),
  'Describe the first frame': (hand) => hand.choose('Use example prompt'),
  'Generate the first frame': (hand) => hand.pressLit(),
  'Connect the image to another node': (hand) => hand.pressLit(),
  'Choose a Video node': (hand) => hand.pressLit(),
  'Check the connected inputs': (hand) => hand.choose('Next'),
  'Direct the motion': (hand) => hand.choose('Use example prompt'),
  'Animate the shot': (hand) => hand.pressLit(),
  'Generating the video': (hand) => hand.choose('Proceed'),
  'Connect your own keys': (hand) => hand.pressLit(),
  'Open API Providers': (hand) => hand.pressLit(),
  'Add your API keys': (hand) => hand.choose('Next'),
  'Model Configuration': (hand) => hand.choose('Next'),
  'Try Morly Agent': (hand) => hand.pressLit(),
  'Add the Morly prompt': (hand) => hand.choose('Add Example Prompt'),
  'Send the prompt': (hand) => hand.pressLit(),
  'One question first': (hand) => hand.agree(),
};

/** What only those hear who closed the window in which the lesson went on. */
const ASIDE: typeof LESSON = { 'Review your models': (hand) => hand.pressLit() };

/** For whoever can't reach the services. */
const SAMPLE = 'Use a sample';
const useSample = (hand: Hand) => hand.choose(SAMPLE);

/** Does what the card says until it has nothing more to teach. Answers with what it said. */
async function follow(hand: Hand, atEach = async (_title: string) => {}) {
  const titles: string[] = [];
  for (;;) {
    // In one go: the lesson may go on at any moment.
    const words = await card().innerText(PATIENCE);
    const [, title = ''] = words.split('\n').filter(Boolean);
    if (title === END) return titles;
    if (LESSON[title] && !titles.includes(title)) {
      titles.push(title);
      await atEach(title);
      continue;
    }
    const act = words.includes(SAMPLE) ? useSample : (LESSON[title] ?? ASIDE[title]);
    for (let tries = 1; ; tries += 1) {
      const trouble = await act?.(hand).catch((error) => error);
      // The clip may be ready before one could proceed.
      if (!trouble || (await card().innerText()) !== words) break;
      if (tries === 5) throw trouble;
    }
    await expect.poll(() => card().innerText(), PATIENCE).not.toBe(words);
  }
}

test('a newcomer is led from an empty canvas to a film and its reward', async () => {
  const { window } = running.application;
  const getLost = async (title: string) => {
    if (title !== 'Generate the first frame') return;
    await window.mouse.move(300, 200);
    await window.mouse.wheel(0, -1200);
    const isLost = async () =>
      (await middleOfLight()).y > (await window.evaluate<number>('innerHeight'));
    await expect.poll(isLost, PATIENCE).toBe(false);
  };
  expect(await follow(mouse, getLost)).toEqual(Object.keys(LESSON));
  await mouse.choose('Continue');
  await card().waitFor({ state: 'detached' });

  await expect.poll(() => find('canvas-node').count()).toBe(3);
  await find('toolbar-blueprint').click();
  await find('blueprint-panel').getByText('Chrome Hummingbird Motion').click(PATIENCE);
  await find('blueprint-ghost-hint').getByText('Click to place blueprint').waitFor();
  await window.mouse.click(700, 400);
  await window.getByText('Gentle orbit', { exact: true }).click();
  // Everybody can film with it as it is.
  await expect.poll(() => find('node-controls').innerText()).not.toContain('takes its place');
  const reward = find('group-label').filter({ hasText: 'Cinematic Motion Starter Pack' });
  await window.keyboard.press('Escape');
  await window.mouse.move(900, 100);
  await window.mouse.wheel(0, -400);
  await reward.click({ button: 'right' });
  await find('context-menu-item-generate').click();
  const clips = () => find('canvas-node').locator('video').count();
  // Those of the lesson, and all three of the reward.
  await expect.poll(clips, PATIENCE).toBe(4);
}, 300_000);

test('without a mouse the whole lesson is open as well', async () => {
  expect(await follow(keys)).toEqual(Object.keys(LESSON));
}, 300_000);

test('a lesson that is left at every step goes on where it stood', async () => {
  const { image, motion } = TUTORIAL_EXAMPLE_PROMPTS;
  const ordered = () =>
    Promise.all([image, motion].map((one) => submissions(running.profile, one)));
  const [images = 0, clips = 0] = await ordered();
  await follow(mouse, async (title) => {
    if (title === WELCOME) return;
    await mouse.choose('Exit tutorial');
    const invitation = find('onboarding-blank-canvas-card');
    await invitation.waitFor(PATIENCE);
    await expect.poll(() => find('canvas-node').count()).toBe(0);
    if (title === 'Generating the video' || title === 'Check the connected inputs') {
      await running.application.stop('SIGKILL');
      running.application = await startApplication(running.profile);
      // The lesson is what was open last.
      await card().waitFor(PATIENCE);
      return;
    }
    await invitation.getByRole('button', { name: 'Continue Quickstart' }).click(PATIENCE);
    await card().waitFor(PATIENCE);
  });
  // A clip that was cut off before it was ordered has a sample in its place.
  const [newImages, newClips] = await ordered();
  expect(newImages).toBe(images + 1);
  expect(newClips).toBeLessThan(clips + 2);
}, 400_000);

test('without a network the lesson goes on with samples, and the account learns of it later', async () => {
  const { gateway, cloud } = running.profile;
  const faults = `${cloud.url}/sandbox/faults`;
  const fault = { route: 'POST /me/onboarding/progress', times: 1000, drop: true };
  await gateway.close();
  await fetch(faults, { method: 'POST', body: JSON.stringify(fault) });

  await follow(mouse, async (title) => {
    if (title === 'Generating the video') await card().getByText(SAMPLE).waitFor(PATIENCE);
    if (title === 'Try Morly Agent') await mouse.choose('Later');
  });
  await expect.poll(() => find('canvas-node').getByText('failed').count()).toBe(0);
  await running.application.stop('SIGKILL');
  await fetch(faults, { method: 'DELETE' });

  running.application = await startApplication(running.profile);
  await card().getByText(END).waitFor(PATIENCE);
  await mouse.choose('New Project');
  await find('toolbar-blueprint').click();
  await find('blueprint-panel').getByText('Chrome Hummingbird Motion').waitFor(PATIENCE);
}, 300_000);
