/*
 * Checks which library paths the reader accepts, on a temporary folder with one picture stored in
 * two places and a file outside the media folders. There are three outcomes: bytes with their
 * type, `undefined` for a path that isn't accepted, and an error for an accepted path whose file
 * can't be read.
 */
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PNG } from '../testing/media-samples.ts';
import { readDataUrl } from '../utils/data-url.ts';
import { createLibraryMediaReader } from './library-media-reader.ts';

const library = mkdtempSync(join(tmpdir(), 'morlavex-media-'));
const folders = {
  images: join(library, 'images'),
  videos: join(library, 'videos'),
  audios: join(library, 'audios'),
};
/**
 * Nothing is read until a path comes in, so the folders can be made later, in `beforeAll`.
 */
const read = createLibraryMediaReader(library);
const bytes = readDataUrl(PNG)!;

beforeAll(() => {
  for (const folder of Object.values(folders)) mkdirSync(folder);
  writeFileSync(join(library, 'app.db'), 'secret');
  // The second name is joined to the images folder and climbs out of it, so the file lands in
  // `assets/Style/1`.
  for (const name of ['a b.JPG', '../assets/Style/1/a.png']) {
    mkdirSync(dirname(join(folders.images, name)), { recursive: true });
    writeFileSync(join(folders.images, name), bytes);
  }
});
afterAll(() => rmSync(library, { recursive: true }));

test('reads single files of the media folders, and tells their type by their bytes', async () => {
  const picture = { bytes, mediaType: 'image/png' };
  // `%20` is decoded, and everything from the `?` on is ignored, even its slash. The type is PNG
  // although the name ends in `.JPG`.
  expect(await read('/library/images/a%20b.JPG?v=1/2#x')).toEqual(picture);
  expect(await read('/library/assets/Style/1/a.png')).toEqual(picture);
  await expect(read('/library/images/missing.png')).rejects.toThrow(
    "A connected picture can't be read",
  );
});

// Assets need three names after `assets`, other media exactly one. Encoded dots and separators
// match the pattern and are refused only after decoding, when `..%2Fapp.db` has become
// `../app.db`.
test.each([
  '/library/assets/a.png',
  '/library/images/',
  '/library/images/deep/a.png',
  '/library/images/..%2Fapp.db',
  '/library/images/%2E%2E',
  '/library/images/deep%5Ca.png',
  'https://x/library/images/a.png',
])('reads nothing for %s', async (path) => {
  expect(await read(path)).toBeUndefined();
});

// The path itself is accepted, so the link ends in an error and not in `undefined`.
test.skipIf(process.platform === 'win32')('a link does not lead out of its folder', async () => {
  symlinkSync(join(library, 'app.db'), join(folders.images, 'link.png'));
  await expect(read('/library/images/link.png')).rejects.toThrow(
    "A connected picture can't be read",
  );
});
