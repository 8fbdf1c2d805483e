/*
 * Checks which drafts remain after a save and after a damaged write. Each test has its own folder
 * and store.
 */
import { appendFileSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createDraftStore, type DraftStore } from './draft-store.ts';

let folder: string;
let drafts: DraftStore;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'morlavex-drafts-'));
  drafts = createDraftStore(folder);
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const unsaved = { accountId: 'ada' };
/**
 * The slash in the id must not lead out of the folder, where the second test looks for the file.
 */
const saved = { accountId: 'ada', workflowId: '../w' };

test('a save keeps only what came after it, under the name that the project got', () => {
  drafts.append(unsaved, 1, { title: 'Lake' });
  drafts.append(unsaved, 2, { title: 'Lake at night' });
  // Version 1 is covered by the save, so only version 2 moves to the saved project.
  drafts.settle(unsaved, saved, 1);
  expect(drafts.read(unsaved)).toEqual([]);
  expect(drafts.read(saved)).toEqual([{ title: 'Lake at night' }]);
  drafts.settle(saved, saved, 2);
  expect(readdirSync(folder)).toEqual([]);
});

test('a line that was cut off costs only itself', () => {
  drafts.append(saved, 1, { title: 'a' });
  // The fragment has no line break at its end, yet version 3 must not be lost with it.
  appendFileSync(join(folder, readdirSync(folder)[0] as string), '\n{"version":2,"dra');
  drafts.append(saved, 3, { title: 'c' });
  expect(drafts.read(saved)).toEqual([{ title: 'a' }, { title: 'c' }]);
  expect(drafts.read({ ...saved, accountId: 'grace' })).toEqual([]);
});
