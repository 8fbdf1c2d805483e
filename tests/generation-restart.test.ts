/*
 * Runs the real backend as a child process against a sandbox of providers, stops it during a
 * generation and checks that a later process delivers the result without a second paid submission.
 * Each test has its own home folder and sandbox, and the successive backends share both, so stored
 * state and request counts outlive a process. An order is posted, its status is polled until a
 * condition holds, and the submissions the sandbox has seen are counted at the end.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { type ProviderSandbox, startProviderSandbox } from './kit/provider-sandbox.ts';

let home: string;
let sandbox: ProviderSandbox;
/**
 * Holds the latest process; starting another replaces it, so the earlier one must have ended or
 * nothing here would stop it.
 */
let backend: ChildProcess;

beforeEach(async () => {
  home = temporaryFolder('generation-restart');
  sandbox = await startProviderSandbox();
});
afterEach(async () => {
  backend.kill('SIGKILL');
  await sandbox.close();
});

async function startBackend() {
  const key = 'a-key-for-the-sandbox';
  // The given environment replaces the inherited one, which is why PATH is handed on. Port 0 lets
  // the system choose a free port.
  backend = spawn(process.execPath, [join(import.meta.dirname, '../server/index.ts')], {
    env: {
      ...sandbox.settings,
      PATH: process.env.PATH,
      HOME: home,
      PORT: '0',
      LIBRARY_DIR: join(home, 'library'),
      MORLAVEX_CONFIG_DIR: home,
      FAL_API_KEY: key,
      GEMINI_API_KEY: key,
      XAI_API_KEY: key,
      // With it, the backend ends with its standard input, as in the desktop application.
      MORLAVEX_BACKEND_CAPABILITY_TOKEN: 'token',
    },
    stdio: ['pipe', 'pipe', 'inherit'],
  });
  // The first output must name the chosen port, as in localhost:5123.
  const [line] = await once(backend.stdout!.setEncoding('utf8'), 'data');
  return `http://127.0.0.1:${/localhost:(\d+)/.exec(line)?.[1]}`;
}

/** Ends the backend as the shell does when the application is closed. */
async function closeBackend() {
  const ended = once(backend, 'exit');
  backend.stdin!.end();
  await ended;
}

async function statusWhen(
  address: string,
  isReached: (status: Record<string, unknown>) => boolean,
) {
  // Has no limit of its own: a condition that is never met ends with the test's timeout.
  for (;;) {
    const response = await fetch(`${address}/api/generation-status/node?workflowId=flow`);
    const status = (await response.json()) as Record<string, unknown>;
    if (isReached(status)) return status;
    await pause(20);
  }
}

/**
 * Workflow, node and job stay the same, so an order after a restart repeats the earlier one.
 */
const order = (address: string, type: string, request: object) =>
  fetch(`${address}/api/generate-${type}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ workflowId: 'flow', nodeId: 'node', jobId: 'job', ...request }),
  });

const FAL = 'POST /fal/queue/*endpoint';

test.each([
  ['image', 'fal-nano-banana-pro', FAL],
  ['video', 'fal-wan-3', FAL],
  ['video', 'gemini-omni', 'POST /gemini/v1beta/interactions'],
  ['video', 'grok-imagine-video-1.5', 'POST /xai/v1/videos/generations'],
])(
  'one %s by %s is paid for once, even if the backend is killed while it is being made',
  async (type, model, submission) => {
    const killed = await startBackend();
    const request = {
      prompt: 'a fox',
      [`${type}Model`]: model,
      resolution: '480p',
      duration: 3,
    };
    const generate = (address: string) => order(address, type, request);
    // Omni's task is known only when its video is ready.
    await holdAnswers(sandbox, 'GET /gemini/v1beta/files/:name');
    // Caught at once, or the rejection at the kill would go unhandled; the word also proves that
    // no answer had come.
    const broken = generate(killed).catch(() => 'broken');
    await statusWhen(killed, ({ providerTaskId }) => Boolean(providerTaskId));
    backend.kill('SIGKILL');
    expect(await broken).toBe('broken');

    const address = await startBackend();
    expect([200, 202]).toContain((await generate(address)).status);
    const { resultUrl } = await statusWhen(address, ({ status }) => status === 'success');
    const result = await fetch(address + resultUrl);
    expect(result.headers.get('content-type')).toMatch(new RegExp(`^${type}/`));
    expect(await sandbox.requests(submission)).toHaveLength(1);
  },
);

test('a clip whose download is broken off by each closing comes all the same', async () => {
  const download = 'GET /files/:name';
  // Five downloads wait ten minutes each, so every closing meets an unfinished one and the sixth
  // goes through.
  await sandbox.addFault(download, { delayMs: 10 * 60_000, times: 5 });
  const clip = { prompt: 'a fox', videoModel: 'fal-wan-3', resolution: '480p', duration: 3 };
  order(await startBackend(), 'video', clip).catch(() => {});
  for (let closings = 1; closings <= 5; closings += 1) {
    await expect.poll(() => sandbox.requests(download)).toHaveLength(closings);
    await closeBackend();
    if (closings < 5) await startBackend();
  }
  const address = await startBackend();
  // Stops at a failure too, which then shows as a mismatch instead of an endless wait.
  expect(await statusWhen(address, ({ status }) => status !== 'pending')).toMatchObject({
    status: 'success',
  });
  expect(await sandbox.requests(FAL)).toHaveLength(1);
});
