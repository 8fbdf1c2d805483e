/*
 * Checks that the list of extensions keeps its exact order, and that a MIME type is found for an
 * extension in upper case or without its dot.
 */
import { expect, test } from 'vitest';
import { getAssetMimeTypeForExtension, MEDIA_ASSET_EXTENSIONS } from './media-types.ts';

test('the extensions that may be saved', () => {
  expect(MEDIA_ASSET_EXTENSIONS.join(' ')).toBe(
    '.png .jpg .jpeg .webp .gif .avif .heic .heif .bmp .svg .tiff .tif .m4a .mov .m4v .mp4 .webm .aac .mp3 .wav .ogg .opus .flac',
  );
});

// An unknown or empty extension gives null.
test.each([
  ['.JPG', 'image/jpeg'],
  ['webm', 'video/webm'],
  ['.mp3', 'audio/mpeg'],
  ['.m4a', 'audio/mp4'],
  ['wav', 'audio/wav'],
  ['flac', 'audio/flac'],
  ['txt', null],
  ['', null],
])('"%s" is %s', (extension, type) => {
  expect(getAssetMimeTypeForExtension(extension)).toBe(type);
});
