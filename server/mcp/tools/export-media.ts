/*
 * Copies finished generation results from the library into an agent's working folder. Each result
 * URL is resolved to a library file, opened, copied under a name derived from the job, and
 * compared by hash. As the names are the same on every run, a repeated export finds its earlier
 * files and accepts them if the content matches.
 */
import { constants } from 'node:fs';
import { type FileHandle, lstat, open, realpath, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { Failure } from '../../../shared/failure.ts';
import { isInside } from '../../utils/file-inside.ts';
import { hashFile, hashOpenFile, type MediaFile, openMedia } from './media-file.ts';
import { confirmDirectory, type PinnedDirectory } from './working-directory.ts';

const LARGEST = 512 * 1024 ** 2;
const MOST_OUTPUTS = 16;
const PART = 1024 ** 2;

export interface SavedOutput {
  path: string;
  mimeType: string;
  bytes: number;
  sha256: string;
}

interface ExportedJob extends PinnedDirectory {
  jobId: string;
  type: 'image' | 'video';
  outputName?: string;
  resultUrls?: string[];
}

/**
 * Copies the results of a generation into the agent's folder. Existing files are never replaced;
 * one with the same content counts as copied.
 */
export async function exportGeneratedMedia(
  job: ExportedJob,
  libraryDir: string,
): Promise<SavedOutput[]> {
  const { jobId, outputName = 'morlavex', resultUrls = [] } = job;
  if (!/^quick-[0-9a-f]{64}$/.test(jobId)) throw new Failure('Invalid generation job ID.');
  if (!/^[A-Za-z0-9][\w-]{0,99}$/.test(outputName)) {
    throw new Failure('Invalid output filename stem.');
  }
  await confirmDirectory(job);
  // Resolved first, because findOutput compares real paths and a link in the library's own path
  // would make its files seem outside.
  const library = await realpath(libraryDir);
  if (resultUrls.length < 1 || resultUrls.length > MOST_OUTPUTS) {
    throw new Failure('Generation returned an invalid output count.');
  }
  const saved: SavedOutput[] = [];
  for (const [index, url] of resultUrls.entries()) {
    const media = await openMedia(await findOutput(url, library), job.type, LARGEST);
    try {
      // The slice skips quick- and takes 16 hex digits, so the first result is named like
      // morlavex-0123456789abcdef-1 plus the extension.
      const name = `${outputName}-${jobId.slice(6, 22)}-${index + 1}${media.extension}`;
      saved.push(await exportOne(job, media, join(job.realDirectory, name)));
    } finally {
      await media.handle.close();
    }
  }
  return saved;
}

async function findOutput(url: string, library: string) {
  const [, path] = /^\/library\/((?:images|videos)\/[^/?#\\]+)$/.exec(url) ?? [];
  if (!path) throw new Failure('Generation output is not local library media.');
  // Decoding comes after the pattern, so an encoded slash can still appear here. That is why the
  // parts and then the real path are checked again.
  const decoded = decodeURIComponent(path);
  if (decoded.split(/[/\\]/).includes('..')) throw new Failure('Invalid generation output path.');
  const file = await realpath(resolve(library, decoded));
  if (!isInside(library, file)) throw new Failure('Generation output escapes the library.');
  return file;
}

async function exportOne(job: PinnedDirectory, media: MediaFile, path: string) {
  const { handle, size, mimeType } = media;
  await confirmDirectory(job);
  await removeBrokenCopy(media, path);
  const created = await createFile(path);
  // Device and inode identify the file we created; bigint keeps large numbers exact. It stays
  // undefined if the file already existed, so the cleanup leaves such a file alone.
  const own = await created?.stat({ bigint: true });
  try {
    if (created) await copy(media, created);
    // Reads back what is at the path, whether just written or found there.
    const [sha256, found] = await Promise.all([hashOpenFile(handle), hashFile(path, LARGEST)]);
    if (sha256 !== found) {
      throw new Failure(
        'An output file already exists with different content. Move it aside and poll again; generation will not be repeated.',
      );
    }
    await confirmDirectory(job);
    return { path, mimeType, bytes: size, sha256 };
  } catch (error) {
    // Another program may have replaced our file, so it is only removed if it is still ours.
    const there = await lstat(path, { bigint: true }).catch(() => undefined);
    if (own && there?.ino === own.ino && there.dev === own.dev) await rm(path, { force: true });
    throw error;
  }
}

/** Removes an incomplete copy, left by a process that ended while copying. */
async function removeBrokenCopy({ handle, size }: MediaFile, path: string) {
  const found = await lstat(path).catch(() => undefined);
  if (!found?.isFile() || found.size >= size) return;
  // Removed only if it equals the same number of leading bytes of the source. With 3 MiB found of
  // 10, the first 3 MiB are compared; an unrelated shorter file stays.
  if ((await hashFile(path, LARGEST)) === (await hashOpenFile(handle, found.size))) await rm(path);
}

/** Creates the file, or gives nothing when it already exists. */
const createFile = (path: string) =>
  open(path, constants.O_CREAT | constants.O_EXCL | constants.O_WRONLY, 0o600).catch((error) => {
    if (error.code === 'EEXIST') return undefined;
    throw error;
  });

async function copy({ handle, size }: MediaFile, target: FileHandle) {
  try {
    const part = Buffer.alloc(PART);
    let copied = 0;
    // The equal sign allows one more read at the expected end. If the source has grown, that read
    // finds bytes and the size check fails.
    while (copied <= size) {
      const { bytesRead } = await handle.read(part, 0, PART, copied);
      if (bytesRead === 0) break;
      const { bytesWritten } = await target.write(part, 0, bytesRead, copied);
      // Advances by what was written, so after a short write the rest is read again.
      copied += bytesWritten;
    }
    if (copied !== size) {
      throw new Failure('Generation output changed while it was being copied. Poll again.');
    }
    await target.sync();
  } finally {
    await target.close();
  }
}
