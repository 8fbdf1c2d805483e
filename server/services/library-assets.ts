/*
 * Keeps the library's assets in one JSON index and deletes them together with their pictures.
 * Entries are normalized whenever they are loaded, and a save replaces the whole list. A deletion
 * loads, changes and saves the index under the folder's lock, then removes the files that the
 * entry's URLs point to, provided that they lie in a subfolder of the library.
 */
import { existsSync, realpathSync, rmSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { normalizeAssetCategory } from '../../shared/asset-categories.ts';
import { Failure } from '../../shared/failure.ts';
import type { LibraryAsset, StoredDocument } from '../../shared/library-documents.ts';
import { byUpdate } from '../utils/document-folder.ts';
import { isInside } from '../utils/file-inside.ts';
import { DamagedFile, readJson, unlessMissing, withFolderLock, writeJson } from '../utils/files.ts';

interface AssetFolder {
  libraryAssetsDir: string;
}

/** The entry as every reader may trust it, whichever version wrote it. */
export function sanitizeAssetEntry(entry: StoredDocument): LibraryAsset {
  const { url, imageUrls: stored, faceIndex: face = 0 } = entry as Partial<LibraryAsset>;
  const hasImages = Array.isArray(stored) && stored.length > 0;
  // An entry with only a `url` gets a list of one, and an entry with neither an empty list.
  const imageUrls = hasImages ? stored : url ? [url] : [];
  // Among three pictures, 5 becomes 2, and -1 or unreadable text becomes 0. With no pictures the
  // upper bound is -1, which the outer `Math.max` raises to 0.
  const faceIndex = Math.max(0, Math.min(Number(face) || 0, imageUrls.length - 1));
  return {
    ...(entry as LibraryAsset),
    category: normalizeAssetCategory(entry.category),
    url: imageUrls[faceIndex] ?? (url as string),
    imageUrls,
    faceIndex,
    type: (entry.type as string) || 'image',
    updatedAt: (entry.updatedAt || entry.createdAt) as string,
  };
}

const indexOf = ({ libraryAssetsDir }: AssetFolder) => join(libraryAssetsDir, 'assets.json');

/** In the order of their creation. */
export function loadLibraryAssets(folder: AssetFolder): LibraryAsset[] {
  const entries = readJson(indexOf(folder)) ?? [];
  // Throwing matters: if damage were read as an empty list, the next save would overwrite the file
  // with it.
  if (!Array.isArray(entries)) {
    throw new DamagedFile(`${indexOf(folder)} is damaged: it holds no list`);
  }
  return entries.filter((entry) => entry && typeof entry === 'object').map(sanitizeAssetEntry);
}

/** Newest first. */
export const listLibraryAssets = (folder: AssetFolder) => loadLibraryAssets(folder).sort(byUpdate);

/**
 * Replaces the whole index. What was loaded before a wait is old by then: load, change and save in
 * one `withFolderLock`.
 */
export const saveLibraryAssets = ({
  assets,
  ...folder
}: AssetFolder & { assets: LibraryAsset[] }) => writeJson(indexOf(folder), assets);

/**
 * The reasons are the keys of `MISSING`, so a new reason can't be used without a message.
 */
type Deletion = { found: true } | { found: false; reason: keyof typeof MISSING };

const MISSING = { library_not_found: 'Library not found', asset_not_found: 'Asset not found' };

/** What the page hears of a deletion. */
export function answerDeletion(deletion: Deletion): { success: true } {
  if (deletion.found) return { success: true };
  throw new Failure(MISSING[deletion.reason], { code: 'NOT_FOUND', statusCode: 404 });
}

export function deleteLibraryAssetById({
  assetId,
  ...folder
}: AssetFolder & { assetId: string }): Deletion {
  if (!existsSync(indexOf(folder))) return { found: false, reason: 'library_not_found' };
  return withFolderLock(folder.libraryAssetsDir, () => {
    const assets = loadLibraryAssets(folder);
    const asset = assets.find(({ id }) => id === assetId);
    if (!asset) return { found: false, reason: 'asset_not_found' };
    // The index is saved before the files go. If removing a file fails, a stray picture remains,
    // but no entry that points to a missing one. The comparison is by object, so of two entries
    // with the same ID only the first leaves.
    saveLibraryAssets({ ...folder, assets: assets.filter((other) => other !== asset) });
    for (const url of new Set([asset.url, ...asset.imageUrls])) {
      deleteImage(folder.libraryAssetsDir, url);
    }
    return { found: true };
  });
}

const IMAGE_URL = '/library/assets/';

/** Removes the picture, and all of the folder if it is an asset's own. */
function deleteImage(libraryAssetsDir: string, url: unknown) {
  // Pictures kept elsewhere, such as on the web, are left alone.
  if (typeof url !== 'string' || !url.startsWith(IMAGE_URL)) return;
  // `/library/assets/cats/a1/front.png?v=2` gives `cats/a1/front.png`.
  const [path = ''] = url.slice(IMAGE_URL.length).split('?', 1);
  const file = resolve(libraryAssetsDir, path);
  const root = realpathSync(libraryAssetsDir);
  // Resolving links on both sides compares real locations, so a linked folder that leads out of
  // the library is noticed. If the folder is gone, there is nothing to remove.
  const folder = unlessMissing(() => realpathSync(dirname(file)));
  // The index itself lies in the root.
  if (!folder || folder === root || !isInside(root, folder)) return;
  // A separator means at least two levels: for `cats/a1/front.png` the whole folder `cats/a1`
  // goes, for `cats/front.png` only the file, since others may share `cats`.
  const isAssetFolder = relative(root, folder).includes(sep);
  rmSync(isAssetFolder ? folder : join(folder, basename(file)), {
    recursive: isAssetFolder,
    force: true,
  });
}
