import { expect, test } from 'vitest';
import { submissions } from './application.ts';
import { runApplication } from './run-application.ts';

const PROMPT = 'A fox in the snow';
const DRAW = 'POST /v1/images/generations';
const PATIENCE = { timeout: 60_000 };

const running = runApplication({ isShared: true, isSignedIn: true });

const find = (testId: string) => running.application.window.getByTestId(testId);
const gateway = (path: string, request?: RequestInit) =>
  fetch(`${running.profile.gateway.url}/sandbox/${path}`, request);
const misbehave = (fault: object) =>
  gateway('faults', { method: 'POST', body: JSON.stringify({ route: DRAW, ...fault }) });

async function received() {
  const requests = (await (await gateway('requests')).json()) as { route: string }[];
  return requests.filter(({ route }) => route === DRAW).length;
}

async function queueTen() {
  const { keyboard } = running.application.window;
  await find('topbar-zoom').click();
  await find('topbar-zoom-50').click();
  await find('canvas-background').dblclick({ position: { x: 400, y: 250 } });
  await find('context-menu-item-image').click();
  await find('node-prompt-input').fill(PROMPT);
  await find('canvas-background').click({ position: { x: 900, y: 600 } });
  await keyboard.press('Control+A');
  // Each copy is selected in its original's place.
  for (let copies = 1; copies < 10; copies += 1) await keyboard.press('Control+D');
  await keyboard.press('Control+A');
  await find('selection-align-grid').click();
  await find('canvas-node').last().click({ button: 'right' });
  await find('context-menu-item-generate').click();
}

test('of ten pictures in the queue one is cancelled and one refused; the others are made', async () => {
  // Nothing is answered before the person has done what they came for.
  await misbehave({ delayMs: 600_000, status: 400, message: 'The prompt was refused.' });
  await misbehave({ delayMs: 600_000, times: 4 });
  await queueTen();
  await expect.poll(received, PATIENCE).toBe(5);
  expect(await find('generation-cancel').count()).toBe(5);
  await find('generation-cancel').last().click();
  await expect.poll(() => find('generation-cancel').count()).toBe(4);

  await gateway('faults', { method: 'DELETE' });
  const pictures = running.application.window.getByRole('img', { name: 'Generated' });
  await expect.poll(() => pictures.count(), PATIENCE).toBe(8);
  expect(await find('generation-loader').count()).toBe(0);
  expect(await submissions(running.profile, PROMPT)).toBe(8);

  expect(await find('queue-alert-indicator').getAttribute('data-tone')).toBe('error');
  await find('queue-history-button').click();
  const rows = (await find('queue-row').allTextContents()).map((row) => row.split('snow')[1]);
  expect(rows.toSorted()).toEqual([
    'Cancelled',
    ...Array(8).fill('Complete · Result saved'),
    'Failed · The prompt was refused.',
  ]);
  await find('queue-close-button').click();
  await find('queue-alert-indicator').waitFor({ state: 'detached' });

  await find('node-try-again').click();
  await expect.poll(() => pictures.count(), PATIENCE).toBe(9);
  expect(await received()).toBe(10);
}, 180_000);
