import { existsSync, realpathSync, rmSync } from 'node:fs';
import { basename, dirname, join, relative, resolve, sep } from 'node:path';
import { normalizeAssetCategory } from '../../../shared/asset-categories.ts';
import { Failure } from '../../../shared/failure.ts';
import { listOf, stringOf, timeTextOf } from '../../../shared/fields.ts';
import type { LibraryAsset, StoredDocument } from '../../../shared/library-documents.ts';
import { isInside } from '../../utils/file-inside.ts';
import {
  DamagedFile,
  readJson,
  unlessMissing,
  withFolderLock,
  writeJson,
} from '../../utils/files.ts';
import { byUpdate } from './document-folder.ts';

interface AssetFolder {
  libraryAssetsDir: string;
}

const TEXTS = ['id', 'prompt', 'specifics', 'styleId', 'createdAt'];

/** An asset with all fields in the current form, whichever version of the application wrote it. */
export function sanitizeAssetEntry(entry: StoredDocument): LibraryAsset {
  const url = stringOf(entry.url);
  const stored = listOf(entry.imageUrls).filter((one) => typeof one === 'string');
  const imageUrls = stored.length > 0 ? stored : url ? [url] : [];
  const face = Number.isFinite(entry.faceIndex) ? (entry.faceIndex as number) : 0;
  const faceIndex = Math.max(0, Math.min(face, imageUrls.length - 1));
  return {
    ...(entry as LibraryAsset),
    ...Object.fromEntries(TEXTS.map((name) => [name, stringOf(entry[name])])),
    name: stringOf(entry.name) ?? '',
    category: normalizeAssetCategory(entry.category),
    url: imageUrls[faceIndex] ?? (url as string),
    imageUrls,
    faceIndex,
    type: stringOf(entry.type) || 'image',
    updatedAt: (timeTextOf(entry.updatedAt) ?? timeTextOf(entry.createdAt)) as string,
  };
}

const indexOf = ({ libraryAssetsDir }: AssetFolder) => join(libraryAssetsDir, 'assets.json');

/** All assets, in the order in which they were created. */
export function loadLibraryAssets(folder: AssetFolder): LibraryAsset[] {
  const entries = readJson(indexOf(folder)) ?? [];
  if (!Array.isArray(entries)) {
    throw new DamagedFile(indexOf(folder), 'it holds no list');
  }
  return entries.filter((entry) => entry && typeof entry === 'object').map(sanitizeAssetEntry);
}

/** The assets that have an id, the newest first. */
export const listLibraryAssets = (folder: AssetFolder) =>
  loadLibraryAssets(folder)
    .filter(({ id }) => id)
    .sort(byUpdate);

/**
 * Replaces the whole list of assets. Load, change and save the list within one `withFolderLock`, so
 * that no other change is lost.
 */
export const saveLibraryAssets = ({
  assets,
  ...folder
}: AssetFolder & { assets: LibraryAsset[] }) => writeJson(indexOf(folder), assets);

export function requireLibraryAsset(folder: AssetFolder, assetId: unknown): LibraryAsset {
  const asset = loadLibraryAssets(folder).find(({ id }) => id === assetId);
  if (asset) return asset;
  throw new Failure(MISSING.asset_not_found, { code: 'NOT_FOUND', statusCode: 404 });
}

/**
 * Changes an asset. The change is applied to the stored version, even if the caller has loaded an
 * older one.
 */
export function changeLibraryAsset(
  folder: AssetFolder,
  assetId: unknown,
  change: (asset: LibraryAsset) => Partial<LibraryAsset>,
): LibraryAsset {
  return withFolderLock(folder.libraryAssetsDir, () => {
    const asset = requireLibraryAsset(folder, assetId);
    const updatedAt = new Date().toISOString();
    const changed = sanitizeAssetEntry({ ...asset, ...change(asset), updatedAt });
    const assets = loadLibraryAssets(folder).map((one) => (one.id === assetId ? changed : one));
    saveLibraryAssets({ ...folder, assets });
    return changed;
  });
}

type Deletion = { found: true } | { found: false; reason: keyof typeof MISSING };

const MISSING = { library_not_found: 'Library not found', asset_not_found: 'Asset not found' };

/** The answer to a deletion. Throws when there was nothing to delete. */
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
    // Delete the pictures first, which makes room for the new list on a full disk.
    for (const url of new Set([asset.url, ...asset.imageUrls])) {
      deleteImage(folder.libraryAssetsDir, url);
    }
    saveLibraryAssets({ ...folder, assets: assets.filter((other) => other !== asset) });
    return { found: true };
  });
}

export const IMAGE_URL = '/library/assets/';

/** Deletes a picture, together with its folder if that belongs to a single asset. */
function deleteImage(libraryAssetsDir: string, url: unknown) {
  const place = placeOf(libraryAssetsDir, url);
  if (!place) return;
  const isAssetFolder = relative(place.root, place.folder).includes(sep);
  rmSync(isAssetFolder ? place.folder : place.file, { recursive: isAssetFolder, force: true });
}

/** Deletes a single picture of an asset. */
export function deleteOwnedAssetFile(libraryAssetsDir: string, url: unknown) {
  const place = placeOf(libraryAssetsDir, url);
  if (place) rmSync(place.file, { force: true });
}

/** The file and the folder of an asset's picture; undefined for any other address. */
function placeOf(libraryAssetsDir: string, url: unknown) {
  if (typeof url !== 'string' || !url.startsWith(IMAGE_URL)) return undefined;
  const [path = ''] = url.slice(IMAGE_URL.length).split('?', 1);
  const file = resolve(libraryAssetsDir, path);
  const root = realpathSync(libraryAssetsDir);
  const folder = unlessMissing(() => realpathSync(dirname(file)));
  // Files directly in the root are not pictures: one of them is the list of assets.
  if (!folder || folder === root || !isInside(root, folder)) return undefined;
  return { root, folder, file: join(folder, basename(file)) };
}
