/*
 * Takes one wish through the whole conversation: it is sent, agreed to, approved twice, and ends
 * as eight cards on the canvas with no error report. Each step waits for what the one before it
 * brings up, so their order can't change. The count of submissions at the end shows that the
 * second approval ordered nothing over again.
 */
import { expect, test } from 'vitest';
import { submissions } from './kit/application.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isSignedIn: true });
/** Eight media are drawn meanwhile, on a machine that may have other things to do. */
const PATIENCE = { timeout: 240_000 };

test('somebody asks for a film, lets it be made, and finds it on the canvas', async () => {
  const { window } = running.application;
  await window.getByTestId('ask-morly-button').click();
  const wish = 'A short film of a paper boat in the rain, four shots';
  await window.getByTestId('new-agent-prompt-input').fill(wish);
  await window.getByTestId('new-agent-send-button').click();
  await window.getByTestId('new-agent-agree').click();

  const approve = window.getByTestId('new-agent-generation-approve');
  await approve.click(PATIENCE);
  // The same locator finds both questions. Unless the first is gone, the next click could land on
  // it again.
  await approve.waitFor({ state: 'detached' });
  // One shot is refused for its words. The assistant asks to make it with others.
  await approve.click(PATIENCE);
  const panel = window.getByTestId('new-agent-panel');
  await panel.getByText('four shots of four seconds').waitFor(PATIENCE);

  await expect.poll(() => window.getByTestId('canvas-node').count()).toBe(8);
  await expect.poll(() => window.getByTestId('node-error-report').count()).toBe(0);
  const made = [
    'Small hands fold a paper boat at a rainy window, slow camera, sound of rain',
    'The paper boat spins past a forbidden storm drain, slow camera, sound of rain',
    'The paper boat spins past a dark storm drain and stays afloat',
  ];
  // The refused words and their replacement are separate prompts, so each counts once.
  for (const prompt of made) expect(await submissions(running.profile, prompt)).toBe(1);
}, 600_000);
