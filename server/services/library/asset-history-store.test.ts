/*
 * Tests how the asset history saves, lists and deletes media, using real files. Each test gets a
 * temporary library of its own, and small helpers pass its three folders to the store. Where a
 * test writes JSON files directly, it imitates descriptions that didn't come through the store's
 * own functions.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test } from 'vitest';
import type { MediaType } from '../../../shared/library-documents.ts';
import { MAX_ASSET_UPLOAD_BYTES } from '../../../shared/media-types.ts';
import { PNG } from '../../testing/media-samples.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import {
  deleteAssetHistoryItem,
  listAssetHistory,
  saveAssetHistoryFromFile,
  saveAssetHistoryItem,
} from './asset-history-store.ts';
import { readSidecar, writeSidecar } from './library-sidecar.ts';

let library: string;
let folders: { imagesDir: string; videosDir: string; audiosDir: string };
// Only the paths are set here. A test that writes into a folder directly has to create it first or
// let `writeSidecar` run before.
beforeEach(() => {
  library = temporaryFolder('media-history');
  folders = {
    imagesDir: join(library, 'images'),
    videosDir: join(library, 'videos'),
    audiosDir: join(library, 'audios'),
  };
});

/**
 * The cast lets a test pass a type that the compiler would refuse.
 */
const save = (type: string, data: string, more = {}) =>
  saveAssetHistoryItem({ ...folders, type: type as MediaType, data, ...more });
const dataUrl = (type: string, bytes: Buffer | string) =>
  `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;
const list = (limit?: number, offset?: number) =>
  listAssetHistory({ ...folders, type: 'images', limit, offset });
/**
 * Without a limit the store answers with a plain list, with one it answers with a page that holds
 * `assets`.
 */
const idsOf = (answer: ReturnType<typeof list>) =>
  ('assets' in answer ? answer.assets : answer).map(({ id }) => id);
const remove = (assetId: string) => deleteAssetHistoryItem({ ...folders, type: 'images', assetId });
/**
 * Noise compresses badly, so half of the photo's bytes really lack a part of the picture.
 */
const NOISE = { type: 'gaussian', mean: 128, sigma: 30 } as const;
/**
 * Shared by the tests, so it is cloned before use.
 */
const picture = sharp({ create: { width: 9, height: 9, channels: 3, background: 'red' } });

test('a saved picture is listed with its description until it is deleted', async () => {
  // Only the declared type is changed to WebP; the bytes remain PNG. The expected `.png` and
  // `image/png` show that the content decides.
  const saved = await save('images', PNG.replace('png', 'webp'), {
    prompt: 'a cat',
    metadata: { extractor: 'x' },
  });
  expect(saved.id).toMatch(/^\d{13}-[0-9a-f]{8}$/);
  expect(saved.url).toBe(`/library/images/${saved.id}.png`);
  const file = join(library, saved.url.slice('/library/'.length));
  // The stored bytes are the ones that were sent, not a new encoding.
  expect(readFileSync(file, 'base64')).toBe(PNG.split(',')[1]);
  expect(list()).toEqual([
    {
      id: saved.id,
      filename: saved.filename,
      prompt: 'a cat',
      createdAt: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/),
      type: 'images',
      mimeType: 'image/png',
      metadata: { extractor: 'x' },
      url: saved.url,
    },
  ]);
  expect(remove(saved.id)).toEqual({ success: true });
  expect(list()).toEqual([]);
  expect(existsSync(join(folders.imagesDir, saved.filename))).toBe(false);
});

// `constructor` is a name that every plain object inherits, so a careless lookup of the type would
// find something. The last two rows declare a supported type but hold other content, in one case
// the signature of a GIF.
test.each([
  { type: 'constructor', data: dataUrl('image/png', 'x'), message: 'Invalid asset type' },
  { type: 'audios', data: dataUrl('video/webm', 'x'), message: 'Unsupported audio type.' },
  { type: 'images', data: 'data:image/png', message: 'Unsupported image type.' },
  { type: 'images', data: 'hello', message: 'Unsupported image type.' },
  { type: 'images', data: 'data:image/png;base64', message: 'Asset data must be a data URL.' },
  { type: 'images', data: 'data:image/png;base64,', message: 'Assets must not be empty.' },
  { type: 'images', data: dataUrl('image/png', 'x'), message: 'This file holds no picture' },
  { type: 'videos', data: dataUrl('video/mp4', 'GIF89a'), message: 'This file holds no video' },
])('$data among $type: $message', async ({ type, data, message }) => {
  await expect(save(type, data)).rejects.toThrow(message);
  // A name with a slash lies inside a subfolder. A refused save may thus leave an empty folder,
  // but no file in it.
  expect(
    readdirSync(library, { recursive: true }).filter((name) => `${name}`.includes('/')),
  ).toEqual([]);
});

test('half a picture is refused, unless somebody has paid for it', async () => {
  const photo = await sharp({
    create: { width: 300, height: 300, channels: 3, background: 'red', noise: NOISE },
  })
    .jpeg()
    .toBuffer();
  await save('images', dataUrl('image/jpeg', photo));
  // The first cut leaves hardly more than the beginning of the header, the second about half of
  // the photo.
  for (const length of [40, photo.length / 2]) {
    const half = dataUrl('image/jpeg', photo.subarray(0, length));
    await expect(save('images', half)).rejects.toThrow('The picture is damaged or incomplete.');
    await save('images', half, { isPaid: true });
  }
  // One whole photo and the two paid halves; the refused attempts add nothing.
  expect(list()).toHaveLength(3);
});

test('a file is copied, converted if need be, and may have 100 MB', async () => {
  const filePath = join(library, 'scan.jpg');
  // TIFF bytes under a JPEG name and a JPEG type, so neither can be relied on, and the file has to
  // be converted.
  await picture.clone().tiff().toFile(filePath);
  const source = { ...folders, type: 'images', filePath, mimeType: 'image/jpeg' } as const;
  const { id } = await saveAssetHistoryFromFile(source);
  const { filename, mimeType } = readSidecar(folders.imagesDir, id)!;
  expect([filename, mimeType]).toEqual([`${id}.png`, 'image/png']);
  expect((await sharp(join(folders.imagesDir, filename)).metadata()).format).toBe('png');

  // The bytes after the end of a picture do no harm.
  truncateSync(filePath, MAX_ASSET_UPLOAD_BYTES);
  // `truncateSync` has lengthened the file with zero bytes to exactly the limit, which is still
  // accepted.
  await saveAssetHistoryFromFile(source);
  // One byte too many, and a size beyond 2 GiB, which must end in the same message and not in an
  // error from reading.
  for (const size of [MAX_ASSET_UPLOAD_BYTES + 1, 3 * 1024 ** 3]) {
    truncateSync(filePath, size);
    await expect(saveAssetHistoryFromFile(source)).rejects.toThrow(
      'Assets must be no larger than 100 MB.',
    );
  }
  // Neither the accepted nor the refused copies may leave a partial file behind.
  expect(readdirSync(folders.imagesDir).filter((name) => name.startsWith('.unfinished'))).toEqual(
    [],
  );
});

test('pages follow the time of each description, also of foreign and replaced ones', () => {
  // `Date.UTC` carries minutes over, so minute 100 is 01:40 and later than all of the first 45.
  const describe = (id: string, minute: number) => ({
    id,
    filename: `${id}.png`,
    prompt: '',
    type: 'images' as const,
    createdAt: new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString(),
  });
  // No folder exists yet, which has to read as an empty history.
  expect(list()).toEqual([]);
  expect(list(20)).toEqual({ assets: [], total: 0, hasMore: false });
  for (let minute = 0; minute < 45; minute += 1) {
    writeSidecar(folders.imagesDir, describe(`n${minute}`, minute));
  }
  // From `n44` down to `n25`.
  expect(idsOf(list(20))).toEqual(Array.from({ length: 20 }, (_, index) => `n${44 - index}`));
  expect(list(20, 20)).toMatchObject({ total: 45, hasMore: true });
  // The last page starts at 40 and holds five, which reaches the total of 45.
  expect(list(20, 40)).toMatchObject({ total: 45, hasMore: false });
  expect(idsOf(list(20, 40))).toHaveLength(5);

  // Replaces a description that has been listed before: `n3` must move from 00:03 to the top and
  // not appear twice.
  writeSidecar(folders.imagesDir, describe('n3', 100));
  // The time in the text, 00:44:30, puts this one between `n44` and the new `n3`.
  const copied = { ...describe('copied', 99), createdAt: '2026-01-01T00:44:30.000Z' };
  writeFileSync(join(folders.imagesDir, 'copied.json'), JSON.stringify(copied));
  // Without a date it comes last, at offset 46. The total is 47: the first 45, the copied one and
  // this one, while the broken file isn't counted.
  writeFileSync(join(folders.imagesDir, 'undated.json'), '{"filename":"u.png"}');
  writeFileSync(join(folders.imagesDir, 'broken.json'), '{"filename":');
  // The second round asks again with nothing changed, so whatever the store keeps from the first
  // must give the same answer.
  for (const _ of ['new to the list', 'known to it']) {
    expect(idsOf(list(3))).toEqual(['n3', 'copied', 'n44']);
    expect(list(1, 46)).toMatchObject({ assets: [{ filename: 'u.png' }], total: 47 });
  }
});

test('the description that a backup has put beside another takes no picture along', async () => {
  const { id } = await save('images', PNG);
  const copy = `${id} (1)`;
  // The copy still contains the original ID and file name; only its own name differs.
  copyFileSync(join(folders.imagesDir, `${id}.json`), join(folders.imagesDir, `${copy}.json`));
  // Deleting goes by the name of the description, so the original and its picture have to survive.
  remove(copy);
  expect(idsOf(list())).toEqual([id]);
  expect(existsSync(join(folders.imagesDir, `${id}.png`))).toBe(true);
  remove(id);
  expect(existsSync(join(folders.imagesDir, `${id}.png`))).toBe(false);
});

// Both orders are tested, because only one of the two IDs matches the name of the picture.
test.each([
  ['img_1', 'node'],
  ['node', 'img_1'],
])('a picture that %s and %s describe goes with the second', (first, second) => {
  const { imagesDir } = folders;
  mkdirSync(imagesDir, { recursive: true });
  writeFileSync(join(imagesDir, 'img_1.png'), 'picture');
  for (const id of ['img_1', 'node']) {
    writeFileSync(join(imagesDir, `${id}.json`), JSON.stringify({ id, filename: 'img_1.png' }));
  }
  // The other description still needs the picture here; it may go only with the last one that
  // names it.
  remove(first);
  expect(existsSync(join(imagesDir, 'img_1.png'))).toBe(true);
  remove(second);
  expect(existsSync(join(imagesDir, 'img_1.png'))).toBe(false);
});

test('a delete touches only what lies in the folder', () => {
  const describe = { prompt: '', type: 'images' as const, createdAt: '' };
  // The description lies in the folder, but its file name leads out of it.
  writeSidecar(folders.imagesDir, { ...describe, id: 'a', filename: '../outside.png' });
  writeFileSync(join(library, 'outside.png'), '');
  // This is what the ID `../x` would reach if it were simply joined to the folder.
  writeFileSync(join(library, 'x.json'), '{}');
  writeFileSync(join(folders.imagesDir, 'broken.json'), '{');
  // Unknown, unreadable and outside IDs are all answered as a success, so a deletion can be
  // repeated.
  for (const id of ['a', 'broken', '../x', 'missing', '..']) {
    expect(remove(id)).toEqual({ success: true });
  }
  // Both descriptions are gone, even the broken one. Names with a leading dot are left out of the
  // comparison.
  expect(readdirSync(folders.imagesDir).filter((name) => !name.startsWith('.'))).toEqual([]);
  // The picture and the description outside the folder are still there.
  expect(readdirSync(library).sort()).toEqual(['images', 'outside.png', 'x.json']);
});
