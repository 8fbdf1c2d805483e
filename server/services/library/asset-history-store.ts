import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, rmSync, statSync } from 'node:fs';
import { copyFile, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { Failure, invalidRequest } from '../../../shared/failure.ts';
import { stringOf, timeTextOf } from '../../../shared/fields.ts';
import type {
  AssetHistoryItem,
  AssetHistoryPage,
  MediaSaveResult,
  MediaType,
  StoredDocument,
} from '../../../shared/library-documents.ts';
import {
  ASSET_TOO_LARGE,
  extensionForMediaType,
  getAssetMimeTypeForExtension,
  MAX_ASSET_UPLOAD_BYTES,
} from '../../../shared/media-types.ts';
import { readDataUrl } from '../../utils/data-url.ts';
import {
  isDocumentName,
  makeFolder,
  moveFile,
  withFolderLock,
  withReadableMessage,
} from '../../utils/files.ts';
import { documentPath } from './document-folder.ts';
import { mediaIdForTask } from './library-paths.ts';
import { listSidecars, readIfSound, UNFINISHED, writeSidecar } from './library-sidecar.ts';
import { makeUsable, recogniseFile } from './media-intake.ts';
import { holdsOnlySound } from './media-recordings.ts';

const KINDS = { images: 'image', videos: 'video', audios: 'audio' } as const;
const FALLBACK_EXTENSIONS = { images: 'png', videos: 'mp4', audios: 'mp3' };

export interface MediaFolders {
  imagesDir: string;
  videosDir: string;
  audiosDir: string;
}

interface MediaItem {
  type: MediaType;
  prompt?: string;
  /** False for a file that belongs to another item of the history and is not listed by itself. */
  isListed?: boolean;
  /** True for a paid result. It is kept even if it is too large or incomplete. */
  isPaid?: boolean;
  /** Details that the caller wants to store with the file. */
  metadata?: unknown;
  /** The id of the provider's task that made the file. */
  taskId?: string;
}

function folderOf({ imagesDir, videosDir, audiosDir }: MediaFolders, type: MediaType) {
  const folders = new Map([
    ['images', imagesDir],
    ['videos', videosDir],
    ['audios', audiosDir],
  ]);
  const folder = folders.get(type);
  if (folder) return folder;
  throw invalidRequest('Invalid asset type');
}

/** Saves the media of a data URL. */
export async function saveAssetHistoryItem({
  data,
  ...item
}: MediaFolders & MediaItem & { data: unknown }): Promise<MediaSaveResult> {
  const targetDir = folderOf(item, item.type);
  const text = typeof data === 'string' ? data : '';
  const mimeType = /^data:([^;,]+)[;,]/.exec(text)?.[1]?.toLowerCase() ?? '';
  requireMediaFamily(item.type, mimeType);
  const buffer = readDataUrl(text);
  if (!buffer) throw new Failure('Asset data must be a data URL.');
  return saveAssetBuffer({ ...item, targetDir, mimeType, buffer });
}

/** A file that is added to the library. */
interface GivenFile {
  filePath: string;
  mimeType: string;
  /** True when the file may be moved instead of copied. */
  isTemporary?: boolean;
}

/** Saves a copy of a file without loading it into memory. */
export async function saveAssetHistoryFromFile({
  filePath,
  mimeType,
  isTemporary = false,
  ...item
}: MediaFolders & MediaItem & GivenFile): Promise<MediaSaveResult> {
  const targetDir = folderOf(item, item.type);
  requireMediaFamily(item.type, mimeType);
  requireSize((await stat(filePath)).size, item.isPaid);
  return saveMedia({ ...item, targetDir, mimeType }, (path) =>
    isTemporary ? rename(filePath, path) : copyFile(filePath, path),
  );
}

/** Saves media while they are being received. */
export async function saveAssetStream({
  parts,
  mimeType,
  ...item
}: MediaFolders & MediaItem & { parts: AsyncIterable<Uint8Array>; mimeType: string }) {
  const targetDir = folderOf(item, item.type);
  requireMediaFamily(item.type, mimeType);
  return saveMedia({ ...item, targetDir, mimeType }, (path) => writeFile(path, measured(parts)));
}

async function* measured(parts: AsyncIterable<Uint8Array>) {
  let size = 0;
  for await (const part of parts) {
    size += part.length;
    requireSize(size);
    yield part;
  }
  requireSize(size);
}

/** Saves media from memory. */
export function saveAssetBuffer({ buffer, ...media }: NewMedia & { buffer: Uint8Array }) {
  requireSize(buffer.length, media.isPaid);
  return saveMedia(media, (path) => writeFile(path, buffer));
}

/** The MIME type of a file whose type the system doesn't know. */
const UNNAMED = 'application/octet-stream';

function requireMediaFamily(type: MediaType, mimeType: string) {
  const kind = KINDS[type];
  if (mimeType.startsWith(`${kind}/`) || mimeType === UNNAMED) return;
  throw new Failure(`Unsupported ${kind} type.`);
}

function requireSize(bytes: number, isPaid = false) {
  if (bytes > MAX_ASSET_UPLOAD_BYTES && !isPaid) {
    throw new Failure(ASSET_TOO_LARGE);
  }
  if (bytes === 0) throw new Failure('Assets must not be empty.');
}

interface NewMedia extends MediaItem, Partial<Pick<MediaFolders, 'audiosDir'>> {
  targetDir: string;
  /** The MIME type that the caller names. The real format is recognised by the content. */
  mimeType: string;
}

async function saveMedia(media: NewMedia, fill: (path: string) => Promise<void>) {
  const folder = join(media.targetDir, UNFINISHED + randomUUID());
  const received = join(folder, 'received');
  try {
    makeFolder(folder);
    await fill(received);
    if (media.isPaid) return enterHistory(media, received, await extensionOfPaid(received, media));
    const { audiosDir } = media;
    // The name of an MP4 doesn't tell that it holds sound alone.
    const isSound = media.type === 'videos' && audiosDir && (await holdsOnlySound(received));
    const item: NewMedia = isSound ? { ...media, type: 'audios', targetDir: audiosDir } : media;
    const { path, extension } = await makeUsable(KINDS[item.type], received, folder);
    return enterHistory(item, path, extension);
  } catch (error) {
    throw withReadableMessage(error);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

/** The file extension for a paid result, which is stored unchanged. */
async function extensionOfPaid(path: string, { type, mimeType }: NewMedia) {
  const format = await recogniseFile(path);
  const actual = format?.kind === KINDS[type] ? format.extensions[0] : undefined;
  return actual ?? extensionForMediaType(mimeType) ?? FALLBACK_EXTENSIONS[type];
}

/** Moves the file to its final name and writes the description that lists it in the history. */
function enterHistory(
  { targetDir, type, prompt, metadata, isListed = true, taskId }: NewMedia,
  file: string,
  extension: string,
): MediaSaveResult {
  const id = taskId ? mediaIdForTask(taskId) : `${Date.now()}-${randomUUID().slice(0, 8)}`;
  const filename = `${id}.${extension}`;
  const path = join(targetDir, filename);
  withFolderLock(targetDir, () => {
    moveFile(file, path);
    if (!isListed) return;
    try {
      writeSidecar(targetDir, {
        id,
        filename,
        prompt: prompt || '',
        createdAt: new Date().toISOString(),
        type,
        mimeType: getAssetMimeTypeForExtension(extension) ?? '',
        ...(typeof metadata === 'object' && metadata && { metadata: metadata as StoredDocument }),
      });
    } catch (error) {
      rmSync(path, { force: true });
      throw error;
    }
  });
  return { success: true, id, filename, url: `/library/${type}/${filename}` };
}

/** The media of one type, the newest first. With a `limit`, only one page of them. */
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
  const read = (some: readonly string[]) =>
    some.flatMap((id): AssetHistoryItem[] => {
      const sidecar = readIfSound(folder, id);
      const filename = stringOf(sidecar?.filename);
      if (!sidecar || !filename) return [];
      const prompt = stringOf(sidecar.prompt) ?? '';
      const createdAt = timeTextOf(sidecar.createdAt) ?? new Date(0).toISOString();
      return [{ ...sidecar, id, prompt, createdAt, url: `/library/${type}/${filename}` }];
    });

  if (limit <= 0) return read(ids);
  const first = Math.max(0, offset);
  const end = first + limit;
  return { assets: read(ids.slice(first, end)), total: ids.length, hasMore: end < ids.length };
}

/** Deletes a media file and its description. An unknown id is not an error. */
export function deleteAssetHistoryItem({
  type,
  assetId,
  ...folders
}: MediaFolders & { type: MediaType; assetId: string }): { success: true } {
  const folder = folderOf(folders, type);
  const path = documentPath(folder, assetId);
  if (path && existsSync(path)) {
    withFolderLock(folder, () => {
      const { filename } = readIfSound(folder, assetId) ?? {};
      if (filename && isFileIn(folder, filename) && !isSharedFile(folder, assetId, filename)) {
        rmSync(join(folder, filename));
      }
      rmSync(path, { force: true });
    });
  }
  return { success: true };
}

/**
 * Whether another description names the same file, as after a result that was saved twice, or a backup that
 * has put a copy of the description beside it.
 */
function isSharedFile(folder: string, assetId: string, filename: string) {
  const names = readdirSync(folder);
  const files = new Set(names.filter((name) => !isDocumentName(name)).map(stemOf));
  // A description with a file of its own names no other.
  const mayNameIt = (id: string) => id === stemOf(filename) || !files.has(id);
  return names.some((name) => {
    const id = stemOf(name);
    const isOther = isDocumentName(name) && id !== assetId && mayNameIt(id);
    return isOther && readFilename(folder, name) === filename;
  });
}

const stemOf = (name: string) => name.replace(/\.[^.]*$/, '');

/** The media files that descriptions name, by the path of the description. */
const namedFiles = new Map<string, { changedAt: number; filename?: string }>();

/** Reads a description only once, since there are thousands, and people delete many media at once. */
function readFilename(folder: string, name: string) {
  const path = join(folder, name);
  const changedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
  const known = namedFiles.get(path);
  if (known?.changedAt === changedAt) return known.filename;
  const { filename } = readIfSound(folder, stemOf(name)) ?? {};
  namedFiles.set(path, { changedAt, filename });
  return filename;
}

const isFileIn = (folder: string, name: string) =>
  name === basename(String(name)) &&
  statSync(join(folder, name), { throwIfNoEntry: false })?.isFile();
