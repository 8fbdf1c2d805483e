import { existsSync } from 'node:fs';
import { copyFile, readFile, writeFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { decodeAddress } from '../../../shared/decode-address.ts';
import { Failure } from '../../../shared/failure.ts';
import { boundedResponse } from '../../utils/bounded-response.ts';
import { readDataUrl } from '../../utils/data-url.ts';
import { fetchPublicly } from '../../utils/public-fetch.ts';
import { writeWholeFile } from '../../utils/whole-file.ts';
import { requireLibraryMedia } from './library-media.ts';

/** The size limit for a download, which is kept in memory until it is written. */
const LARGEST_DOWNLOAD = 1024 ** 3;

export type MediaSources = ReturnType<typeof createMediaSources>;

/**
 * Reads the media that the page names: from the library, from a data URL or from the web. The names
 * may come from anybody's project, so no other file of this computer can be read.
 */
export function createMediaSources(libraryDir: string) {
  async function resolveLibrarySourcePath(source: string) {
    if (!source?.trim()) throw new Failure('No media source was provided.');
    const path = libraryPathOf(source);
    return path === undefined ? undefined : requireLibraryMedia(libraryDir, path);
  }

  return {
    async readSourceBuffer(source: string): Promise<Buffer> {
      const file = await resolveLibrarySourcePath(source);
      return file ? readFile(file) : readOutsideSource(source);
    },

    /** Saves the source in a folder, under the path that `choosePath` returns when it is complete. */
    async saveSource(source: string, folder: string, choosePath: () => string) {
      const file = await resolveLibrarySourcePath(source);
      const fill = async (temporary: string) =>
        file ? copyFile(file, temporary) : writeFile(temporary, await readOutsideSource(source));
      return writeWholeFile(folder, fill, choosePath);
    },
  };
}

/** The path inside the library that an address names; undefined for other addresses. */
function libraryPathOf(source: unknown) {
  if (typeof source !== 'string') return undefined;
  const [, encoded] = /^(?:app:\/\/|\/)?library\/(.*)$/s.exec(withoutQuery(source)) ?? [];
  return encoded === undefined ? undefined : (decodeAddress(encoded) ?? '');
}

const withoutQuery = (address: string) => address.split(/[?#]/, 1)[0] ?? '';

async function readOutsideSource(source: string) {
  if (source.startsWith('data:')) {
    const bytes = readDataUrl(source);
    if (bytes) return bytes;
    throw new Failure('Invalid data URL.');
  }
  if (!/^https?:\/\//i.test(source)) throw new Failure('Only media of the library can be read.');
  const response = boundedResponse(await fetchPublicly(source), LARGEST_DOWNLOAD);
  if (!response.ok) throw new Failure(`Failed to download media: HTTP ${response.status}`);
  return Buffer.from(await response.arrayBuffer());
}

const UNTITLED = 'morlavex-media';

/** Replaces the characters that some file systems don't allow in names. */
export function sanitizeSaveFilename(name?: string) {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what has to go
  return (name?.trim() || UNTITLED).replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_');
}

/** A path in the folder that doesn't exist yet: `clip.mp4`, then `clip_2.mp4` and so on. */
export function getUniqueTargetPath(folder: string, name?: string) {
  const safeName = sanitizeSaveFilename(name);
  const { name: base, ext } = parse(safeName);
  let path = join(folder, safeName);
  for (let counter = 2; existsSync(path); counter += 1) {
    path = join(folder, `${base}_${counter}${ext}`);
  }
  return path;
}
