/*
 * Kills the backend twice in one run, once while a question is open and once while the order for
 * the picture is under way, and expects one picture, one submission and one card. The gateway's
 * answer is held back so that the second kill falls between order and result.
 */
import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { submissions } from './kit/application.ts';
import { countRequests } from './kit/count-requests.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { runApplication } from './kit/run-application.ts';

const running = runApplication({ isSignedIn: true });

/** The application starts another one. */
function killBackend() {
  const shell = running.application.process.pid;
  const processes = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,args='], { encoding: 'utf8' });
  const backend = processes
    .split('\n')
    .map((line) => line.trim().split(/\s+/))
    .find(
      ([, parent, ...args]) => Number(parent) === shell && args.join().includes('server/index'),
    );
  process.kill(Number(backend?.[0]), 'SIGKILL');
}

test('the assistant goes on where it was when its process is killed under it', async () => {
  const { application, profile } = running;
  const { window } = application;
  await window.getByTestId('ask-morly-button').click();
  await window.getByTestId('new-agent-prompt-input').fill('sandbox:one-picture');
  await window.getByTestId('new-agent-send-button').click();
  await window.getByTestId('new-agent-agree').click();

  const approve = window.getByTestId('new-agent-generation-approve');
  await approve.waitFor();
  killBackend();
  const order = 'POST /v1/images/generations';
  const answer = await holdAnswers(profile.gateway, order);
  await approve.click();
  // The order has arrived but is unanswered, which is the moment when repeating it would pay
  // twice.
  await expect.poll(() => countRequests(profile.gateway, order), { timeout: 60_000 }).toBe(1);
  killBackend();
  await answer();
  await window.getByRole('log').getByText('Your picture is ready.').waitFor({ timeout: 90_000 });
  expect(await submissions(profile, 'A paper boat in the rain')).toBe(1);
  await expect.poll(() => window.getByTestId('canvas-node').count()).toBe(1);
}, 300_000);
