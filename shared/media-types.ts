/** Each media type with the extension that its files get. */
const EXTENSIONS = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/jpg': 'jpg',
  'image/webp': 'webp',
  'image/gif': 'gif',
  'image/avif': 'avif',
  'image/bmp': 'bmp',
  'image/svg+xml': 'svg',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
  'video/quicktime': 'mov',
  'video/x-m4v': 'm4v',
  'audio/mpeg': 'mp3',
  'audio/mp3': 'mp3',
  'audio/mp4': 'm4a',
  'audio/x-m4a': 'm4a',
  'audio/aac': 'aac',
  'audio/wav': 'wav',
  'audio/x-wav': 'wav',
  'audio/ogg': 'ogg',
  'audio/webm': 'webm',
};
const rows = Object.entries(EXTENSIONS);

/** With their leading dots. */
export const MEDIA_ASSET_EXTENSIONS = [...new Set(rows.map(([, extension]) => `.${extension}`))];

export const extensionForMediaType = (mimeType: string) =>
  rows.find(([type]) => type === mimeType)?.[1];

/** Takes the extension with or without its dot. */
export function getAssetMimeTypeForExtension(extension: string): string | null {
  const plain = extension.replace(/^\./, '').toLowerCase();
  return rows.find(([, known]) => known === plain)?.[0] ?? null;
}

/** What models hear about the pictures and clips that they get as inputs, by extension. */
export const MODEL_INPUT_TYPES: Record<string, string> = {
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.mp4': 'video/mp4',
  '.webm': 'video/webm',
};

/** The largest picture, clip or sound that the library takes. */
export const MAX_ASSET_UPLOAD_BYTES = 100 * 1024 * 1024;
export const ASSET_TOO_LARGE = 'Assets must be no larger than 100 MB.';
