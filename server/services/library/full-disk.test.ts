/*
 * Runs the library's stores on a small disk with no room left, and checks that signing in, reading
 * and deleting still work while saves fail with a clear error. One long test shares one disk: it
 * writes projects, a blueprint, an asset and a draft, and then fills the disk. From there the
 * order matters. Each deletion but the last is followed by another fill, so the next one starts
 * without space too, and the room freed by the last lets the save that failed earlier succeed.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { mountSmallDisk } from '../../../tests/kit/full-disk.ts';
import { createAccountCallbacks } from '../../ipc/account-callbacks.ts';
import { createLocalAccountCache } from '../../ipc/local-account-cache.ts';
import { saveAssetHistoryItem } from './asset-history-store.ts';
import { createBlueprint, deleteBlueprintById } from './blueprint-store.ts';
import { createDraftStore } from './draft-store.ts';
import { createLibraryFolders, mediaFoldersOf } from './library-dir.ts';
import { deleteLibraryAssetById, sanitizeAssetEntry, saveLibraryAssets } from './library-store.ts';
import { listWorkflows } from './workflow-list.ts';
import { deleteWorkflowById, getWorkflowById, saveWorkflow } from './workflow-store.ts';

/**
 * May be missing, in which case the test is skipped and there is nothing to remove.
 */
const disk = mountSmallDisk();
afterAll(() => disk?.remove());

const same = (nodes: unknown) => nodes;
const anna = { id: 'anna' };

test.skipIf(!disk)('on a full disk one can sign in, open, and delete to make room', async () => {
  const { folder = '', fill = () => {} } = disk ?? {};
  vi.spyOn(console, 'error').mockReturnValue();
  vi.spyOn(console, 'warn').mockReturnValue();
  createLibraryFolders(folder);
  const workflowsDir = join(folder, 'workflows');
  const blueprintsDir = join(folder, 'blueprints');
  // About 20 kB per project, so that deleting one frees a noticeable amount of room.
  const nodes = ['a'.repeat(20_000)];
  // Written directly, so that these folders have no lock file yet and one project has no owner.
  for (const id of ['a', 'b', 'c']) {
    // Project c has no owner, yet anna is expected to list, open and delete it like her own.
    const owner = id === 'c' ? {} : { ownerId: 'anna' };
    writeFileSync(join(workflowsDir, `${id}.json`), JSON.stringify({ id, nodes, ...owner }));
  }
  createBlueprint(blueprintsDir, { id: 'd', name: 'D', nodes }, same);
  const { libraryAssetsDir } = mediaFoldersOf(folder);
  const picture = join(libraryAssetsDir, 'Style');
  const asset = { id: 'e', imageUrls: ['/library/assets/Style/e.png'] };
  mkdirSync(picture);
  writeFileSync(join(picture, 'e.png'), Buffer.alloc(20_000));
  saveLibraryAssets({ libraryAssetsDir, assets: [sanitizeAssetEntry(asset)] });
  const drafts = createDraftStore(join(folder, 'drafts'));
  const draftOfA = { accountId: 'anna', workflowId: 'a' };
  // Only version 1 has a start; for later versions the condition is false, and spreading false
  // adds no field.
  const change = (version: number) => ({
    opening: { id: 'o', version },
    draft: { title: 'T'.repeat(5000) },
    ...(version === 1 && { start: { isWhole: true } }),
  });
  drafts.append(draftOfA, change(1));

  fill();
  const session = { current: {}, change: vi.fn() };
  const cache = createLocalAccountCache(join(folder, 'local-account.json'));
  const accounts = { session, workflowsDir, cache, traceStartup() {} } as never;
  createAccountCallbacks(accounts).onAuthenticatedAccount({ firebaseUid: 'anna' });
  expect(session.change).toHaveBeenCalledWith({ account: expect.objectContaining(anna) });

  expect(await listWorkflows(workflowsDir, anna)).toHaveLength(3);
  expect(getWorkflowById(workflowsDir, 'c', anna)).toMatchObject({ id: 'c' });
  // Called twice. The revision 0 expected here still fits at the end only if the failed attempt
  // has left the stored project as it was.
  const save = () =>
    saveWorkflow(workflowsDir, { id: 'a', nodes, expectedRevision: 0 }, same, anna);
  expect(save).toThrow('The disk is full.');
  const data = `data:image/png;base64,${btoa('a'.repeat(9000))}`;
  const edited = saveAssetHistoryItem({ ...mediaFoldersOf(folder), type: 'images', data });
  await expect(edited).rejects.toThrow('The disk is full.');
  expect(() => {
    // The loop has no end condition: only an error from append stops it, so a swallowed error
    // would make the test hang.
    for (let version = 2; ; version += 1) drafts.append(draftOfA, change(version));
  }).toThrow('ENOSPC');
  // Neither the failed append nor the failed save may damage what was stored before.
  expect(drafts.read(draftOfA)?.changes[0]).toMatchObject({ version: 1 });
  expect(getWorkflowById(workflowsDir, 'a', anna)).toMatchObject({ nodes });

  expect(deleteWorkflowById(workflowsDir, 'c', anna)).toEqual({ found: true });
  fill();
  expect(deleteBlueprintById(blueprintsDir, 'd')).toEqual({ found: true });
  fill();
  expect(deleteLibraryAssetById({ libraryAssetsDir, assetId: 'e' })).toEqual({ found: true });
  // The picture takes up nearly all of the asset's space, so removing the entry alone would make
  // little room.
  expect(existsSync(join(picture, 'e.png'))).toBe(false);
  fill();
  expect(deleteWorkflowById(workflowsDir, 'b', anna)).toEqual({ found: true });
  expect(save()).toMatchObject({ revision: 1 });
});
