/*
 * Exercises the draft store on a temporary folder, mostly as a sequence of changes from one
 * opening of a project. What matters is the interplay of the file with the store's memory of the
 * latest change: it decides whether a change may be appended, needs a new start or follows a save.
 * Making a second store on the same folder imitates a restart, which keeps the files but forgets
 * that memory.
 */
import { hash } from 'node:crypto';
import { appendFileSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createDraftStore, type DraftStore } from './draft-store.ts';

let folder: string;
let drafts: DraftStore;
beforeEach(() => {
  folder = temporaryFolder('morlavex-drafts');
  drafts = createDraftStore(folder);
});

/**
 * As a file name, this id would lead out of the folder. The store hashes account and id together
 * instead.
 */
const lake = { accountId: 'ada', workflowId: '../w' };
const start = { isWhole: true };
const keep = (version: number, title: string, more = {}) =>
  drafts.append(lake, { opening: { id: 'first', version }, draft: { title }, ...more });
const titles = () => drafts.read(lake)?.changes.map(({ draft }) => draft.title);

test('a save keeps only what came after it, and what follows stands on that save', () => {
  keep(1, 'Lake', { start });
  expect(drafts.readUnsaved('ada')).toMatchObject([{ workflowId: '../w', openingId: 'first' }]);
  expect(drafts.readUnsaved('grace')).toEqual([]);
  keep(2, 'Lake at night');
  // Version 2 is already in the draft, so saving version 1 removes nothing, and both titles stay.
  drafts.removeSavedChanges(lake, { id: 'first', version: 1 }, 1);
  expect(titles()).toEqual(['Lake', 'Lake at night']);
  drafts.removeSavedChanges(lake, { id: 'first', version: 2 }, 2);
  expect(readdirSync(folder)).toEqual([]);
  // Needs no start, because the store remembered the save and writes it as the base of the new
  // file. With a base, the draft no longer counts as unsaved.
  keep(3, 'Lake at dawn');
  expect(drafts.read(lake)).toMatchObject({ base: { revision: 2, openingId: 'first' } });
  expect(drafts.readUnsaved('ada')).toEqual([]);
});

test('a change whose draft began elsewhere is refused, so that none has a gap', () => {
  keep(1, 'a', { start });
  drafts = createDraftStore(folder);
  expect(() => keep(2, 'b')).toThrow('start anew');
  // A start replaces the whole file, so "a" is gone afterwards.
  keep(3, 'c', { start });
  const other = { opening: { id: 'second', version: 1 }, draft: { title: 'd' } };
  expect(() => drafts.append(lake, other)).toThrow('start anew');
  expect(titles()).toEqual(['c']);
});

test('a line that was cut off costs only itself', () => {
  keep(1, 'a', { start });
  // The cut-off line has no line break at its end. The next change begins with one, so it is not
  // glued to the broken line.
  appendFileSync(join(folder, readdirSync(folder)[0] as string), '\n{"version":2,"dra');
  keep(3, 'c');
  expect(titles()).toEqual(['a', 'c']);
  expect(drafts.read({ ...lake, accountId: 'grace' })).toBeUndefined();
});

test('drafts of versions that kept one for all unnamed canvases are still found', () => {
  const keepOlder = (workflowId: string) => {
    // Older files share the hashed name but have another ending and no header line.
    const name = hash('sha256', JSON.stringify(['ada', workflowId]));
    writeFileSync(join(folder, `${name}.jsonl`), '\n{"version":7,"draft":{"title":"Old"}}');
  };
  keepOlder('');
  keepOlder('../w');
  // Only the older draft with the empty id is listed. The other is found by its own key, and is
  // not whole because it has an id.
  expect(drafts.readUnsaved('ada')).toMatchObject([{ workflowId: '', isWhole: true }]);
  expect(drafts.read(lake)).toMatchObject({ isWhole: false, begunAt: expect.any(Number) });
  for (const workflowId of ['', '../w']) drafts.discard({ accountId: 'ada', workflowId });
  expect(readdirSync(folder)).toEqual([]);
});
