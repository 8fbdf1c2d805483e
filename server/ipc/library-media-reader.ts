import { readFile, realpath } from 'node:fs/promises';
import { join, sep } from 'node:path';

type MediaFolders = Record<'images' | 'videos' | 'audios', string>;

const mediaTypes: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  mp4: 'video/mp4',
  webm: 'video/webm',
};

const mediaPath = /^\/library\/(images|videos|audios)\/([^/?#]+)(?:[?#]|$)/;

/** Reads the file behind a path such as `/library/images/a.png`; nothing for any other path. */
export function createLibraryMediaReader(folders: MediaFolders) {
  return async (libraryPath: string) => {
    const [, kind, encodedName = ''] = mediaPath.exec(libraryPath) ?? [];
    if (!kind) return undefined;
    const name = decodeURIComponent(encodedName);
    if (/\.\.|[/\\]/.test(name)) return undefined;

    const folder = await realpath(folders[kind as keyof MediaFolders]);
    const file = await realpath(join(folder, name));
    if (!file.startsWith(folder + sep)) return undefined;
    const extension = name.split('.').at(-1)!.toLowerCase();
    return {
      bytes: await readFile(file),
      mediaType: mediaTypes[extension] ?? 'application/octet-stream',
    };
  };
}
