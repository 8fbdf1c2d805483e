/*
 * Plays through the queue of picture orders in one running application, against a sandbox service
 * whose answers can be held back or spoiled. A fault keeps orders open, so that the tests can
 * count how many have arrived, act in the meantime, and then take the faults away to let things
 * finish. The tests share the application and its projects and have to run in this order: the
 * third uses the cards of the first, and the fourth waits for the queue of the third. As the count
 * of received orders keeps growing, later tests compare it with its value at their start.
 */
import { expect, test } from 'vitest';
import { pause } from '../shared/pause.ts';
import { addCard } from './kit/add-card.ts';
import { startApplication, submissions } from './kit/application.ts';
import { openNewCanvas } from './kit/new-canvas.ts';
import { runApplication } from './kit/run-application.ts';

const PROMPT = 'A fox in the snow';
const DRAW = 'POST /v1/images/generations';
const PATIENCE = { timeout: 60_000 };

/**
 * The application inside is replaced when a test kills and restarts it, so tests read it from here
 * instead of keeping it across tests.
 */
const running = runApplication({ isShared: true, isSignedIn: true });

const { find } = running;
const gateway = (path: string, request?: RequestInit) =>
  fetch(`${running.profile.gateway.url}/sandbox/${path}`, request);
/**
 * The fault goes to the drawing route unless the given object names another, as it is spread last.
 */
const misbehave = (fault: object) =>
  gateway('faults', { method: 'POST', body: JSON.stringify({ route: DRAW, ...fault }) });

/**
 * Counts the orders that reached the service, refused ones included. That differs from
 * submissions, which leaves the refused one out.
 */
async function received() {
  const requests = (await (await gateway('requests')).json()) as { route: string }[];
  return requests.filter(({ route }) => route === DRAW).length;
}

async function queueTen() {
  const { keyboard } = running.application.window;
  await find('topbar-zoom').click();
  await find('topbar-zoom-50').click();
  await addCard(running.application.window, { y: 250, prompt: PROMPT });
  // In a text field Control+A would select the text. The click on the bare canvas takes the focus
  // away, so that the cards are selected.
  await find('canvas-background').click({ position: { x: 900, y: 600 } });
  await keyboard.press('Control+A');
  // Each copy is selected instead of its original.
  for (let copies = 1; copies < 10; copies += 1) await keyboard.press('Control+D');
  await keyboard.press('Control+A');
  await find('selection-align-grid').click();
  // The menu is opened on one card, but acts on the whole selection, which gives ten orders from
  // one click.
  await find('canvas-node').last().click({ button: 'right' });
  await find('context-menu-item-generate').click();
}

/**
 * Sorted, so that the order in which the pictures happen to finish doesn't matter.
 */
const rows = async () => (await find('queue-row-stage').allTextContents()).toSorted();

/** Keeps what is told to those who don't see the cards. */
const HEAR = `{
  globalThis.heard = [];
  const news = document.querySelector('[data-testid="spoken-news"]');
  new MutationObserver(() => heard.push(news.textContent)).observe(news, { childList: true });
}`;

/**
 * Counts cards and not animations: the set holds a card once however many parts of it move, and an
 * animation outside of any card adds nothing.
 */
const MOVING_CARDS = `new Set(
  document
    .getAnimations()
    .filter((animation) => animation instanceof CSSAnimation)
    .flatMap(({ effect }) => effect.target.closest('[data-testid="canvas-node"]') ?? []),
).size`;

test('of ten pictures two are cancelled and one is refused; the others are made, and one hears of it', async () => {
  const { window } = running.application;
  // Nothing is answered before the person has done what they came for.
  await misbehave({ delayMs: 600_000, times: 5 });
  await queueTen();
  // The observer has to be in place before the first picture ends. The element holds one piece of
  // news at a time, so what it said earlier could not be read afterwards.
  await window.evaluate(HEAR);
  await expect.poll(received, PATIENCE).toBe(5);
  const loaders = find('generation-loader');
  const waiting = loaders.filter({ hasText: '5 pictures are made at a time' });
  await expect.poll(() => waiting.count()).toBe(5);
  // With hundreds of moving cards, the window would stand still.
  await window.emulateMedia({ reducedMotion: 'no-preference' });
  await expect.poll(() => window.evaluate(MOVING_CARDS)).toBe(5);
  await window.emulateMedia({ reducedMotion: 'reduce' });
  await waiting.last().getByTestId('generation-cancel').click();
  await expect.poll(() => waiting.count()).toBe(4);

  // One that hangs at its service makes room for the next one.
  await misbehave({ delayMs: 600_000, status: 400, message: 'The prompt was refused.' });
  // At first the words above the button are longer, and it moves when they change.
  const settled = loaders.filter({ hasText: 'Generating“' });
  // This card's order is already at the service, so cancelling asks first. The waiting card above
  // had sent nothing and left without a question.
  await settled.last().getByTestId('generation-cancel').click();
  const question = loaders.filter({ hasText: 'Stop waiting?' });
  await expect
    .poll(() => question.textContent())
    .toContain('A result that comes later waits in the queue');
  await question.getByTestId('generation-stop-waiting').click();
  // The order that moves up is the sixth to arrive and meets the fault with status 400. Of five
  // waiting cards, one was cancelled and one has moved up, which leaves three.
  await expect.poll(received, PATIENCE).toBe(6);
  await expect.poll(() => waiting.count()).toBe(3);

  // Taking the faults away also ends the delays of orders that are already held; otherwise they
  // would last ten minutes, far beyond the patience of the test.
  await gateway('faults', { method: 'DELETE' });
  const pictures = window.getByRole('img', { name: 'Generated' });
  await expect.poll(() => pictures.count(), PATIENCE).toBe(7);
  await expect.poll(() => loaders.count()).toBe(0);
  // Nine of the ten orders went out and one was refused, which makes eight. One of these was no
  // longer waited for, so just seven pictures are on the cards.
  expect(await submissions(running.profile, PROMPT)).toBe(8);

  await expect.poll(() => find('queue-alert-indicator').getAttribute('data-tone')).toBe('error');
  const heard = async () => (await window.evaluate<string[]>('heard')).join(' ');
  await expect.poll(heard).toContain('“Fox in the snow” failed: The prompt was refused.');
  await expect.poll(heard).toContain('ready.');
  await expect.poll(heard, PATIENCE).toContain('A result for “Fox in the snow” came later.');
  await find('queue-history-button').click();
  await expect
    .poll(rows)
    .toEqual([
      'Cancelled',
      'Cancelled · A result came later',
      ...Array(7).fill('Complete · Result saved'),
      'Failed · The prompt was refused.',
    ]);
  // Puts the late result on the canvas as the eighth picture. The refused card, tried again, then
  // gives the ninth, and its order is the tenth that was received.
  await find('queue-row-add').click();
  await expect.poll(() => pictures.count(), PATIENCE).toBe(8);
  await find('queue-row-add').waitFor({ state: 'detached' });
  await find('queue-close-button').click();
  await find('queue-alert-indicator').waitFor({ state: 'detached' });

  await find('node-try-again').click();
  await expect.poll(() => pictures.count(), PATIENCE).toBe(9);
  expect(await received()).toBe(10);
});

test('a picture that is only put into the queue says what starts it, and starts from its card', async () => {
  const made = await received();
  await find('node-queue-button').first().click();
  await find('queue-history-button').click();
  await expect.poll(rows).toContain('Queued · Generate starts it');
  await find('queue-close-button').click();
  // Queuing alone must send nothing; the order goes out when the card's own button is pressed.
  expect(await received()).toBe(made);
  await find('queue-wait-start').click();
  await expect.poll(received, PATIENCE).toBe(made + 1);
  await find('generation-loader').waitFor({ state: 'detached' });
});

test('what waits while another project is open says so, and goes on when it is open again', async () => {
  const { window } = running.application;
  const made = await received();
  await misbehave({ delayMs: 600_000, times: 5 });
  await find('canvas-background').click({ position: { x: 900, y: 600 } });
  await window.keyboard.press('Control+A');
  await find('canvas-node').last().click({ button: 'right' });
  await find('context-menu-item-generate').click();
  // Five of the ten cards are sent and held, and the other five wait. These five are the ones the
  // sentence counts once another project is opened.
  await expect.poll(received, PATIENCE).toBe(made + 5);

  const sentence = '5 generations wait until your other project “Untitled Canvas” is open again.';
  // The sentence goes by itself.
  await Promise.all([find('alert').getByText(sentence).waitFor(), openNewCanvas(window)]);
  await find('queue-history-button').click();
  await find('queue-elsewhere').getByText(sentence).waitFor();
  await find('queue-close-button').click();

  await gateway('faults', { method: 'DELETE' });
  await find('topbar-projects').click();
  await find('project-row').getByRole('button').first().click();
  // The waiting five are sent after their project is open again: five before and five now make
  // ten.
  await expect.poll(received, PATIENCE).toBe(made + 10);
});

test('a queue that was killed goes on: what was sent is not sent again, the rest gets its turn', async () => {
  const { window } = running.application;
  const ordered = () => submissions(running.profile, 'A boat at night');
  // The queue of the test before.
  await expect.poll(() => find('generation-loader').count(), PATIENCE).toBe(0);
  await openNewCanvas(window);
  await find('topbar-zoom').click();
  await find('topbar-zoom-50').click();
  await addCard(running.application.window, { prompt: 'A boat at night' });
  await window.keyboard.press('Escape');
  await find('canvas-background').click({ position: { x: 30, y: 300 } });
  // Each round copies everything there is, so the cards go from 1 to 2, 4 and 8.
  for (let copies = 1; copies < 8; copies *= 2) {
    await window.keyboard.press('Control+A');
    await window.keyboard.press('Control+D');
  }
  // The first five orders arrive but get no answer, so the application is killed without knowing
  // what became of them.
  await misbehave({ times: 5, stall: true });
  await window.keyboard.press('Control+A');
  await find('canvas-node').last().click({ button: 'right' });
  await find('context-menu-item-generate').click();
  await expect.poll(ordered).toBe(5);

  // SIGKILL leaves the application no moment to save or tidy up, so what it does next rests on
  // what was stored while it ran.
  await running.application.stop('SIGKILL');
  // The canvas opens, and its queue goes on, before the account service has answered.
  const cloudFaults = `${running.profile.cloud.url}/sandbox/faults`;
  await fetch(cloudFaults, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /auth/firebase/session', times: 100, delayMs: 60_000 }),
  });
  running.application = await startApplication(running.profile);
  const connecting = find('node-status').filter({ hasText: 'Connecting to your account' });
  // Three of eight cards had not been sent. They need the account and wait for it instead of
  // failing.
  await expect.poll(() => connecting.count()).toBe(3);
  await find('canvas-node').last().click();
  await find('node-model-notice').filter({ hasText: 'Connecting to your account.' }).waitFor();
  await fetch(cloudFaults, { method: 'DELETE' });

  const pictures = running.application.window.getByRole('img', { name: 'Generated' });
  await expect.poll(() => pictures.count()).toBe(3);
  // Five from before the kill and three after it. A higher number would mean that an order of
  // unknown outcome was sent, and perhaps charged, twice.
  expect(await ordered()).toBe(8);
  // Of the others nobody can say any more what became of them, and their cards tell.
  await running.application.window.keyboard.press('Escape');
  const told = find('node-failure').filter({ hasText: 'may have been charged' });
  await expect.poll(() => told.count()).toBe(5);
});

test('a key that is held down orders one picture, and a double click on "Cancel" doesn’t give it up', async () => {
  const { window } = running.application;
  const made = await received();
  await openNewCanvas(window);
  await addCard(running.application.window, { x: 600, y: 250, prompt: 'A fox in the rain' });
  await window.keyboard.down('Control');
  await window.keyboard.down('Enter');
  await window.getByRole('img', { name: 'Generated' }).waitFor(PATIENCE);
  // Pressing a key that is already down counts as a repeat. By now the picture is finished and the
  // card is free, so nothing but the repeat itself can keep a second order back.
  await window.keyboard.down('Enter');
  await window.keyboard.up('Enter');
  await window.keyboard.up('Control');

  await misbehave({ delayMs: 600_000 });
  await find('node-generate-button').click();
  // One order came from the keys and one from the button; a third would have come from the repeat.
  await expect.poll(received, PATIENCE).toBe(made + 2);
  const cancel = (await find('generation-cancel').boundingBox())!;
  // "Stop waiting" appears under the right half of the button.
  await window.mouse.dblclick(cancel.x + 0.8 * cancel.width, cancel.y + 0.8 * cancel.height);
  // This button is there only if the second click of the double click did not already stop the
  // waiting.
  await find('generation-keep-waiting').click();
  await gateway('faults', { method: 'DELETE' });
  await find('generation-loader').waitFor({ state: 'detached' });
  expect(await submissions(running.profile, 'A fox in the rain')).toBe(2);
});

test('an order that a busy service has refused leaves at once on "Cancel", and never goes out again', async () => {
  const { window } = running.application;
  const made = await received();
  await openNewCanvas(window);
  await addCard(window, { x: 600, y: 250, prompt: 'A fox in the wind' });
  await misbehave({ delayMs: 2500, status: 429, retryAfter: 5 });
  await find('node-generate-button').click();
  await expect.poll(received, PATIENCE).toBe(made + 1);
  // By now it is refused, and the window has last heard that it was sent.
  await pause(3000);
  await find('generation-cancel').click();
  await find('generation-loader').waitFor({ state: 'detached', timeout: 1000 });
  // The refusal came after 2.5 seconds and asks for 5 more, so another try would be due at about
  // 7.5. Three seconds before cancelling and six after it reach past that moment.
  await pause(6000);
  expect(await received()).toBe(made + 1);
});

test('whoever deletes a picture that is being made reads that it may be charged', async () => {
  const { window } = running.application;
  await openNewCanvas(window);
  const made = await received();
  await misbehave({ delayMs: 600_000 });
  await addCard(window, { x: 600, y: 250, prompt: 'A fox at noon' });
  await find('node-generate-button').click();
  await expect.poll(received, PATIENCE).toBe(made + 1);
  await find('canvas-node').click({ position: { x: 20, y: 20 } });
  await window.keyboard.press('Delete');
  await find('alert').getByText('What is being made may still be charged').waitFor();
  // Undoing brings the card back while its order is still open, and the picture must then arrive
  // on it.
  await window.keyboard.press('Control+z');
  await gateway('faults', { method: 'DELETE' });
  await window.getByRole('img', { name: 'Generated' }).waitFor(PATIENCE);
});
