/*
 * Tests the project store together with its list, accounts and documents, on real files in a
 * temporary library. A test either plants a file with `store`, which skips the checks of the code
 * under test, or goes through `save`, and then reads the raw JSON back with `stored`. Calls of
 * `save` act as anna unless another account is given. Each test starts with an empty projects
 * folder, so ids such as 'a' can be used again.
 */
import {
  cpSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { StoredDocument } from '../../../shared/library-documents.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { listWorkflowAccounts, rememberWorkflowAccount } from './workflow-accounts.ts';
import { readWorkflowDocsForAgent, saveWorkflowDocumentMarkdown } from './workflow-docs.ts';
import { listRecentWorkflows, listWorkflows } from './workflow-list.ts';
import {
  deleteWorkflowById,
  getWorkflowById,
  grantWorkflowAccess,
  saveWorkflow,
  updateWorkflowCover,
} from './workflow-store.ts';

const anna = { id: 'anna', email: 'anna@example.com' };
const ben = { id: 'ben', email: 'ben@example.com' };

let library: string;
let workflows: string;
/**
 * The sanitizer passed here returns its input, so nodes are stored as sent.
 */
const save = (workflow: StoredDocument, account: object = anna) =>
  saveWorkflow(workflows, workflow, (nodes) => nodes, account);
const fileOf = (id: string) => join(workflows, `${id}.json`);
/**
 * A string is written as it is, which lets a test plant broken JSON; other values are serialized.
 */
const store = (id: string, document: unknown) =>
  writeFileSync(fileOf(id), typeof document === 'string' ? document : JSON.stringify(document));
const stored = (id: string) => JSON.parse(readFileSync(fileOf(id), 'utf8'));
const idsListed = async (account: object) =>
  (await listWorkflows(workflows, account)).map(({ id }) => id);
const keptCopies = (folder: string) =>
  readdirSync(folder).filter((name) => name.includes('.corrupt-'));

beforeEach(() => {
  library = temporaryFolder('morlavex-workflows');
  workflows = join(library, 'workflows');
  mkdirSync(workflows);
  vi.spyOn(console, 'warn').mockReturnValue();
});
afterEach(() => {
  vi.restoreAllMocks();
});

test('a new project gets an id, its owner and revision 1, whatever revision was expected', () => {
  // With nothing stored there is no revision to compare, so 7 is ignored. The `ownerId` that was
  // sent loses to the account that saves.
  const { id, revision, updatedAt } = save({ title: 'A', expectedRevision: 7, ownerId: 'ben' });
  expect(revision).toBe(1);
  expect(id).toMatch(/^[\da-f]{8}-[\da-f]{4}-4/);
  // The exact comparison also proves that `expectedRevision` isn't written into the file.
  expect(stored(id)).toEqual({
    id,
    title: 'A',
    createdAt: updatedAt,
    updatedAt,
    revision: 1,
    ownerId: 'anna',
    ownerEmail: 'anna@example.com',
    accessAccountIds: [],
  });
});

test('a copy gets the documents of its project, and nobody those of another person’s', async () => {
  store('film (1)', { ownerId: 'anna' });
  const document = { libraryDir: library, sourceFilename: 'Brief.md', markdown: 'A boat' };
  await saveWorkflowDocumentMarkdown({ ...document, workflowId: 'film (1)' });
  const documentsOf = ({ id }: { id: string }) =>
    readWorkflowDocsForAgent(library, id).map(({ content }) => content);
  const expectCopies = () => {
    expect(documentsOf(save({ copyOf: 'film (1)' }))).toEqual(['A boat']);
    expect(documentsOf(save({ copyOf: 'film (1)' }, ben))).toEqual([]);
  };
  expectCopies();
  // Only a part of what another computer has saved may have arrived.
  writeFileSync(join(workflows, 'film (1).json'), '{\n  "ownerId": "anna",\n  "nodes": [');
  // The cut comes after `ownerId`, so what is left still tells whose project it is: anna's copy
  // gets the document, ben's doesn't.
  expectCopies();
});

test('a later save keeps what belongs to the store or to a newer version', () => {
  const kept = {
    createdAt: '2020-01-01T00:00:00.000Z',
    coverUrl: '/library/images/old.png',
    ownerId: 'ben',
    ownerEmail: 'ben@old.example.com',
    accessAccountIds: ['anna'],
    layers: ['of a newer version'],
  };
  // `groups` is stored but not sent again. It belongs to the canvas, so its absence means that it
  // was removed, whereas the unknown `layers` must survive.
  store('a', { id: 'a', title: 'Old', groups: [1], revision: 3, ...kept });
  // Each of these but the title tries to replace a value that the store guards. Anna may save at
  // all because the stored project lists her in `accessAccountIds`.
  const sent = { title: 'New', coverUrl: 'other', ownerId: 'anna', accessAccountIds: ['eve'] };
  expect(save({ id: 'a', expectedRevision: 3, ...sent })).toMatchObject({ revision: 4 });
  const { updatedAt, ...document } = stored('a');
  expect(document).toEqual({ id: 'a', title: 'New', revision: 4, ...kept });
  expect(Date.parse(updatedAt)).toBeGreaterThan(Date.now() - 10_000);
});

// The revision is checked before access, so the last row sends the right revision 3; with a wrong
// one ben would get 409 instead of 404.
test.each([
  ['without an account', { id: 'a', expectedRevision: 3 }, { id: ' ' }, 401, 'Sign in to access'],
  ['outside the folder', { id: '../a' }, anna, 400, 'Invalid project ID'],
  ['with a backslash', { id: '..\\a' }, anna, 400, 'Invalid project ID'],
  ['without a revision', { id: 'a' }, anna, 409, 'Workflow revision is required'],
  ['with a text as revision', { id: 'a', expectedRevision: '3' }, anna, 409, 'is required before'],
  ['of a stale project', { id: 'a', expectedRevision: 2 }, anna, 409, 'changed in another window'],
  ["of someone else's", { id: 'a', expectedRevision: 3 }, ben, 404, 'Workflow not found'],
])('a save %s is refused and changes nothing', (_case, workflow, account, statusCode, message) => {
  store('a', { id: 'a', revision: 3, ownerId: 'anna' });
  const before = readFileSync(fileOf('a'), 'utf8');
  expect(() => save(workflow, account)).toThrow(
    expect.objectContaining({ statusCode, message: expect.stringContaining(message) }),
  );
  expect(readFileSync(fileOf('a'), 'utf8')).toBe(before);
  // '../a' would land beside the projects folder, so the library must hold nothing else.
  expect(readdirSync(library)).toEqual(['workflows']);
});

test('an opening saves on after an answer that it never got, and nobody else over it', () => {
  const mine = (version: number, more = {}) =>
    save({ id: 'a', title: `mine ${version}`, opening: { id: 'mine', version }, ...more });
  const theirs = { id: 'theirs', version: 1 };
  mine(1);
  // The same version again, without a revision, stands for a retry after a lost answer. It is
  // accepted because 1 <= 1 and the opening is the one that saved last.
  expect(mine(1).revision).toBe(2);
  // The sender still believes in revision 1 while 2 is stored; its newer version 4 makes that
  // acceptable.
  expect(mine(4, { expectedRevision: 1, expectedOpening: 'mine' }).revision).toBe(3);
  // Version 3 is older than the stored 4, so it is a late arrival and falls back to the revision
  // check, which it can't pass without a revision.
  expect(() => mine(3)).toThrow('revision is required');
  // The revision matches here, and the opening alone gives the conflict away, as when two
  // computers both reached revision 3.
  const ofSameRevision = { expectedRevision: 3, expectedOpening: 'of another copy' };
  expect(() => save({ id: 'a', opening: theirs, ...ofSameRevision })).toThrow('changed in another');
  save({ id: 'a', opening: theirs, expectedRevision: 3, expectedOpening: 'mine' });
  // The other opening has saved revision 4 by now, so `mine` no longer counts as the last saver
  // and its revision 3 is stale.
  expect(() => mine(5, { expectedRevision: 3 })).toThrow('changed in another');

  // An older version of Morlavex saves fields that it doesn't know unchanged.
  store('a', { ...stored('a'), revision: 5, opening: { id: 'mine', version: 4, revision: 4 } });
  // Version 5 follows 4, so this save would pass if the stored opening still counted. It doesn't,
  // since it names revision 4 while the project is at 5.
  expect(() => mine(5, { expectedRevision: 3 })).toThrow('changed in another');
});

test('a damaged project is kept aside before it is saved anew, and hides no other from the list', async () => {
  // A cut text, an empty file and valid JSON that is no document all count as damage. None names
  // an owner, yet the project is listed for anna.
  for (const damaged of ['{"id":"a","nod', '', 'null']) {
    store('a', damaged);
    store('b', { id: 'b', ownerId: 'anna' });
    // macOS puts such a file beside each one on disks of other systems.
    store('._b', '\0\x05\x16\x07');
    expect(await idsListed(anna)).toEqual(['a', 'b']);
    expect(() => getWorkflowById(workflows, 'a', anna)).toThrow('damaged');
    // The damaged file counts as no project, so no revision is asked for and counting starts again
    // at 1.
    expect(save({ id: 'a' })).toMatchObject({ revision: 1 });
    const [copy = ''] = keptCopies(workflows);
    expect(readFileSync(join(workflows, copy), 'utf8')).toBe(damaged);
    // Removed so that the next round finds just its own copy.
    rmSync(join(workflows, copy));
  }
});

test('a damaged project is listed by its name for those who could open it, until it is whole', async () => {
  // The quotes in the title are escaped in the file, and the node has a title too, so reading the
  // name from a cut file must handle both.
  const { id } = save({ title: 'Lake "at" night', nodes: [{ title: 'Not this' }] });
  const whole = readFileSync(fileOf(id), 'utf8');
  const damaged = { id, title: 'Lake "at" night', isDamaged: true };
  const long = new Date(Date.now() - 60_000);
  // The damage must be handled the same way whether or not the list has read the whole project
  // before.
  for (const isKnown of [false, true]) {
    store(id, whole);
    utimesSync(fileOf(id), long, long);
    if (isKnown) expect((await listWorkflows(workflows, anna))[0]).not.toHaveProperty('isDamaged');
    // The first 150 characters still contain the owner and the title, because ownership is written
    // first.
    store(id, whole.slice(0, 150));
    // The second listing must not lose the name or the mark that the first one found.
    for (const _again of [1, 2]) {
      expect(await listWorkflows(workflows, anna)).toMatchObject([damaged]);
      expect(await listWorkflows(workflows, ben)).toEqual([]);
    }
    // Listing can write to a project, as when it adopts one without an owner, but it must leave a
    // damaged one alone.
    expect(readFileSync(fileOf(id), 'utf8')).toBe(whole.slice(0, 150));
  }
  expect(deleteWorkflowById(workflows, id, ben)).toEqual({ found: false });
  expect(deleteWorkflowById(workflows, id, anna)).toEqual({ found: true });
});

test('a copied file is a project of its own', async () => {
  const { id } = save({ title: 'Lake' });
  const copy = `${id} (conflicted copy)`;
  // The copy still contains the id of the original, so the file name has to decide which project
  // it is.
  cpSync(fileOf(id), fileOf(copy));
  expect((await idsListed(anna)).sort()).toEqual([id, copy]);
  expect(getWorkflowById(workflows, copy, anna)?.id).toBe(copy);
  save({ id: copy, title: 'Copy', expectedRevision: 1 });
  // If the id inside the file were used, the save above would have replaced the original.
  expect(stored(id).title).toBe('Lake');
  deleteWorkflowById(workflows, copy, anna);
  expect(await idsListed(anna)).toEqual([id]);
});

test('a project that cannot be read is not written over', () => {
  // A folder in place of the file makes reading fail for a reason other than damage. Such an error
  // must reach the caller, or a project that is merely unreadable for now could be replaced.
  mkdirSync(fileOf('a'));
  expect(() => save({ id: 'a', expectedRevision: 1 })).toThrow('EISDIR');
});

test('a list holds what the account may open, newest first, and adopts what has no owner', async () => {
  const old = { id: 'old', revision: 5, updatedAt: '2020-01-01T00:00:00.000Z' };
  store('old', old);
  store('shared', {
    id: 'shared',
    ownerId: 'ben',
    accessAccountIds: ['anna'],
    updatedAt: '2021-01-01',
  });
  store('private', { id: 'private', ownerId: 'ben', updatedAt: '2022-01-01' });
  // A date that can't be parsed sorts last instead of upsetting the order.
  store('undated', { id: 'undated', ownerId: 'anna', updatedAt: 'once' });
  for (const _again of ['read', 'from the cache']) {
    expect(await idsListed(anna)).toEqual(['shared', 'old', 'undated']);
    // Adoption adds the owner but leaves revision and date alone, so the project keeps its place
    // in the list and an open canvas can still save.
    expect(stored('old')).toEqual({ ...old, ownerId: 'anna', ownerEmail: 'anna@example.com' });
  }
  // 'old' is missing here because anna listed it first and now owns it.
  expect(await idsListed(ben)).toEqual(['private', 'shared']);
  expect(await idsListed({})).toEqual([]);
  // One entry is taken after skipping one: of shared, old and undated that leaves old. Skipping
  // three leaves nothing.
  expect(await listRecentWorkflows(workflows, 1, 1, anna)).toMatchObject([{ id: 'old' }]);
  expect(await listRecentWorkflows(workflows, 10, 3, anna)).toEqual([]);
});

test('a summary follows every change of its project', async () => {
  const image = (resultUrls: unknown, resultUrl: unknown) => ({
    type: 'Image',
    resultUrls,
    resultUrl,
  });
  // The null entry still counts, which makes four nodes. The repeated '1' appears once, and the
  // video's URL not at all.
  const nodes = [{ type: 'Video', resultUrl: 'v' }, null, image(['1', '1'], '2'), image(null, '3')];
  const { id } = save({ title: 'A', nodes });
  const summary = async () => (await listWorkflows(workflows, anna))[0];
  expect(await summary()).toMatchObject({ title: 'A', nodeCount: 4, imageUrls: ['1', '2'] });
  // The titles have the same length, so the size of the file doesn't give the change away. No
  // nodes are sent, so the stored ones go and the count drops to 0.
  for (const title of ['B', 'C', 'D']) {
    save({ id, title, expectedRevision: stored(id).revision });
    expect(await summary()).toMatchObject({ title, nodeCount: 0, imageUrls: [] });
  }
  // Content that doesn't hold the expected summaries must lead to a fresh read, not to an error or
  // an empty list.
  writeFileSync(join(workflows, '.summaries'), '{"version":1}');
  expect(await summary()).toMatchObject({ title: 'D' });
  deleteWorkflowById(workflows, id, anna);
  expect(await summary()).toBeUndefined();
});

test('a copied library is listed without reading its projects again', async () => {
  const store = (folder: string, text: string) => {
    writeFileSync(join(folder, 'a.json'), text);
    // The time has a fraction finer than a millisecond, so summaries must also be matched for
    // files with such dates.
    utimesSync(join(folder, 'a.json'), 1_700_000_000.1234567, 1_700_000_000.1234567);
  };
  const text = JSON.stringify({ id: 'a', title: 'A', ownerId: 'anna' });
  store(workflows, text);
  // This first listing leaves the summaries on disk, and they are copied along with the projects.
  await listWorkflows(workflows, anna);
  const copy = join(library, 'copy');
  cpSync(workflows, copy, { recursive: true, preserveTimestamps: true });
  // The copied project becomes unreadable with its size and date unchanged. The title 'A' can then
  // come only from the copied summaries.
  store(copy, 'x'.repeat(text.length));
  expect(await listWorkflows(copy, anna)).toMatchObject([{ title: 'A' }]);
});

test('others get their turn while many new projects are read', async () => {
  for (let index = 0; index < 20; index += 1) store(`${index}`, { id: index, ownerId: 'anna' });
  let isListed = false;
  // `finally` ends the loop below even if the listing fails; the error then surfaces where the
  // list is awaited.
  const list = listWorkflows(workflows, anna).finally(() => {
    isListed = true;
  });
  let turns = 0;
  // Each pass is one turn of the event loop. A listing that read all 20 projects in one go would
  // finish within far fewer turns.
  for (; !isListed; turns += 1) await setImmediate();
  expect(turns).toBeGreaterThanOrEqual(20);
  expect(await list).toHaveLength(20);
});

test('a list removes what a killed process left half written', async () => {
  // The leftover is removed although it was written just a moment ago.
  writeFileSync(join(workflows, 'a.json.1-1.tmp'), '{');
  await listWorkflows(workflows, anna);
  expect(readdirSync(workflows)).not.toContain('a.json.1-1.tmp');
});

test('sharing gives access next to the owner, who keeps the revision', () => {
  const { id } = save({});
  const share = (target: object, actor: object = anna) =>
    grantWorkflowAccess(workflows, id, actor, target).found;
  // Ben can't let himself in, since the one who shares needs access already.
  expect(share(ben, ben)).toBe(false);
  expect(share({ id: '' })).toBe(false);
  // Sharing twice, or with the owner, succeeds but adds no entry: the ids go through a set, from
  // which the owner is removed.
  for (const target of [ben, ben, anna]) expect(share(target)).toBe(true);
  // An account that was given access may pass it on.
  expect(share({ id: 'cleo' }, ben)).toBe(true);
  expect(stored(id)).toMatchObject({ accessAccountIds: ['ben', 'cleo'], revision: 1 });
});

test('cover and deletion are for those who may open the project', () => {
  const { id, updatedAt } = save({});
  expect(updateWorkflowCover(workflows, id, 'x', ben)).toEqual({ found: false });
  expect(updateWorkflowCover(workflows, id, 'x', anna)).toEqual({ found: true, coverUrl: 'x' });
  // Revision and date stay as they were, so a canvas that is open can still save after its cover
  // has changed.
  expect(stored(id)).toMatchObject({ coverUrl: 'x', revision: 1, updatedAt });
  expect(deleteWorkflowById(workflows, id, ben)).toEqual({ found: false });
  expect(deleteWorkflowById(workflows, id, anna)).toEqual({ found: true });
  expect(getWorkflowById(workflows, id, anna)).toBeUndefined();
  expect(deleteWorkflowById(workflows, `../workflows/${id}`, anna)).toEqual({ found: false });
});

test('the registry holds each account once, the latest first, and keeps a damaged file aside', () => {
  expect(rememberWorkflowAccount(workflows, { id: '  ' })).toBeUndefined();
  // The id ' a ' is trimmed to 'a', so it moves the existing entry to the front instead of adding
  // a third. The email 7 is no text and becomes empty.
  for (const id of ['a', 'b', ' a ']) rememberWorkflowAccount(workflows, { id, email: 7 });
  expect(listWorkflowAccounts(workflows)).toMatchObject([{ id: 'a', email: '' }, { id: 'b' }]);

  // The second text is valid JSON but no list, and counts as damaged too.
  for (const damaged of ['[{"id":', '{"id":"a"}']) {
    writeFileSync(join(library, 'accounts.json'), damaged);
    expect(listWorkflowAccounts(workflows)).toEqual([]);
    rememberWorkflowAccount(workflows, { id: 'c' });
    expect(listWorkflowAccounts(workflows)).toMatchObject([{ id: 'c' }]);
    // The registry lies in the library, one level above the projects, and so does its copy.
    const [copy = ''] = keptCopies(library);
    expect(readFileSync(join(library, copy), 'utf8')).toBe(damaged);
    rmSync(join(library, copy));
  }
});
