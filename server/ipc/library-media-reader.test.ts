import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { createLibraryMediaReader } from './library-media-reader.ts';

const library = mkdtempSync(join(tmpdir(), 'morlavex-media-'));
const folders = {
  images: join(library, 'images'),
  videos: join(library, 'videos'),
  audios: join(library, 'audios'),
};
const read = createLibraryMediaReader(library);

beforeAll(() => {
  for (const folder of Object.values(folders)) mkdirSync(folder);
  writeFileSync(join(library, 'app.db'), 'secret');
  writeFileSync(join(folders.images, 'a b.PNG'), 'picture');
  writeFileSync(join(folders.audios, 'a.mp3'), 'sound');
});
afterAll(() => rmSync(library, { recursive: true }));

test('reads single files of the media folders', async () => {
  const picture = { bytes: Buffer.from('picture'), mediaType: 'image/png' };
  expect(await read('/library/images/a%20b.PNG?v=1/2#x')).toEqual(picture);
  expect(await read('/library/audios/a.mp3')).toMatchObject({
    mediaType: 'application/octet-stream',
  });
  await expect(read('/library/images/missing.png')).rejects.toThrow(
    'The library has no such media.',
  );
});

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

test.skipIf(process.platform === 'win32')('a link does not lead out of its folder', async () => {
  symlinkSync(join(library, 'app.db'), join(folders.images, 'link.png'));
  await expect(read('/library/images/link.png')).rejects.toThrow('The library has no such media.');
});
