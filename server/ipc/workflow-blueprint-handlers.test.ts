/*
 * Runs the project and blueprint handlers through a real message registry against a temporary
 * library folder. beforeEach builds a fresh folder, draft store and registry; tests switch
 * accounts by assigning the shared variable active, which the handlers read through a callback at
 * the time of a request. ask sends one request and turns a failure into text of code and message,
 * so that values and refusals can be compared in the same way. Steps within a test build on each
 * other, since they share one folder on disk.
 */
import { existsSync, mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { ProjectAccount } from '../../shared/library-documents.ts';
import { createDraftStore } from '../services/library/draft-store.ts';
import { createLibraryFolders } from '../services/library/library-dir.ts';
import { rememberWorkflowAccount } from '../services/library/workflow-accounts.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { createMessageRegistry } from './message-registry.ts';
import { createMessageTelemetry } from './message-telemetry.ts';
import { createWorkflowBlueprintIpcHandlers } from './workflow-blueprint-handlers.ts';

const anna = { id: 'anna', email: 'anna@example.com', displayName: 'Anna', photoURL: '' };
let libraryDir: string;
let active: ProjectAccount | undefined;
let request: ReturnType<typeof createMessageRegistry>;

beforeEach(() => {
  libraryDir = temporaryFolder('morlavex-handlers');
  createLibraryFolders(libraryDir);
  active = anna;
  request = createMessageRegistry({
    handlers: createWorkflowBlueprintIpcHandlers({
      libraryDir,
      drafts: createDraftStore(join(libraryDir, 'drafts')),
      sanitizeNodes: (nodes) => nodes,
      getActiveAccount: () => active,
    }),
    telemetry: createMessageTelemetry(),
  });
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
});

async function ask(name: string, payload?: object) {
  const answer = await request(name, payload);
  return answer.ok ? answer.value : `${answer.code} ${answer.message}`;
}

test('what was typed after a save was sent outlives it', async () => {
  const keep = (version: number, title: string, start?: object) => {
    const opening = { id: 'o', version };
    return ask('append-draft', { workflowId: 'a', opening, draft: { title }, start });
  };
  await keep(1, 'A', { isWhole: true });
  await keep(2, 'Ab');
  expect(await ask('unsaved-canvases')).toMatchObject([{ workflowId: 'a' }]);
  // This save carries version 1 although version 2 is already in the draft, so version 2 has to
  // remain. The save of version 2 below then leaves no draft at all.
  await ask('save-workflow', { id: 'a', title: 'A', opening: { id: 'o', version: 1 } });
  expect(await ask('read-draft', { workflowId: 'a' })).toMatchObject({
    changes: [{ version: 1 }, { version: 2, draft: { title: 'Ab' } }],
  });
  await ask('save-workflow', { id: 'a', title: 'Ab', opening: { id: 'o', version: 2 } });
  expect(await ask('read-draft', { workflowId: 'a' })).toBeUndefined();
  active = undefined;
  expect(await ask('unsaved-canvases')).toContain('AUTH_REQUIRED');
});

test('the queue of a project stays with it, for the account that asked for it', async () => {
  const { id } = (await ask('save-workflow', { title: 'A' })) as { id: string };
  await ask('keep-queue', { workflowId: id, queue: '{"queue":[]}' });
  // Saving the project again must leave its queue alone. The first save gave revision 1, which is
  // what expectedRevision names.
  await ask('save-workflow', { id, title: 'A', expectedRevision: 1 });
  expect(await ask('read-queue', { workflowId: id })).toBe('{"queue":[]}');
  const change = { workflowId: id, lineCount: 1, lines: [[0, '{"queue":[{}]}']] };
  expect(await ask('change-queue', { ...change, firstLine: 'another' })).toContain('QUEUE_UNKNOWN');
  await ask('change-queue', { ...change, firstLine: '{"queue":[]}' });
  expect(await ask('read-queue', { workflowId: id })).toBe('{"queue":[{}]}');
  // Queues are filed under account and project, so ben gets null for the same id. Back as anna,
  // the null after the deletion shows that the queue went with the project.
  active = { ...anna, id: 'ben' };
  expect(await ask('read-queue', { workflowId: id })).toBeNull();
  active = anna;
  await ask('delete-workflow', { workflowId: id });
  expect(await ask('read-queue', { workflowId: id })).toBeNull();
});

test('it is known what waits until its project is open again', async () => {
  // Two of these wait: the queued ones whose held is absent or false. The held, running and
  // finished jobs and the null entry don't count, hence the 2 expected for 'a'.
  const jobs = [
    { status: 'queued' },
    { status: 'queued', held: false },
    { status: 'queued', held: true },
    { status: 'running' },
    { status: 'done' },
    null,
  ];
  // The queue of 'b' starts at the third job, so nothing in it waits and the project must be left
  // out rather than listed with 0. 'gone' has two waiting jobs but is deleted below.
  const queues = { a: { queue: jobs }, b: { queue: jobs.slice(2) }, gone: { queue: jobs } };
  for (const [workflowId, queue] of Object.entries(queues)) {
    await ask('save-workflow', { id: workflowId, title: workflowId });
    await ask('keep-queue', { workflowId, queue: JSON.stringify(queue) });
  }
  await ask('delete-workflow', { workflowId: 'gone' });
  // A project without a title, whose queue isn't JSON, must not make the request for the others
  // fail.
  await ask('save-workflow', { id: 'odd' });
  await ask('keep-queue', { workflowId: 'odd', queue: 'no queue' });
  expect(await ask('waiting-queues')).toEqual([{ workflowId: 'a', title: 'a', count: 2 }]);
  active = { ...anna, id: 'ben' };
  expect(await ask('waiting-queues')).toEqual([]);
});

test('a project is saved, listed, shared with an account of this device and deleted', async () => {
  for (const id of ['ben', 'anna']) rememberWorkflowAccount(join(libraryDir, 'workflows'), { id });
  expect(await ask('save-workflow', { id: 'a', title: 'A' })).toMatchObject({ revision: 1 });
  expect(await ask('set-cover', { workflowId: 'a', coverUrl: 'c' })).toMatchObject({
    coverUrl: 'c',
  });
  expect(await ask('recent-workflows')).toMatchObject([{ title: 'A', coverUrl: 'c' }]);
  expect(await ask('get-workflow', { workflowId: 'a' })).toMatchObject({ ownerId: 'anna' });

  const accounts = () => ask('workflow-accounts', { workflowId: 'a' });
  expect(await accounts()).toMatchObject([{ id: 'ben', lastSeenAt: expect.any(String) }]);
  const move = { workflowId: 'a', targetAccountId: 'ben' };
  // The move adds access for ben and takes none from anna: no account is left to offer, and anna
  // can still delete the project.
  expect(await ask('move-workflow', move)).toEqual({ success: true });
  expect(await accounts()).toEqual([]);

  const documents = join(libraryDir, 'workspaces/a/docs');
  mkdirSync(documents, { recursive: true });
  expect(await ask('delete-workflow', { workflowId: 'a' })).toEqual({ success: true });
  expect(existsSync(documents)).toBe(false);
  for (const name of ['get-workflow', 'delete-workflow', 'workflow-accounts']) {
    expect(await ask(name, { workflowId: 'a' })).toBe('NOT_FOUND Workflow not found');
  }
});

// The space in the id matters here: whatever happens to a documents folder of that name, the
// request must still answer with success.
test('a project whose id is no folder name for documents can be deleted', async () => {
  await ask('save-workflow', { id: 'my project' });
  expect(await ask('delete-workflow', { workflowId: 'my project' })).toEqual({ success: true });
});

test('without an account nothing is told or changed about projects', async () => {
  active = undefined;
  const refused = 'AUTH_REQUIRED Sign in to access projects';
  const workflowId = 'a';
  expect(await ask('save-workflow', { id: 'a' })).toBe(refused);
  expect(await ask('recent-workflows')).toBe(refused);
  expect(await ask('set-cover', { workflowId, coverUrl: 'c' })).toBe(refused);
  for (const name of ['get-workflow', 'delete-workflow', 'workflow-accounts']) {
    expect(await ask(name, { workflowId })).toBe(refused);
  }
  // The target is looked up before the signed-in account, and this fresh library has no remembered
  // accounts, so the answer is NOT_FOUND instead of the refusal.
  expect(await ask('move-workflow', { workflowId, targetAccountId: 'ben' })).toBe(
    'NOT_FOUND Account not found on this device',
  );
  // The refused save must not have left a file behind.
  expect(readdirSync(join(libraryDir, 'workflows'))).toEqual([]);
});

test('blueprints need no account', async () => {
  active = undefined;
  const blueprintId = 'b';
  expect(await ask('create-blueprint', { id: 'b', name: 'B' })).toMatchObject({ nodes: [] });
  const renamed = await ask('update-blueprint', { blueprintId, name: 'C' });
  expect(renamed).toMatchObject({ id: 'b', name: 'C' });
  // The id only addresses the blueprint. Passed on with the patch, it could end up among the
  // stored fields.
  expect(renamed).not.toHaveProperty('blueprintId');
  expect(await ask('list-blueprints')).toMatchObject([{ name: 'C' }]);
  expect(await ask('delete-blueprint', { blueprintId })).toEqual({ success: true });
  for (const name of ['get-blueprint', 'update-blueprint', 'delete-blueprint']) {
    expect(await ask(name, { blueprintId })).toBe('NOT_FOUND Blueprint not found');
  }
});
