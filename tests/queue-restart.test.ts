import { expect, test } from 'vitest';
import { signUp, startApplication } from './application.ts';
import { runApplication } from './run-application.ts';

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
  running.application = await startApplication(running.profile);
  const pictures = running.application.window.getByRole('img', { name: 'Generated' });
  await expect.poll(() => pictures.count(), { timeout: 20_000 }).toBe(3);
  expect(await submissions()).toBe(8);
}, 90_000);
