export type MediaKind = 'image' | 'video' | 'audio';

export interface MediaFormat {
  kind: MediaKind;
  /** The first one names new files. */
  extensions: readonly string[];
  /** The usual one comes first. */
  mimeTypes: readonly string[];
  /** How the files begin, with "?" for any byte. */
  begins: readonly string[];
  /** Pictures: the extension of what lies in the library in the end. */
  becomes?: string;
  /** Recordings stay as they are when made with one of these codecs, and are converted otherwise. */
  codecs?: readonly string[];
}

type Row = [extensions: string, mimeTypes: string, begins: string];

const format = (kind: MediaKind, [extensions, mimeTypes, begins]: Row) => ({
  kind,
  extensions: extensions.split(' '),
  mimeTypes: mimeTypes.split(' '),
  begins: begins.split('|'),
});
const picture = (becomes: string, ...row: Row): MediaFormat => ({
  ...format('image', row),
  becomes,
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
 * Every format that people may bring. What stays as it is, the window shows and services take: so
 * whatever lies in the library is usable everywhere. The first row that fits a file describes it.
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

/** With their leading dots. */
export const MEDIA_ASSET_EXTENSIONS = MEDIA_FORMATS.flatMap(({ extensions }) =>
  extensions.map((extension) => `.${extension}`),
);

export const formatOfMimeType = (mimeType: string) =>
  MEDIA_FORMATS.find(({ mimeTypes }) => mimeTypes.includes(mimeType));

/** Takes the extension with or without its dot. */
export function formatOfExtension(extension: string) {
  const plain = extension.replace(/^\./, '').toLowerCase();
  return MEDIA_FORMATS.find(({ extensions }) => extensions.includes(plain));
}

export const extensionForMediaType = (mimeType: string) =>
  formatOfMimeType(mimeType)?.extensions[0];

export const getAssetMimeTypeForExtension = (extension: string): string | null =>
  formatOfExtension(extension)?.mimeTypes[0] ?? null;

/** How many bytes `recogniseMedia` wants to see. */
export const RECOGNISED_BY = 64;

/** What a file is by its first bytes, whatever it calls itself. */
export function recogniseMedia(start: Uint8Array): MediaFormat | undefined {
  const signs = String.fromCharCode(...start.subarray(0, RECOGNISED_BY));
  // Texts may begin with a mark of their encoding, and with blank lines.
  const text = signs.replace(/^(?:\xef\xbb\xbf)?\s*/, '');
  const fits = (begin: string) =>
    [...begin].every((sign, index) => sign === '?' || sign === signs[index]) ||
    (begin.startsWith('<') && text.startsWith(begin));
  return MEDIA_FORMATS.find(({ begins }) => begins.some(fits));
}

/** The largest picture, clip or sound that the library takes. */
export const MAX_ASSET_UPLOAD_BYTES = 100 * 1024 * 1024;
export const ASSET_TOO_LARGE = 'Assets must be no larger than 100 MB.';
