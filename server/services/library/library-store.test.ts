/*
 * Runs the asset store on real files in a temporary library. Most tests write the index by hand
 * through `store`, then list or delete, and compare the ids and files that are left. `beforeEach`
 * gives each test a new library whose assets folder exists but holds no index yet.
 */
import { existsSync, mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { deleteLibraryAssetById, listLibraryAssets, sanitizeAssetEntry } from './library-store.ts';

let library: string;
let libraryAssetsDir: string;
beforeEach(() => {
  library = temporaryFolder('library-assets');
  libraryAssetsDir = join(library, 'assets');
  mkdirSync(libraryAssetsDir);
});

const store = (entries: unknown) =>
  writeFileSync(join(libraryAssetsDir, 'assets.json'), JSON.stringify(entries));
const idsListed = () => listLibraryAssets({ libraryAssetsDir }).map(({ id }) => id);
const remove = (assetId: string) => deleteLibraryAssetById({ libraryAssetsDir, assetId });

function addFile(path: string) {
  mkdirSync(dirname(join(library, path)), { recursive: true });
  writeFileSync(join(library, path), '');
}

// The face index is kept within the list: 7 with two pictures becomes min(7, 1) = 1, so the URL is
// 'b'. For an empty list, min(2, -1) = -1 is raised to 0.
test.each([
  { stored: { category: 'Scene' }, read: { category: 'Background', type: 'image' } },
  { stored: { category: 'Sound Effect' }, read: { category: 'Sound' } },
  { stored: { category: 'Others', color: 'red' }, read: { category: 'Product', color: 'red' } },
  { stored: { url: 'a' }, read: { imageUrls: ['a'], faceIndex: 0, url: 'a' } },
  { stored: { imageUrls: ['a', 'b'], faceIndex: 7 }, read: { faceIndex: 1, url: 'b' } },
  { stored: { imageUrls: ['a', 'b'], faceIndex: -1 }, read: { faceIndex: 0, url: 'a' } },
  { stored: { imageUrls: [], faceIndex: 2 }, read: { faceIndex: 0, imageUrls: [] } },
  { stored: { createdAt: '2026' }, read: { updatedAt: '2026' } },
])('$stored is read as $read', ({ stored, read }) => {
  expect(sanitizeAssetEntry(stored)).toMatchObject(read);
});

test('lists the last changed first, and nothing without an index', () => {
  expect(idsListed()).toEqual([]);
  store([
    { id: 'old', createdAt: '2026-01-01T00:00:00Z' },
    { id: 'changed', createdAt: '2025-01-01T00:00:00Z', updatedAt: '2026-03-01T00:00:00Z' },
    { id: 'new', createdAt: '2026-02-01T00:00:00Z' },
  ]);
  expect(idsListed()).toEqual(['changed', 'new', 'old']);
  store({});
  // An object is valid JSON but no list. The function itself is passed, so that `expect` can catch
  // what it throws.
  expect(idsListed).toThrow('is damaged');
});

test('a deleted asset takes its whole folder along', () => {
  // This must come before `store`: without an index the reason is the library, afterwards it is
  // the asset.
  expect(remove('a')).toEqual({ found: false, reason: 'library_not_found' });
  store([{ id: 'a', imageUrls: ['/library/assets/Style/a/1.png?t=5'] }, { id: 'b' }]);
  for (const path of ['a/1.png', 'a/unlisted.png', 'b/1.png']) addFile(`assets/Style/${path}`);
  expect(remove('c')).toEqual({ found: false, reason: 'asset_not_found' });
  // The query is cut off, which leaves Style/a/1.png. Its folder lies two levels below the root,
  // so it goes as a whole, with the picture that the index doesn't name.
  expect(remove('a')).toEqual({ found: true });
  expect(idsListed()).toEqual(['b']);
  expect(readdirSync(join(libraryAssetsDir, 'Style'))).toEqual(['b']);
});

// The first address resolves to Style/x.png, whose folder is shared by assets, so at most that one
// file may go. The others lead out of the assets folder, lie directly in it or lack the expected
// beginning.
test.each([
  '/library/assets/Style//x.png',
  '/library/assets/../images/a/x.png',
  '/library/assets/Style/b/../../../images/a/x.png',
  '/library/assets/assets.json',
  '/library/assets/',
  '/library/images/a/x.png',
  'https://example.test/library/assets/Style/b/1.png',
])('deleting an asset with the address %s leaves the files of others', (url) => {
  const others = ['assets/Style/b/1.png', 'images/a/x.png', 'assets/assets.json'];
  for (const path of others) addFile(path);
  // Written after the files, because `addFile` would empty the index.
  store([{ id: 'a', url }]);
  expect(remove('a')).toEqual({ found: true });
  for (const path of others) expect(existsSync(join(library, path)), path).toBe(true);
  expect(idsListed()).toEqual([]);
});
