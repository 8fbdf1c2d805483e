import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startProviders } from '../sandbox/providers/server.ts';

let home: string;
let providers: Awaited<ReturnType<typeof startProviders>>;
let backend: ChildProcess;

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'generation-restart-'));
  providers = await startProviders({ dataDir: home });
});
afterEach(async () => {
  backend.kill('SIGKILL');
  await providers.close();
  rmSync(home, { recursive: true, maxRetries: 5 });
});

async function startBackend() {
  backend = spawn(process.execPath, [join(import.meta.dirname, '../server/index.ts')], {
    env: {
      ...providers.settings,
      ...{ PATH: process.env.PATH, HOME: home, PORT: '0', LIBRARY_DIR: join(home, 'library') },
      ...{ MORLAVEX_CONFIG_DIR: home, FAL_API_KEY: 'a-key-for-the-sandbox' },
    },
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  const [line] = await once(backend.stdout!.setEncoding('utf8'), 'data');
  return `http://127.0.0.1:${/localhost:(\d+)/.exec(line)?.[1]}`;
}

async function statusWhen(
  address: string,
  isReached: (status: Record<string, unknown>) => boolean,
) {
  for (;;) {
    const response = await fetch(`${address}/api/generation-status/node?workflowId=flow`);
    const status = (await response.json()) as Record<string, unknown>;
    if (isReached(status)) return status;
    await pause(20);
  }
}

test('a picture is paid for once, even if the backend is killed while it is being made', async () => {
  const killed = await startBackend();
  const request = { workflowId: 'flow', nodeId: 'node', jobId: 'job', prompt: 'a fox' };
  const generate = (address: string) =>
    fetch(`${address}/api/generate-image`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ ...request, imageModel: 'fal-nano-banana-pro' }),
    });
  const broken = generate(killed).catch(() => 'broken');
  await statusWhen(killed, ({ providerTaskId }) => Boolean(providerTaskId));
  backend.kill('SIGKILL');
  expect(await broken).toBe('broken');

  const address = await startBackend();
  expect([200, 202]).toContain((await generate(address)).status);
  const { resultUrl } = await statusWhen(address, ({ status }) => status === 'success');
  expect((await fetch(address + resultUrl)).headers.get('content-type')).toMatch(/^image\//);

  const seen = (await (await fetch(`${providers.url}/sandbox/requests`)).json()) as {
    route: string;
  }[];
  expect(seen.filter(({ route }) => route.startsWith('POST /fal/queue'))).toHaveLength(1);
});
