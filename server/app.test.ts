/*
 * Runs the complete application on a real port and checks its answers over HTTP. The setup makes a
 * temporary folder with a small built page and a library, and starts one server that all tests
 * share. The cleanup undoes this in order: server, database, folder.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createApp } from './app.ts';
import { createAppLocals } from './app-locals.ts';
import { type AppDatabase, openDatabase } from './db/database.ts';
import { createGenerationJobs } from './db/generation-jobs.ts';
import { createGenerationService } from './services/generation/index.ts';

const folder = mkdtempSync(join(tmpdir(), '.app-'));
let database: AppDatabase;
let server: Server;
let address: string;

beforeAll(async () => {
  const [libraryDir, pageDir] = [join(folder, 'library'), join(folder, 'dist')];
  mkdirSync(pageDir);
  writeFileSync(join(pageDir, 'index.html'), 'the page');
  writeFileSync(join(pageDir, 'style.css'), 'the style');
  // The library folder needs no `mkdirSync` here, because `openDatabase` creates it together with
  // its backups folder.
  database = openDatabase(libraryDir);
  const generationJobs = createGenerationJobs(database);
  const app = createApp({
    libraryDir,
    pageDir,
    generationJobs,
    generations: createGenerationService({ jobs: generationJobs }),
    appLocals: createAppLocals({ libraryDir, configDir: folder }, {}),
  });
  // Port 0 lets the system choose a free port, so the address can be read only once the server is
  // listening.
  server = app.listen(0, '127.0.0.1');
  await once(server, 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => {
  server.close();
  database.getDb().close();
  rmSync(folder, { recursive: true });
});

// Unknown paths get the page, even below `/api`, but a missing script or image must be a 404.
// Otherwise the browser would receive HTML in its place.
test.each([
  { path: '/', status: 200, body: 'the page' },
  { path: '/style.css', status: 200, body: 'the style' },
  { path: '/api/no-such-route', status: 200, body: 'the page' },
  { path: '/assets/index-older.js', status: 404, body: 'Not Found' },
  { path: '/library/images/missing.png', status: 404, body: 'Not Found' },
])('a browser that asks for $path gets $body', async ({ path, status, body }) => {
  const response = await fetch(address + path);
  expect([response.status, await response.text()]).toEqual([status, body]);
});

test('a malformed body is refused with the reason', async () => {
  const headers = { 'Content-Type': 'application/json' };
  // The JSON breaks off after its first key. Parsing fails before the routes are reached, so
  // `/api/x` doesn't have to exist.
  const response = await fetch(`${address}/api/x`, { method: 'POST', headers, body: '{"a"' });
  expect(response.status).toBe(400);
  expect(await response.json()).toEqual({ error: expect.stringMatching(/JSON/) });
});
