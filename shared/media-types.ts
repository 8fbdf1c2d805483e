export type MediaKind = 'image' | 'video' | 'audio';

export interface MediaFormat {
  kind: MediaKind;
  /** The extensions of the format. New files get the first one. */
  extensions: readonly string[];
  /** The format's MIME types, the most common one first. */
  mimeTypes: readonly string[];
  /** The first bytes of such files, with "?" for any byte. */
  signatures: readonly string[];
  /** For pictures: the format in which the library stores them. */
  storedAs?: string;
  /** For clips and sounds: the codecs that are stored unchanged. Other recordings are converted. */
  codecs?: readonly string[];
}

type Row = [extensions: string, mimeTypes: string, signatures: string];

const format = (kind: MediaKind, [extensions, mimeTypes, signatures]: Row) => ({
  kind,
  extensions: extensions.split(' '),
  mimeTypes: mimeTypes.split(' '),
  signatures: signatures.split('|'),
});
const picture = (storedAs: string, ...row: Row): MediaFormat => ({
  ...format('image', row),
  storedAs,
});
const video = (codecs: string, ...row: Row): MediaFormat => ({
  ...format('video', row),
  codecs: codecs.split(' ').filter(Boolean),
});
const audio = (codecs: string, ...row: Row): MediaFormat => ({
  ...format('audio', row),
  codecs: codecs.split(' ').filter(Boolean),
});

/**
 * All media formats that people can add. Those that are stored unchanged work both in the window
 * and with the services, so that everything in the library can be used everywhere. The first entry
 * that matches a file describes it.
 */
export const MEDIA_FORMATS: readonly MediaFormat[] = [
  picture('png', 'png', 'image/png', '\x89PNG\r\n\x1a\n'),
  picture('jpg', 'jpg jpeg', 'image/jpeg image/jpg', '\xff\xd8\xff'),
  picture('webp', 'webp', 'image/webp', 'RIFF????WEBP'),
  picture('gif', 'gif', 'image/gif', 'GIF87a|GIF89a'),
  picture('jpg', 'avif', 'image/avif', '????ftypavif|????ftypavis'),
  picture('jpg', 'heic heif', 'image/heic image/heif', '????ftyphei|????ftypmif1'),
  picture('png', 'bmp', 'image/bmp', 'BM'),
  picture('png', 'svg', 'image/svg+xml', '<svg|<?xml|<!--|<!DOCTYPE svg'),
  picture('png', 'tiff tif', 'image/tiff', 'II*\0|MM\0*'),
  audio('aac', 'm4a', 'audio/mp4 audio/x-m4a', '????ftypM4A |????ftypM4B '),
  video('h264', 'mov', 'video/quicktime', '????ftypqt  |????moov|????mdat|????wide'),
  video('', 'm4v', 'video/x-m4v', '????ftypM4V'),
  video('h264 vp9 av1', 'mp4', 'video/mp4', '????ftyp'),
  video('vp8 vp9 av1', 'webm', 'video/webm audio/webm', '\x1aE\xdf\xa3'),
  audio('', 'aac', 'audio/aac', '\xff\xf1|\xff\xf9'),
  audio('mp3', 'mp3', 'audio/mpeg audio/mp3', 'ID3|\xff\xfb|\xff\xfa|\xff\xf3|\xff\xf2'),
  audio('pcm_s16le pcm_s24le pcm_f32le pcm_u8', 'wav', 'audio/wav audio/x-wav', 'RIFF????WAVE'),
  audio('opus vorbis', 'ogg opus', 'audio/ogg audio/opus', 'OggS'),
  audio('flac', 'flac', 'audio/flac audio/x-flac', 'fLaC'),
];

/** The extensions of all media formats, with their dots. */
export const MEDIA_ASSET_EXTENSIONS = MEDIA_FORMATS.flatMap(({ extensions }) =>
  extensions.map((extension) => `.${extension}`),
);

export const formatOfMimeType = (mimeType: string) =>
  MEDIA_FORMATS.find(({ mimeTypes }) => mimeTypes.includes(mimeType));

/** The format of a file extension, given with or without its dot. */
export function formatOfExtension(extension: string) {
  const plain = extension.replace(/^\./, '').toLowerCase();
  return MEDIA_FORMATS.find(({ extensions }) => extensions.includes(plain));
}

/**
 * The kind of medium in a person's file, by its type or, where the system doesn't know it, by its
 * extension.
 */
export function kindOfFile({ name, type }: Pick<File, 'name' | 'type'>): MediaKind | undefined {
  const [, kind] = /^(image|video|audio)\//.exec(type) ?? [];
  return (kind as MediaKind) ?? formatOfExtension(name.split('.').at(-1) ?? '')?.kind;
}

export const extensionForMediaType = (mimeType: string) =>
  formatOfMimeType(mimeType)?.extensions[0];

export const getAssetMimeTypeForExtension = (extension: string): string | null =>
  formatOfExtension(extension)?.mimeTypes[0] ?? null;

/** The number of bytes that `recogniseMedia` needs. */
export const RECOGNITION_BYTES = 64;

/** The format of a file according to its first bytes, whatever its name says. */
export function recogniseMedia(start: Uint8Array): MediaFormat | undefined {
  const signs = String.fromCharCode(...start.subarray(0, RECOGNITION_BYTES));
  // Text files may begin with a byte order mark and blank lines.
  const text = signs.replace(/^(?:\xef\xbb\xbf)?\s*/, '');
  const fits = (begin: string) =>
    [...begin].every((sign, index) => sign === '?' || sign === signs[index]) ||
    (begin.startsWith('<') && text.startsWith(begin));
  return MEDIA_FORMATS.find(({ signatures }) => signatures.some(fits));
}

/** The size limit for each file that is added to the library. */
export const MAX_ASSET_UPLOAD_BYTES = 100 * 1024 * 1024;
export const ASSET_TOO_LARGE = 'Assets must be no larger than 100 MB.';
