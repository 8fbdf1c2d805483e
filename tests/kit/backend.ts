import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { onTestFinished } from 'vitest';
import { createApp } from '../../server/app.ts';
import type { AppLocals } from '../../server/app-locals.ts';
import type { GenerationJobs } from '../../server/db/generation-jobs.ts';
import { createGenerationService } from '../../server/services/generation/index.ts';

/** Starts the backend within the tests' own process, also for a page in a browser. */
export async function serveBackend(
  jobs: GenerationJobs,
  appLocals: AppLocals,
  page: { pageDir?: string; browserKey?: string } = {},
) {
  const generations = createGenerationService({ jobs });
  const parts = { libraryDir: appLocals.LIBRARY_DIR, generationJobs: jobs, generations, appLocals };
  const server = createApp({ ...parts, ...page }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { url, close: () => void server.close() };
}

/** Starts the backend for one test, with a function that calls its routes as the shell does. */
export async function startBackend(jobs: GenerationJobs, appLocals: AppLocals) {
  const { url, close } = await serveBackend(jobs, appLocals);
  onTestFinished(close);

  async function call(path: string, body?: object) {
    const response = await fetch(`${url}/api/${path}`, {
      method: body ? 'POST' : 'GET',
      headers: { 'Content-Type': 'application/json' },
      body: body && JSON.stringify(body),
    });
    // biome-ignore lint/suspicious/noExplicitAny: each test knows what its route answers
    return { status: response.status, body: (await response.json()) as any };
  }
  return { url, call };
}
