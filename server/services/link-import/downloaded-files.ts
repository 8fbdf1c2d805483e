import { readdirSync } from 'node:fs';
import { basename, extname, join } from 'node:path';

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
export function collectDownloadedFiles(folder: string): DownloadedFile[] {
  const names = readdirSync(folder, { withFileTypes: true })
    .filter(
      (entry) =>
        entry.isFile() && !/\.(?:part(?:-Frag\d+)?|json|ytdl)$|^ytdlp\.tmp$/.test(entry.name),
    )
    .map(({ name }) => name)
    .sort((a, b) => a.localeCompare(b, 'en', { numeric: true }));
  const files = names.map((name): DownloadedFile => {
    const mimeType = MIME_TYPES[extname(name).slice(1).toLowerCase()] ?? 'application/octet-stream';
    const kind = KINDS.find((one) => mimeType.startsWith(`${one}/`));
    return { path: join(folder, name), mimeType, kind };
  });
  // A picture with the same name as a clip is the clip's thumbnail, not a picture of the post.
  const clips = new Set(files.filter(isClip).map(stemOf));
  return files.filter((file) => !isPicture(file) || !clips.has(stemOf(file)));
}

/**
 * The name up to the first dot. A clip whose sound is a separate file has names with several
 * extensions.
 */
const stemOf = ({ path }: DownloadedFile) => basename(path).split('.')[0];

export const isClip = ({ kind }: DownloadedFile) => kind === 'video';
export const isPicture = ({ kind }: DownloadedFile) => kind === 'image';
