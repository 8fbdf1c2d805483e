import { textOf } from './fields.ts';

const MEDIA_EXTENSION =
  /\.(?:png|jpe?g|jfif|webp|gif|avif|hei[cf]|bmp|tiff?|svg|mp4|m4v|mov|webm|mkv|avi|mpe?g|mp3|m4a|wav|aac|flac|ogg|opus)$/i;

/** The display name of an uploaded file: its name without folders and extension. */
export function getUploadedAssetDisplayName(filename: unknown, fallback = 'Uploaded Asset') {
  const name = textOf(filename).split(/[\\/]/).at(-1)?.trim() ?? '';
  return name.replace(MEDIA_EXTENSION, '').trim() || name || fallback;
}
