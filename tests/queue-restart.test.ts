/*
 * Kills the application while five of eight image requests hang at the gateway, then starts it
 * again on the same profile. The gateway's own log is the witness of what was sent, and it keeps
 * its first five entries across the kill. The steps depend on their order: the stall is set before
 * generating, the kill waits for five requests, and the account service is slowed before the
 * restart.
 */
import { expect, test } from 'vitest';
import { signUp, startApplication } from './kit/application.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication();

async function submissions() {
  const received = await fetch(`${running.profile.gateway.url}/sandbox/requests`);
  const requests = (await received.json()) as { notes: { prompt?: string } }[];
  return requests.filter(({ notes }) => notes.prompt === 'A fox in the snow').length;
}

test('a queue that was killed goes on: what was sent is not sent again, the rest gets its turn', async () => {
  const { window } = running.application;
  await signUp(window);
  await window.getByTestId('canvas-background').dblclick({ position: { x: 400, y: 300 } });
  await window.getByTestId('context-menu-item-image').click();
  await window.getByTestId('node-prompt-input').fill('A fox in the snow');
  await window.keyboard.press('Escape');
  await window.getByTestId('canvas-background').click({ position: { x: 30, y: 300 } });
  // Each round selects everything and duplicates it, so `copies` runs through 1, 2 and 4 and the
  // cards grow from 1 to 2, 4 and 8.
  for (let copies = 1; copies < 8; copies *= 2) {
    await window.keyboard.press('Control+A');
    await window.keyboard.press('Control+D');
  }
  await fetch(`${running.profile.gateway.url}/sandbox/faults`, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /v1/images/generations', times: 5, stall: true }),
  });
  await window.keyboard.press('Control+A');
  await window.getByTestId('canvas-node').last().click({ button: 'right' });
  await window.getByTestId('context-menu-item-generate').click();
  await expect.poll(submissions, { timeout: 20_000 }).toBe(5);

  await running.application.stop('SIGKILL');
  // The canvas opens, and its queue goes on, before the account service has answered.
  const cloudFaults = `${running.profile.cloud.url}/sandbox/faults`;
  // The delay of 60 s outlasts the polls of 20 s below, so the three waiting cards keep their
  // status until the faults are deleted.
  await fetch(cloudFaults, {
    method: 'POST',
    body: JSON.stringify({ route: 'POST /auth/firebase/session', times: 100, delayMs: 60_000 }),
  });
  running.application = await startApplication(running.profile);
  const restarted = running.application.window;
  const connecting = restarted
    .getByTestId('node-status')
    .filter({ hasText: 'Connecting to your account' });
  await expect.poll(() => connecting.count(), { timeout: 20_000 }).toBe(3);
  await restarted.getByTestId('canvas-node').last().click();
  const notice = await restarted.getByTestId('node-model-notice').textContent();
  expect(notice).toBe('Connecting to your account.');
  await fetch(cloudFaults, { method: 'DELETE' });

  const pictures = restarted.getByRole('img', { name: 'Generated' });
  await expect.poll(() => pictures.count(), { timeout: 20_000 }).toBe(3);
  // Five from before the kill and three from after it make 8; a repeat of the stalled ones would
  // raise the count.
  expect(await submissions()).toBe(8);
  // Of the others nobody can say any more what became of them, and their cards tell.
  await restarted.keyboard.press('Escape');
  const told = restarted.getByTestId('node-failure').filter({ hasText: 'may have been charged' });
  await expect.poll(() => told.count(), { timeout: 20_000 }).toBe(5);
}, 90_000);
