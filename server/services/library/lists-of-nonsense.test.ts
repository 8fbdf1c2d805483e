/*
 * Writes documents whose text fields hold values of wrong types, one document for each value, and
 * lists them with the real function of each kind of folder. Every document must still appear, and
 * each of its text fields must come out as a string or be absent.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { NONSENSE } from '../../../tests/fixtures/nonsense.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { listAssetHistory } from './asset-history-store.ts';
import { listBlueprints } from './blueprint-store.ts';
import { mediaFoldersOf } from './library-dir.ts';
import { listLibraryAssets } from './library-store.ts';
import { listWorkflows } from './workflow-list.ts';

// `texts` names the fields that are spoiled before the listing and checked after it.
test.each([
  {
    folder: 'workflows',
    texts: ['title', 'coverUrl', 'createdAt', 'updatedAt'],
    list: (library: string) => listWorkflows(join(library, 'workflows'), { id: 'anna' }),
  },
  {
    folder: 'blueprints',
    texts: ['name', 'description', 'coverUrl', 'sourceGroupLabel', 'createdAt', 'updatedAt'],
    list: (library: string) => listBlueprints(join(library, 'blueprints')),
  },
  {
    folder: 'images',
    texts: ['prompt', 'createdAt'],
    list: (library: string) =>
      listAssetHistory({ ...mediaFoldersOf(library), type: 'images' }) as object[],
  },
  {
    folder: 'assets',
    texts: ['name', 'url', 'prompt', 'specifics', 'styleId', 'type', 'createdAt', 'updatedAt'],
    list: (library: string) => listLibraryAssets(mediaFoldersOf(library)),
  },
])('nonsense in one of the $folder keeps no other from being listed', async (one) => {
  const { folder, texts, list } = one;
  // One value fills all text fields and the face index of a document. The id, the file name and
  // the nodes stay sound, so that a document can only be lost through the spoiled fields.
  const documents = NONSENSE.map((value, index) => ({
    ...Object.fromEntries([...texts, 'faceIndex'].map((name) => [name, value])),
    id: `${index}`,
    filename: 'a.png',
    nodes: [],
  }));
  const library = temporaryFolder('nonsense');
  const write = (name: string, content: unknown) =>
    writeFileSync(join(library, folder, name), JSON.stringify(content));
  mkdirSync(join(library, folder));
  // Assets share a single index, while the other kinds have one file for each document.
  if (folder === 'assets') write('assets.json', documents);
  else for (const document of documents) write(`${document.id}.json`, document);
  // `await` accepts both a plain list and a promise, so the rows may differ in that.
  const listed: Record<string, unknown>[] = (await list(library)).map((item) => ({ ...item }));
  expect(listed).toHaveLength(NONSENSE.length);
  // A field that is null or missing counts as an empty text here; a number or an object would
  // remain and fail the check.
  const shown = listed.flatMap((item) => texts.map((name) => item[name] ?? ''));
  expect(shown.filter((value) => typeof value !== 'string')).toEqual([]);
});
