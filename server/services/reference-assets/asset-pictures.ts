/*
 * Stores pictures in the folder of a library asset and returns the public addresses under which
 * the library shows them. A generated PNG is written directly, while a picture from a data URL or
 * the library first goes through a temporary work folder, where it is made usable. Both ways share
 * the naming of files and the layout of category, asset id and file name.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import type { LibraryAsset } from '../../../shared/library-documents.ts';
import { readDataUrl, splitDataUrl } from '../../utils/data-url.ts';
import { makeFolder, writeFileAtomic } from '../../utils/files.ts';
import { randomToken, resolveLibraryFilePath } from '../library/library-paths.ts';
import { UNFINISHED } from '../library/library-sidecar.ts';
import { IMAGE_URL } from '../library/library-store.ts';
import { makeUsable } from '../library/media-intake.ts';

type Owner = Pick<LibraryAsset, 'id' | 'name' | 'category'>;

/** The limit for the part of the file name that comes from the asset's name. */
const LONGEST_NAME = 100;

/** A file name for the picture at this position, counted from 0. */
export function makeAssetFileName(name: string, slot: number, extension: string) {
  // The name "Café Noir!" becomes "caf__noir_", since whatever is not a plain letter or digit
  // turns into an underscore.
  const safeName = name
    .slice(0, LONGEST_NAME)
    .replace(/[^a-z\d]/gi, '_')
    .toLowerCase();
  // The time and the random token keep two pictures for the same slot apart, so an earlier file is
  // not overwritten.
  return `${safeName}_${Date.now()}_${slot + 1}_${randomToken(6)}${extension}`;
}

/**
 * The path must mirror the folders that `folderOf` creates, or the address leads nowhere.
 */
export const buildAssetPublicUrl = ({ category, id }: Owner, filename: string) =>
  `${IMAGE_URL}${category}/${id}/${filename}`;

async function folderOf(libraryAssetsDir: string, { category, id }: Owner) {
  const folder = join(libraryAssetsDir, category, id);
  makeFolder(folder);
  return folder;
}

/** Saves a PNG as one of the asset's pictures and returns its address. */
export async function saveGeneratedAssetBuffer(
  libraryAssetsDir: string,
  asset: Owner,
  slot: number,
  png: Buffer,
) {
  const filename = makeAssetFileName(asset.name, slot, '.png');
  const path = join(await folderOf(libraryAssetsDir, asset), filename);
  writeFileAtomic(path, png);
  return buildAssetPublicUrl(asset, filename);
}

/** Saves a picture from a data URL or from the library as one of the asset's pictures. */
export async function copySourceIntoAssetDir(
  libraryAssetsDir: string,
  asset: Owner,
  slot: number,
  source: string,
) {
  const folder = await folderOf(libraryAssetsDir, asset);
  // The work folder lies inside the asset's folder, so the final rename stays on one file system
  // and the picture appears under its name in one step.
  const work = join(folder, UNFINISHED + randomUUID());
  const received = join(work, 'received');
  try {
    await mkdir(work);
    await fetchSource(source, received);
    const { path, extension } = await makeUsable(undefined, received, work);
    const filename = makeAssetFileName(asset.name, slot, `.${extension}`);
    await rename(path, join(folder, filename));
    return buildAssetPublicUrl(asset, filename);
  } finally {
    // Runs after a failure too, so no half-received file stays behind.
    await rm(work, { recursive: true, force: true });
  }
}

async function fetchSource(source: string, target: string) {
  if (source.startsWith('data:')) {
    const bytes = splitDataUrl(source) && readDataUrl(source);
    if (!bytes) throw new Failure('Invalid data URL format');
    return writeFile(target, bytes);
  }
  // A path without a host can't be parsed as a URL and is used as it stands. The query is cut off
  // before decoding, so an encoded question mark stays part of the name: "/x/a%3Fb.png?t=5"
  // becomes "/x/a?b.png".
  const path = decodeURIComponent((URL.parse(source)?.pathname ?? source).split('?', 1)[0] ?? '');
  const file = resolveLibraryFilePath(path.startsWith('/') ? path : `/${path}`);
  if (!file) throw new Failure(`Source file not found: ${source.slice(0, 200)}`);
  return copyFile(file, target);
}
