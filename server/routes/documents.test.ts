/*
 * Drives the project, document and blueprint routes over real HTTP, on one Express server with a
 * temporary folder as its library. The server and the folder live until the last test ends, so a
 * project saved by one test is still there for the next; the tests keep apart by using ids of
 * their own, such as `b` and `film`. `ask` turns a short text into a request and returns status
 * and parsed body as a pair, so that one comparison covers both. Within a test the order of the
 * calls matters, since later ones rely on what earlier ones stored.
 */
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import express from 'express';
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest';
import { createLibraryFolders } from '../services/library/library-dir.ts';
import { blueprintRoutes } from './blueprints.ts';
import { projectDocumentRoutes } from './project-documents.ts';
import { workflowRoutes } from './workflows.ts';

const library = mkdtempSync(join(tmpdir(), 'morlavex-documents-'));
/**
 * The same folder names that `routeTable` joins to the library. One test writes a broken file
 * straight into `workflowsDir`, past the routes.
 */
const [workflowsDir, blueprintsDir] = [join(library, 'workflows'), join(library, 'blueprints')];
/**
 * Hands the nodes back unchanged, so that the answers depend on the routes alone.
 */
const sanitizeNodes = (nodes: unknown) => nodes;
let server: Server;

beforeAll(async () => {
  createLibraryFolders(library);
  // Both routers share `/api/workflows`, in the order of the route table: what the document routes
  // don't answer goes on to the workflow routes. Port 0 lets the system pick a free port.
  server = express()
    .use(express.json())
    .use('/api/workflows', projectDocumentRoutes(library))
    .use('/api/workflows', workflowRoutes({ workflowsDir, sanitizeNodes }))
    .use('/api/blueprints', blueprintRoutes({ blueprintsDir, sanitizeNodes }))
    .listen(0, '127.0.0.1');
  // `server.address()` is null until the server listens, and `ask` reads the port from it.
  await once(server, 'listening');
});
// Otherwise a silenced `console.error` would stay silent in the tests that follow.
afterEach(() => vi.restoreAllMocks());
afterAll(() => {
  server.close();
  rmSync(library, { recursive: true, force: true });
});

/**
 * Splits the route at its space, so a space within the path has to be written as `%20`. The answer
 * is always parsed as JSON; an answer of another kind makes the call reject.
 */
async function ask(route: string, content?: object) {
  const [method, path] = route.split(' ');
  const { port } = server.address() as AddressInfo;
  // Without content the body stays undefined, as `fetch` throws for a GET request with a body.
  const response = await fetch(`http://127.0.0.1:${port}/api/${path}`, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: content && JSON.stringify(content),
  });
  return [response.status, await response.json()];
}

const account = { id: 'anna', email: 'anna@example.com' };
/**
 * The same account as above, for requests that carry it in the query instead of the body.
 */
const asAnna = 'accountId=anna&accountEmail=anna%40example.com';

test('a browser saves, lists, opens, shares and deletes a project', async () => {
  const saved = [200, expect.objectContaining({ success: true, id: 'a', revision: 1 })];
  expect(await ask('POST workflows', { id: 'a', title: 'A', account })).toEqual(saved);
  const summary = [200, [expect.objectContaining({ id: 'a', title: 'A' })]];
  expect(await ask(`GET workflows?${asAnna}`)).toEqual(summary);
  // Unusable paging values are no error: `limit=x` and `offset=-3` give the same list as no
  // paging. An offset of 1 then skips the one project there is.
  expect(await ask(`GET workflows/recent?${asAnna}&limit=x&offset=-3`)).toEqual(summary);
  expect(await ask(`GET workflows/recent?${asAnna}&offset=1`)).toEqual([200, []]);

  // The account sent with the save comes back as `ownerEmail`, not as the `account` object itself.
  const [, document] = await ask(`GET workflows/a?${asAnna}`);
  expect(document).toMatchObject({ title: 'A', ownerEmail: 'anna@example.com' });
  expect(document).not.toHaveProperty('account');
  const cover = { success: true, coverUrl: 'c' };
  expect(await ask('PUT workflows/a/cover', { account, coverUrl: 'c' })).toEqual([200, cover]);

  // A project of somebody else looks the same as a missing one. After the move below, the same
  // request gives 200.
  expect((await ask('GET workflows/a?accountId=ben'))[0]).toBe(404);
  const share = { account, targetAccount: { id: 'ben' } };
  expect(await ask('POST workflows/a/move', share)).toEqual([200, { success: true }]);
  expect((await ask('GET workflows/a?accountId=ben'))[0]).toBe(200);
  expect(await ask('POST workflows/a/move', { account })).toEqual([
    404,
    { error: 'Workflow or account not found' },
  ]);
  // Anna can still delete the project after the move, so moving to Ben added him and did not take
  // it from her.
  expect(await ask(`DELETE workflows/a?${asAnna}`)).toEqual([200, { success: true }]);
  const missing = [404, { error: 'Workflow not found' }];
  expect(await ask(`DELETE workflows/a?${asAnna}`)).toEqual(missing);
  // The encoded slashes don't split the path, so the route receives `../../accounts` as one id. It
  // has to get the plain answer for a missing project.
  expect(await ask(`GET workflows/..%2F..%2Faccounts?${asAnna}`)).toEqual(missing);
});

// Covers the ways in which an account can be lacking: no body, a blank id (`%20`), an email
// without an id, and an account given only as the target of a move.
test.each([
  ['POST workflows', { title: 'A' }],
  ['POST workflows', undefined],
  ['GET workflows?accountId=%20', undefined],
  ['GET workflows/recent', undefined],
  ['GET workflows/a?accountEmail=anna%40example.com', undefined],
  ['DELETE workflows/a', undefined],
  ['PUT workflows/a/cover', { coverUrl: 'c', account: { email: 'a' } }],
  ['POST workflows/a/move', { targetAccount: account }],
])('%s without an account is refused', async (route, content) => {
  expect(await ask(route, content)).toEqual([401, { error: 'Sign in to access projects' }]);
});

test('a failed save tells its own status, and both a conflict and a damaged file their code', async () => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  // The first save creates `b`. The second names no revision although the project now exists,
  // which is the conflict.
  await ask('POST workflows', { id: 'b', account });
  expect(await ask('POST workflows', { id: 'b', account })).toEqual([
    409,
    { error: expect.stringContaining('revision is required'), code: 'WORKFLOW_CONFLICT' },
  ]);
  expect(log).toHaveBeenCalledWith('Save workflow error:', expect.any(Error));
  // A lone brace is broken JSON, so the file is found but can't be parsed.
  writeFileSync(join(workflowsDir, 'damaged.json'), '{');
  expect(await ask(`GET workflows/damaged?${asAnna}`)).toEqual([
    500,
    { error: expect.stringContaining('damaged'), code: 'DAMAGED_FILE' },
  ]);
  expect(log).toHaveBeenCalledWith('Load workflow error:', expect.any(Error));
});

test('a browser creates, lists, changes and deletes a blueprint', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const nameless = [400, { error: 'Blueprint name is required' }];
  expect(await ask('POST blueprints', {})).toEqual(nameless);
  // A request without any body must get the same refusal as one with an empty object.
  expect(await ask('POST blueprints')).toEqual(nameless);
  expect((await ask('POST blueprints', { id: 'a', name: 'A' }))[1]).toMatchObject({ name: 'A' });
  expect((await ask('PATCH blueprints/a', { name: 'B' }))[1]).toMatchObject({ name: 'B' });
  expect(await ask('GET blueprints')).toEqual([200, [expect.objectContaining({ name: 'B' })]]);
  // The blueprint was created without nodes, and is read back with an empty list.
  expect((await ask('GET blueprints/a'))[1]).toMatchObject({ id: 'a', nodes: [] });
  expect(await ask('DELETE blueprints/a')).toEqual([200, { success: true }]);
  for (const method of ['GET', 'PATCH', 'DELETE']) {
    expect(await ask(`${method} blueprints/a`)).toEqual([404, { error: 'Blueprint not found' }]);
  }
});

test('a browser attaches documents to a project of its account', async () => {
  await ask('POST workflows', { id: 'film', title: 'Film', account });
  // `ask` can't be used here, since the document travels as raw bytes and its name in a header.
  // Without a name the header is left out altogether. The result holds the error text if there is
  // one, otherwise the stored document.
  const upload = async (name: string | undefined, query = asAnna, id = 'film') => {
    const { port } = server.address() as AddressInfo;
    const response = await fetch(
      `http://127.0.0.1:${port}/api/workflows/${id}/documents?${query}`,
      {
        method: 'POST',
        headers: {
          'Content-Type': 'application/octet-stream',
          ...(name && { 'X-Morlavex-Filename': name }),
        },
        body: '# Idée',
      },
    );
    const { error, document } = (await response.json()) as Record<string, unknown>;
    return [response.status, error ?? document];
  };
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const stored = { name: 'Idée.md', relativePath: 'docs/Idée.md' };
  // The name is percent-encoded for the header, and is stored in its decoded form.
  expect(await upload(encodeURIComponent('Idée.md'))).toEqual([200, stored]);
  // An empty text is not `undefined`, so it replaces the default query and the request has no
  // account.
  expect(await upload('a.md', '')).toEqual([401, 'Sign in to upload project documents']);
  expect(await upload('a.md', 'accountId=bob')).toEqual([404, 'Workflow not found']);
  expect(await upload('a.md', asAnna, 'x')).toEqual([404, 'Workflow not found']);
  expect(await upload(undefined)).toEqual([400, 'Unsupported document type: unknown']);
  // The name ends in the middle of an escape sequence, so it can't be decoded.
  expect(await upload('%E0%A4%A')).toEqual([400, 'Invalid document filename']);
});
