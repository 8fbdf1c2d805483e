import { expect, test } from 'vitest';
import { getAssetMimeTypeForExtension, MEDIA_ASSET_EXTENSIONS } from './media-types.ts';

test('the extensions that may be saved, in the order of their types', () => {
  expect(MEDIA_ASSET_EXTENSIONS.join(' ')).toBe(
    '.png .jpg .webp .gif .avif .bmp .svg .mp4 .webm .mov .m4v .mp3 .m4a .aac .wav .ogg',
  );
});

test.each([
  ['.JPG', 'image/jpeg'],
  ['webm', 'video/webm'],
  ['.mp3', 'audio/mpeg'],
  ['.m4a', 'audio/mp4'],
  ['wav', 'audio/wav'],
  ['flac', null],
  ['', null],
])('"%s" is %s', (extension, type) => {
  expect(getAssetMimeTypeForExtension(extension)).toBe(type);
});
