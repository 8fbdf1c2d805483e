/*
 * Starts the real backend as a child process on a library whose database already holds a hundred
 * running film jobs, while a local service plays the provider. The jobs must be written before the
 * process starts, so that it finds them at startup. The service holds back the films, and the test
 * orders a picture during that wait. Once the films are let go, all of them must reach the
 * library.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { openDatabase } from '../server/db/database.ts';
import { createGenerationJobs } from '../server/db/generation-jobs.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { startLocalService } from '../shared/testing/local-service.ts';

const JOBS = 100;
const AT_ONCE = 8;

test('a hundred films that finished without the backend keep nobody waiting', async () => {
  const home = temporaryFolder('recovery-load');
  const library = join(home, 'library');
  mkdirSync(join(library, 'videos'), { recursive: true });
  const jobs = createGenerationJobs(openDatabase(library));
  for (let index = 0; index < JOBS; index += 1) {
    jobs.saveGenerationJob({
      jobId: `job-${index}`,
      workflowId: 'flow',
      nodeId: `node-${index}`,
      type: 'video',
      status: 'running',
      providerId: 'fal',
      model: 'fal-wan-3',
      prompt: 'A fox',
      providerTaskId: `film-${index}`,
      providerTaskKind: 'alibaba/wan',
    });
  }
  // Names that begin with a dot don't count.
  const savedFilms = () =>
    readdirSync(join(library, 'videos')).filter((name) => /^[^.].*\.json$/.test(name)).length;

  // One promise holds every film, so the number asked for stays at the limit until it is resolved.
  const release = Promise.withResolvers<void>();
  let askedFilms = 0;
  await using fal = await startLocalService(async ({ method, path }) => {
    if (path === '/film') {
      askedFilms += 1;
      await release.promise;
      return { body: 'a film' };
    }
    if (path === '/picture') return { body: 'a picture' };
    if (method === 'POST') return { body: { request_id: 'picture' } };
    if (path.includes('/status')) return { body: { status: 'COMPLETED' } };
    // The exact paths and the status have to be dealt with above, because "/film" and a film's
    // status path contain "film" too.
    return path.includes('film')
      ? { body: { video: { url: `${fal.url}/film` } } }
      : { body: { images: [{ url: `${fal.url}/picture` }] } };
  });
  const backend = spawn(process.execPath, [join(import.meta.dirname, '../server/index.ts')], {
    env: {
      PATH: process.env.PATH,
      HOME: home,
      MORLAVEX_CONFIG_DIR: home,
      PORT: '0',
      LIBRARY_DIR: library,
      FAL_API_KEY: 'a-key',
      MORLAVEX_FAL_QUEUE_URL: fal.url,
    },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  onTestFinished(async () => {
    backend.kill('SIGKILL');
    await once(backend, 'close');
  });
  // Port 0 lets the system choose, so the port is read from what the backend prints first.
  const [line] = await once(backend.stdout.setEncoding('utf8'), 'data');
  await expect.poll(() => askedFilms).toBe(AT_ONCE);

  const address = `http://127.0.0.1:${/localhost:(\d+)/.exec(line)?.[1]}/api/generate-image`;
  const picture = { imageModel: 'fal-nano-banana-pro', prompt: 'A hare', nodeId: 'new' };
  const { status } = await fetch(address, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify(picture),
  });
  // No film is saved and no ninth is asked for, yet the picture is answered.
  expect([status, savedFilms(), askedFilms]).toEqual([200, 0, AT_ONCE]);

  release.resolve();
  await expect.poll(() => savedFilms()).toBe(JOBS);
});
