/*
 * Writes rising counts into the stores of a library and reads each one back, in a loop that ends
 * only when a step throws or the process is stopped. Several processes can do this in one library,
 * each under a writer's name of its own. They share the documents, so a save must keep the counts
 * of the others, by a lock, by a check of the revision or by the store's own means. An importer
 * gets the same table of saving and reading functions without the loop.
 */
import { equal } from 'node:assert/strict';
import { statSync, writeSync } from 'node:fs';
import { join } from 'node:path';
import {
  deleteAssetHistoryItem,
  listAssetHistory,
  saveAssetBuffer,
} from '../../server/services/library/asset-history-store.ts';
import {
  createBlueprint,
  getBlueprintById,
  updateBlueprintById,
} from '../../server/services/library/blueprint-store.ts';
import { mediaFoldersOf } from '../../server/services/library/library-dir.ts';
import {
  loadLibraryAssets,
  sanitizeAssetEntry,
  saveLibraryAssets,
} from '../../server/services/library/library-store.ts';
import {
  listWorkflowAccounts,
  rememberWorkflowAccount,
} from '../../server/services/library/workflow-accounts.ts';
import { listWorkflows } from '../../server/services/library/workflow-list.ts';
import { getWorkflowById, saveWorkflow } from '../../server/services/library/workflow-store.ts';
import { withFolderLock } from '../../server/utils/files.ts';
import type { AssetHistoryItem } from '../../shared/library-documents.ts';

/**
 * A document that several processes write at the same time. `save` stores a count under the name of the
 * writer, and `saved` reads it. There is one for each store of the library.
 */
interface SharedDocument {
  save(library: string, writer: string, count: number): void | Promise<void>;
  saved(library: string, writer: string): number | undefined | Promise<number | undefined>;
}

/**
 * `saveProject`, `openProject` and `findInProjectList` are called here, before the constants below
 * have values. That works because they are hoisted declarations and use those constants only in
 * the functions they return.
 */
export const documents: Record<string, SharedDocument> = {
  'large project': { save: saveProject('large', 500_000), saved: openProject('large') },
  'small project': { save: saveProject('small', 20_000), saved: findInProjectList('small') },
  blueprint: { save: patchBlueprint, saved: findInBlueprint },
  accounts: { save: rememberWriter, saved: findAmongAccounts },
  media: { save: savePicture, saved: findInHistory },
  assets: { save: replaceAsset, saved: findAmongAssets },
};

const account = { id: 'one' };
const workflowsOf = (library: string) => join(library, 'workflows');
/**
 * A project's title holds the counts of all writers as JSON: from `{"a":4,"b":7}`, writer b gets
 * 7. Without a title or an entry the result is undefined.
 */
const countIn = (title: unknown, writer: string) => JSON.parse(String(title ?? '{}'))[writer];

function saveProject(id: string, size: number) {
  return (library: string, writer: string, count: number) => {
    const nodes = ['a'.repeat(size)];
    // Takes no lock. If another writer saves between the reading and the saving, the revision no
    // longer fits and the store refuses. The next round then reads the title again, so that the
    // other's new count is merged and not overwritten.
    for (;;) {
      const stored = getWorkflowById(workflowsOf(library), id, account);
      const title = JSON.stringify({
        ...JSON.parse(String(stored?.title ?? '{}')),
        [writer]: count,
      });
      const project = { id, title, nodes, expectedRevision: stored?.revision };
      try {
        saveWorkflow(workflowsOf(library), project, same, account);
        return;
      } catch (error) {
        if ((error as { code?: string }).code !== 'WORKFLOW_CONFLICT') throw error;
      }
    }
  };
}

function openProject(id: string) {
  return (library: string, writer: string) =>
    countIn(getWorkflowById(workflowsOf(library), id, account)?.title, writer);
}

function findInProjectList(id: string) {
  return async (library: string, writer: string) => {
    // Reads the title from the list, not from the project, so the list has to show the latest save
    // too.
    const projects = await listWorkflows(workflowsOf(library), account);
    return countIn(projects.find((project) => project.id === id)?.title, writer);
  };
}

const blueprintsOf = (library: string) => join(library, 'blueprints');
const same = (nodes: unknown) => nodes;

function patchBlueprint(library: string, writer: string, count: number) {
  const folder = blueprintsOf(library);
  // One lock spans both steps. Otherwise two writers could each find no blueprint, and both create
  // it.
  withFolderLock(folder, () => {
    const { found } = updateBlueprintById(folder, 'shared', { [writer]: count }, same);
    if (!found) createBlueprint(folder, { id: 'shared', name: 'A', [writer]: count }, same);
  });
}

function findInBlueprint(library: string, writer: string) {
  return getBlueprintById(blueprintsOf(library), 'shared')?.[writer] as number | undefined;
}

function rememberWriter(library: string, writer: string, count: number) {
  rememberWorkflowAccount(workflowsOf(library), { id: writer, displayName: String(count) });
}

function findAmongAccounts(library: string, writer: string) {
  const entry = listWorkflowAccounts(workflowsOf(library)).find(({ id }) => id === writer);
  return entry && Number(entry.displayName);
}

const mediaOf = (library: string) => ({ ...mediaFoldersOf(library), type: 'images' as const });

/** The pictures of a writer. It has one at a time, whose prompt is the count. */
function picturesOf(library: string, writer: string) {
  const pictures = listAssetHistory(mediaOf(library)) as AssetHistoryItem[];
  return pictures.filter(({ metadata }) => metadata?.writer === writer);
}

async function savePicture(library: string, writer: string, count: number) {
  const { imagesDir, type } = mediaOf(library);
  // Listed before the saving, so that the new picture isn't among those deleted afterwards. A
  // process that ends in between leaves two pictures, not none, and the next save removes both.
  const earlier = picturesOf(library, writer);
  await saveAssetBuffer({
    targetDir: imagesDir,
    type,
    buffer: Buffer.alloc(50_000, 'a'),
    mimeType: 'image/png',
    prompt: String(count),
    metadata: { writer },
    isPaid: true,
  });
  for (const { id } of earlier) deleteAssetHistoryItem({ ...mediaOf(library), assetId: id });
}

function findInHistory(library: string, writer: string) {
  const countOf = ({ prompt }: AssetHistoryItem) => Number(prompt);
  // After an interrupted save, counts 9 and 10 can both be there, and 10 is the one to find. They
  // are compared as numbers, since as text "9" would come after "10".
  const [latest] = picturesOf(library, writer).sort((a, b) => countOf(b) - countOf(a));
  if (!latest) return undefined;
  // An entry alone isn't enough: its file must be there with all the bytes that `savePicture`
  // wrote.
  equal(statSync(join(library, 'images', latest.filename)).size, 50_000);
  return countOf(latest);
}

function replaceAsset(library: string, writer: string, count: number) {
  const folder = mediaFoldersOf(library);
  // The whole list is written back, so an asset that another writer added after the loading would
  // be lost without the lock.
  withFolderLock(folder.libraryAssetsDir, () => {
    const others = loadLibraryAssets(folder).filter(({ id }) => id !== writer);
    const asset = sanitizeAssetEntry({ id: writer, name: String(count) });
    saveLibraryAssets({ ...folder, assets: [...others, asset] });
  });
}

function findAmongAssets(library: string, writer: string) {
  const asset = loadLibraryAssets(mediaFoldersOf(library)).find(({ id }) => id === writer);
  return asset && Number(asset.name);
}

if (import.meta.main) {
  // The first count has to be a number above those this writer stored before, because
  // `findInHistory` takes the highest.
  const [library = '', writer = '', first] = process.argv.slice(2);
  for (let count = Number(first); ; count += 1) {
    for (const [name, { save, saved }] of Object.entries(documents)) {
      await save(library, writer, count);
      // Reported only once the save is done, so whoever reads `["media",12]` can expect at least
      // 12 in the library, even if the process ends right here. A count can also be stored without
      // having been reported.
      writeSync(1, `${JSON.stringify([name, count])}\n`);
      equal(await saved(library, writer), count, `${name} of ${writer}`);
    }
  }
}
