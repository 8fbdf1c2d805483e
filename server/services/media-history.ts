/*
 * Keeps pictures, clips and sounds as files in one folder per media type, with a sidecar beside
 * each listed file that describes it. Both save functions check the type and the size, then meet
 * in saveMedia, which may convert the bytes before saveAssetBuffer writes them. The listing is
 * built from the sidecars alone, so a file without one is stored and has a URL but does not appear
 * there. Writing and deleting take the same folder lock, while listing takes none.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, rmSync, statSync } from 'node:fs';
import { readFile, stat } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import { Failure } from '../../shared/failure.ts';
import type {
  AssetHistoryItem,
  AssetHistoryPage,
  MediaSaveResult,
  MediaType,
  StoredDocument,
} from '../../shared/library-documents.ts';
import {
  ASSET_TOO_LARGE,
  extensionForMediaType,
  MAX_ASSET_UPLOAD_BYTES,
} from '../../shared/media-types.ts';
import { readDataUrl } from '../utils/data-url.ts';
import { documentPath } from '../utils/document-folder.ts';
import { withFolderLock, writeFileAtomic } from '../utils/files.ts';
import { mediaIdOfTask } from './library-paths.ts';
import { listSidecars, readIfSound, writeSidecar } from './library-sidecar.ts';
import { requireMediaFamily, toShowableMedia } from './media-bytes.ts';

/**
 * Used when neither the file name nor the media type yields an extension.
 */
const FALLBACK_EXTENSIONS = { images: 'png', videos: 'mp4', audios: 'mp3' };

export interface MediaFolders {
  imagesDir: string;
  videosDir: string;
  audiosDir: string;
}

interface MediaItem {
  type: MediaType;
  prompt?: string;
  /** False keeps it out of the history: it belongs to something that is in there. */
  isListed?: boolean;
  /** Somebody has paid for it: it is kept however large it is, and with a part missing. */
  isPaid?: boolean;
  /** The caller's own description. */
  metadata?: unknown;
  /** The provider's task that made it. */
  taskId?: string;
}

/**
 * A Map finds only these three names, whereas a plain object would also answer to inherited ones
 * such as "constructor". Any other type ends in a 400 failure before a path is built.
 */
function folderOf({ imagesDir, videosDir, audiosDir }: MediaFolders, type: MediaType) {
  const folders = new Map([
    ['images', imagesDir],
    ['videos', videosDir],
    ['audios', audiosDir],
  ]);
  const folder = folders.get(type);
  if (folder) return folder;
  throw new Failure('Invalid asset type', { code: 'VALIDATION_ERROR', statusCode: 400 });
}

/** Saves the media of a data URL. */
export async function saveAssetHistoryItem({
  data,
  ...item
}: MediaFolders & MediaItem & { data: unknown }): Promise<MediaSaveResult> {
  const targetDir = folderOf(item, item.type);
  const text = typeof data === 'string' ? data : '';
  // "data:image/PNG;base64,AAAA" gives "image/png". Text of another shape, or data that is no
  // string, gives an empty type, which the family check receives.
  const mimeType = /^data:([^;,]+)[;,]/.exec(text)?.[1]?.toLowerCase() ?? '';
  requireMediaFamily(item.type, mimeType);
  const buffer = readDataUrl(text);
  if (!buffer) throw new Failure('Asset data must be a data URL.');
  return saveMedia({ ...item, targetDir, mimeType, buffer });
}

/** Saves a copy of a file. */
export async function saveAssetHistoryFromFile({
  filePath,
  mimeType,
  ...item
}: MediaFolders & MediaItem & { filePath: string; mimeType: string }): Promise<MediaSaveResult> {
  const targetDir = folderOf(item, item.type);
  requireMediaFamily(item.type, mimeType);
  // Asks the file system for the size first, so that a file over the limit is refused before it is
  // read into memory.
  requireSize((await stat(filePath)).size);
  // "/tmp/Clip.MOV" gives "mov"; a name without an extension takes the fallback of its type.
  const extension = extname(filePath).slice(1).toLowerCase() || FALLBACK_EXTENSIONS[item.type];
  return saveMedia({ ...item, targetDir, mimeType, extension, buffer: await readFile(filePath) });
}

/**
 * A file of exactly the maximum size passes. Payment lifts only the upper limit: empty media is
 * refused either way.
 */
function requireSize(bytes: number, isPaid = false) {
  if (bytes > MAX_ASSET_UPLOAD_BYTES && !isPaid) {
    throw new Failure(ASSET_TOO_LARGE);
  }
  if (bytes === 0) throw new Failure('Assets must not be empty.');
}

interface MediaBytes extends MediaItem {
  targetDir: string;
  buffer: Buffer;
  mimeType: string;
  extension?: string;
}

async function saveMedia(media: MediaBytes) {
  requireSize(media.buffer.length, media.isPaid);
  const { buffer, mimeType } = await toShowableMedia(
    media.type,
    media.buffer,
    media.mimeType,
    media,
  );
  // The extension of the source file holds only while the media type is unchanged. After a
  // conversion it is left undefined, which lets the default in saveAssetBuffer pick one that fits
  // the new type.
  const extension = mimeType === media.mimeType ? media.extension : undefined;
  return saveAssetBuffer({ ...media, buffer, mimeType, extension });
}

/** Writes the media under a new id, and the description that lists it in the history. */
export function saveAssetBuffer({
  targetDir,
  type,
  buffer,
  prompt,
  mimeType,
  extension = extensionForMediaType(mimeType) ?? FALLBACK_EXTENSIONS[type],
  metadata,
  isListed = true,
  taskId,
}: MediaBytes): MediaSaveResult {
  // Without a task the id is the time in milliseconds plus eight random hex digits, which keep
  // apart two saves made in the same millisecond.
  const id = taskId ? mediaIdOfTask(taskId) : `${Date.now()}-${randomUUID().slice(0, 8)}`;
  const filename = `${id}.${extension}`;
  const path = join(targetDir, filename);
  withFolderLock(targetDir, () => {
    // The media goes first, because a listing running at the same moment finds items by their
    // sidecars and must not meet one whose file is still to come.
    writeFileAtomic(path, buffer);
    if (!isListed) return;
    try {
      writeSidecar(targetDir, {
        id,
        filename,
        prompt: prompt || '',
        createdAt: new Date().toISOString(),
        type,
        mimeType,
        ...(typeof metadata === 'object' && metadata && { metadata: metadata as StoredDocument }),
      });
    } catch (error) {
      // Without its sidecar the file could be neither listed nor deleted by id, so it is taken
      // back before the error goes on.
      rmSync(path, { force: true });
      throw error;
    }
  });
  return { success: true, id, filename, url: `/library/${type}/${filename}` };
}

/** Newest first: everything, or with a `limit` one page of it. */
export function listAssetHistory({
  type,
  limit = 0,
  offset = 0,
  ...folders
}: MediaFolders & { type: MediaType; limit?: number; offset?: number }):
  | AssetHistoryItem[]
  | AssetHistoryPage {
  const folder = folderOf(folders, type);
  const ids = listSidecars(folder);
  // A sidecar that can't be read soundly is left out instead of failing the whole list. A page may
  // therefore hold fewer items than its limit, although the total still counts the skipped one.
  const read = (some: string[]) =>
    some.flatMap((id): AssetHistoryItem[] => {
      const sidecar = readIfSound(folder, id);
      return sidecar ? [{ ...sidecar, url: `/library/${type}/${sidecar.filename}` }] : [];
    });

  if (limit <= 0) return read(ids);
  // With 45 items, a limit of 20 and an offset of 40, the slice runs from 40 to 60, yields 5 items
  // and reports no more. A negative offset becomes 0, since slice would otherwise count from the
  // end.
  const first = Math.max(0, offset);
  const end = first + limit;
  return { assets: read(ids.slice(first, end)), total: ids.length, hasMore: end < ids.length };
}

/** Removes the media file and its description. An id that names nothing is no failure. */
export function deleteAssetHistoryItem({
  type,
  assetId,
  ...folders
}: MediaFolders & { type: MediaType; assetId: string }): { success: true } {
  const folder = folderOf(folders, type);
  const path = documentPath(folder, assetId);
  if (path && existsSync(path)) {
    withFolderLock(folder, () => {
      // With an unreadable sidecar the file name is unknown, so just the sidecar is removed.
      const { filename } = readIfSound(folder, assetId) ?? {};
      // The media goes before its sidecar: if this removal throws, the item stays listed and can
      // be deleted again.
      if (filename && isFileIn(folder, filename)) rmSync(join(folder, filename));
      rmSync(path, { force: true });
    });
  }
  return { success: true };
}

/**
 * The name comes out of a stored sidecar, so it must be a bare file name: "../a.png" differs from
 * its base name and fails. ".." passes that comparison but is a directory, which isFile rejects. A
 * missing file gives undefined instead of throwing.
 */
const isFileIn = (folder: string, name: string) =>
  name === basename(String(name)) &&
  statSync(join(folder, name), { throwIfNoEntry: false })?.isFile();
