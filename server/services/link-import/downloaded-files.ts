import { readdirSync } from 'node:fs';
import { basename, extname, join } from 'node:path';
import { recogniseFile } from '../library/media-intake.ts';

const MIME_TYPES: Readonly<Record<string, string>> = {
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  mkv: 'video/x-matroska',
  m4v: 'video/x-m4v',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  avif: 'image/avif',
  bmp: 'image/bmp',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  aac: 'audio/aac',
  wav: 'audio/wav',
  ogg: 'audio/ogg',
};

export interface DownloadedFile {
  path: string;
  mimeType: string;
  kind: 'image' | 'video' | 'audio' | undefined;
}

const KINDS = ['image', 'video', 'audio'] as const;

/** The media files of a download, in the order of their numbers. */
export async function collectDownloadedFiles(folder: string): Promise<DownloadedFile[]> {
  const names = readdirSync(folder, { withFileTypes: true })
    .filter(
      (entry) =>
        entry.isFile() && !/\.(?:part(?:-Frag\d+)?|json|ytdl)$|^ytdlp\.tmp$/.test(entry.name),
    )
    .map(({ name }) => name)
    .sort((a, b) => a.localeCompare(b, 'en', { numeric: true }));
  const files = await Promise.all(names.map((name) => describeFile(join(folder, name))));
  // A picture with the same name as a clip is the clip's thumbnail, not a picture of the post.
  const clips = new Set(files.filter(isClip).map(stemOf));
  return files.filter((file) => !isPicture(file) || !clips.has(stemOf(file)));
}

async function describeFile(path: string): Promise<DownloadedFile> {
  const known = MIME_TYPES[extname(path).slice(1).toLowerCase()];
  // The address of a picture often has no ending, and then its file has none either.
  const mimeType = known ?? (await recogniseFile(path))?.mimeTypes[0] ?? 'application/octet-stream';
  return { path, mimeType, kind: KINDS.find((one) => mimeType.startsWith(`${one}/`)) };
}

/**
 * The name up to the first dot. A clip whose sound is a separate file has names with several
 * extensions.
 */
const stemOf = ({ path }: DownloadedFile) => basename(path).split('.')[0];

/** Whether a clip and its sound are two files, because FFmpeg was not there to join them. */
export const isUnmerged = (files: readonly DownloadedFile[]) =>
  files.some((clip) =>
    files.some((sound) => isClip(clip) && sound.kind === 'audio' && stemOf(clip) === stemOf(sound)),
  );

export const isClip = ({ kind }: DownloadedFile) => kind === 'video';
export const isPicture = ({ kind }: DownloadedFile) => kind === 'image';
