/*
 * Runs the saving, listing and deleting of media history against real files, in a temporary
 * library that each test gets new and loses afterwards. The helpers spread its folders into each
 * call, so that a test names just what it varies. Saves are judged by the files and sidecars they
 * leave as well as by their answers. Some tests write sidecars by hand, to see how listing and
 * deleting treat descriptions that did not come from a save.
 */
import {
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { MediaType } from '../../shared/library-documents.ts';
import { MAX_ASSET_UPLOAD_BYTES } from '../../shared/media-types.ts';
import { readSidecar, writeSidecar } from './library-sidecar.ts';
import {
  deleteAssetHistoryItem,
  listAssetHistory,
  saveAssetHistoryFromFile,
  saveAssetHistoryItem,
} from './media-history.ts';

let library: string;
let folders: { imagesDir: string; videosDir: string; audiosDir: string };
beforeEach(() => {
  library = mkdtempSync(join(tmpdir(), 'media-history-'));
  // The folders are named here but not created. Saving has to create its own, and listing has to
  // cope without one.
  folders = {
    imagesDir: join(library, 'images'),
    videosDir: join(library, 'videos'),
    audiosDir: join(library, 'audios'),
  };
});
afterEach(() => rmSync(library, { recursive: true }));

/**
 * The type is a plain string with a cast, so that a test can also send one that the compiler would
 * refuse.
 */
const save = (type: string, data: string, more = {}) =>
  saveAssetHistoryItem({ ...folders, type: type as MediaType, data, ...more });
const dataUrl = (type: string, bytes: Buffer | string) =>
  `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;
const list = (limit?: number, offset?: number) =>
  listAssetHistory({ ...folders, type: 'images', limit, offset });
/**
 * Without a limit the list is a bare array; with one it is a page with `assets`, `total` and
 * `hasMore`.
 */
const idsOf = (answer: ReturnType<typeof list>) =>
  ('assets' in answer ? answer.assets : answer).map(({ id }) => id);
const remove = (assetId: string) => deleteAssetHistoryItem({ ...folders, type: 'images', assetId });
/**
 * Noise compresses badly, so a JPEG cut in half really lacks a good part of its picture.
 */
const NOISE = { type: 'gaussian', mean: 128, sigma: 30 } as const;
const picture = sharp({ create: { width: 9, height: 9, channels: 3, background: 'red' } });

test('a saved picture is listed with its description until it is deleted', async () => {
  const saved = await save('images', dataUrl('image/webp', 'bytes'), {
    prompt: 'a cat',
    metadata: { extractor: 'x' },
  });
  expect(saved.id).toMatch(/^\d{13}-[0-9a-f]{8}$/);
  expect(saved.url).toBe(`/library/images/${saved.id}.webp`);
  // The URL is the path below the library with '/library/' in front, so cutting that off finds the
  // file on disk.
  expect(readFileSync(join(library, saved.url.slice('/library/'.length)), 'utf8')).toBe('bytes');
  expect(list()).toEqual([
    {
      id: saved.id,
      filename: saved.filename,
      prompt: 'a cat',
      createdAt: expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/),
      type: 'images',
      mimeType: 'image/webp',
      metadata: { extractor: 'x' },
      url: saved.url,
    },
  ]);
  expect(remove(saved.id)).toEqual({ success: true });
  expect(list()).toEqual([]);
  expect(existsSync(join(folders.imagesDir, saved.filename))).toBe(false);
});

// Bytes like 'x' match no known format, so the declared type decides alone. Types without an
// extension of their own fall back to the usual one of their family: HEIC to png, Matroska to mp4.
// The second row is percent-encoded instead of base64, and its `text` proves that it was decoded
// before it was written.
test.each([
  { type: 'images', data: dataUrl('image/svg+xml', '<svg/>'), extension: 'svg' },
  { type: 'images', data: 'data:image/svg+xml,%3Csvg/%3E', extension: 'svg', text: '<svg/>' },
  { type: 'images', data: dataUrl('IMAGE/JPEG', 'x'), extension: 'jpg' },
  { type: 'images', data: dataUrl('image/heic', 'x'), extension: 'png' },
  { type: 'images', data: dataUrl('image/bmp', 'BM, a format of its own'), extension: 'bmp' },
  { type: 'audios', data: dataUrl('audio/webm', 'x'), extension: 'webm' },
  { type: 'videos', data: dataUrl('video/x-matroska', 'x'), extension: 'mp4' },
])('$data is stored as .$extension', async ({ type, data, extension, text }) => {
  const { filename } = await save(type, data);
  expect(filename.split('.')[1]).toBe(extension);
  if (text) expect(readFileSync(join(library, type, filename), 'utf8')).toBe(text);
});

const film = Buffer.from('000000206674797069736f6d0000020069736f6d69736f32', 'hex');
const iphonePhoto = Buffer.from('00000018667479706865696300000000686569636d696631', 'hex');

// 'constructor' exists on every plain object, so the type must be looked up among own keys. The
// last rows show that content outweighs the declared type: a film is no picture although it says
// PNG, and GIF bytes are no video although they say MP4.
test.each([
  { type: 'constructor', data: dataUrl('image/png', 'x'), message: 'Invalid asset type' },
  { type: 'audios', data: dataUrl('video/webm', 'x'), message: 'Unsupported audio type.' },
  { type: 'images', data: 'data:image/png', message: 'Unsupported image type.' },
  { type: 'images', data: 'hello', message: 'Unsupported image type.' },
  { type: 'images', data: 'data:image/png;base64', message: 'Asset data must be a data URL.' },
  { type: 'images', data: 'data:image/png;base64,', message: 'Assets must not be empty.' },
  { type: 'images', data: dataUrl('image/png', film), message: 'Unsupported image type.' },
  { type: 'images', data: dataUrl('image/heic', iphonePhoto), message: 'Unsupported image type.' },
  { type: 'videos', data: dataUrl('video/mp4', 'GIF89a'), message: 'Unsupported video type.' },
])('$data among $type: $message', async ({ type, data, message }) => {
  await expect(save(type, data)).rejects.toThrow(message);
  // Not even the folder of the type may be left behind by a refused save.
  expect(readdirSync(library)).toEqual([]);
});

test('half a picture is refused, unless somebody has paid for it', async () => {
  const photo = await sharp({
    create: { width: 300, height: 300, channels: 3, background: 'red', noise: NOISE },
  })
    .jpeg()
    .toBuffer();
  await save('images', dataUrl('image/jpeg', photo));
  // 40 bytes end before any picture data, and half the length ends within it. An odd length gives
  // a fraction, which subarray rounds down.
  for (const length of [40, photo.length / 2]) {
    const half = dataUrl('image/jpeg', photo.subarray(0, length));
    await expect(save('images', half)).rejects.toThrow('The picture is damaged or incomplete.');
    // The same bytes pass once they are paid for, since a damaged result is worth more to its
    // buyer than none.
    await save('images', half, { isPaid: true });
  }
  // The whole picture and the two paid halves; the refused saves left no entry.
  expect(list()).toHaveLength(3);
});

test('a picture that browsers cannot show becomes a PNG', async () => {
  const filePath = join(library, 'scan.tiff');
  await picture.clone().tiff().toFile(filePath);
  const source = { filePath, mimeType: 'image/tiff' };
  const { id } = await saveAssetHistoryFromFile({ ...folders, type: 'images', ...source });
  // The sidecar has to name the converted file and its new type, not the TIFF that was declared.
  const { filename, mimeType } = readSidecar(folders.imagesDir, id)!;
  expect([filename, mimeType]).toEqual([`${id}.png`, 'image/png']);
  expect((await sharp(join(folders.imagesDir, filename)).metadata()).format).toBe('png');
});

test('a file may have 100 MB and keeps its extension', async () => {
  const filePath = join(library, 'a.MKV');
  const copy = { ...folders, type: 'videos', filePath, mimeType: 'video/x-matroska' } as const;
  writeFileSync(filePath, 'x');
  // truncateSync also lengthens a file, filling it with zeros, so the test needs no 100 MB buffer.
  // Exactly the limit is still allowed.
  truncateSync(filePath, MAX_ASSET_UPLOAD_BYTES);
  // A file lends its own extension, in lower case, whereas Matroska from a data URL is stored as
  // mp4.
  expect((await saveAssetHistoryFromFile(copy)).filename).toMatch(/\.mkv$/);
  // One byte too many is refused. The 3 GiB file must get the same message, so its size has to be
  // noticed before reading so much could fail in another way.
  for (const size of [MAX_ASSET_UPLOAD_BYTES + 1, 3 * 1024 ** 3]) {
    truncateSync(filePath, size);
    await expect(saveAssetHistoryFromFile(copy)).rejects.toThrow(
      'Assets must be no larger than 100 MB.',
    );
  }
});

test('pages follow the time of each description, also of foreign and replaced ones', () => {
  // The minute sets the order. Date.UTC carries values over 59 into the hour, so minute 100 is
  // 01:40 and later than all the others.
  const describe = (id: string, minute: number) => ({
    ...{ id, filename: `${id}.png`, prompt: '', type: 'images' as const },
    createdAt: new Date(Date.UTC(2026, 0, 1, 0, minute)).toISOString(),
  });
  expect(list()).toEqual([]);
  expect(list(20)).toEqual({ assets: [], total: 0, hasMore: false });
  for (let minute = 0; minute < 45; minute += 1) {
    writeSidecar(folders.imagesDir, describe(`n${minute}`, minute));
  }
  // Newest first: the first page runs from n44 down to n25.
  expect(idsOf(list(20))).toEqual(Array.from({ length: 20 }, (_, index) => `n${44 - index}`));
  expect(list(20, 20)).toMatchObject({ total: 45, hasMore: true });
  // 40 skipped and 5 left of 45, so the page is short and nothing follows.
  expect(list(20, 40)).toMatchObject({ total: 45, hasMore: false });
  expect(idsOf(list(20, 40))).toHaveLength(5);

  // Writing n3 again moves it from near the end to the top without adding an entry.
  writeSidecar(folders.imagesDir, describe('n3', 100));
  // The later createdAt replaces minute 99, so this one belongs half a minute above n44. It is
  // written past writeSidecar, as are the two after it, so the list has to discover them in the
  // folder.
  const copied = { ...describe('copied', 99), createdAt: '2026-01-01T00:44:30.000Z' };
  writeFileSync(join(folders.imagesDir, 'copied.json'), JSON.stringify(copied));
  writeFileSync(join(folders.imagesDir, 'undated.json'), '{"filename":"u.png"}');
  writeFileSync(join(folders.imagesDir, 'broken.json'), '{"filename":');
  // Nothing changes between the rounds, so the second answer must equal the first even if
  // something was remembered.
  for (const _ of ['new to the list', 'known to it']) {
    expect(idsOf(list(3))).toEqual(['n3', 'copied', 'n44']);
    // The 45 descriptions plus the copied and the undated one make 47; the broken one is not
    // counted. Without a date an entry comes last, at offset 46.
    expect(list(1, 46)).toMatchObject({ assets: [{ filename: 'u.png' }], total: 47 });
  }
});

test('a delete touches only what lies in the folder', () => {
  const describe = { prompt: '', type: 'images' as const, createdAt: '' };
  // The description lies in the folder, but the file it names lies outside. Deleting 'a' must
  // remove the first and spare the second.
  writeSidecar(folders.imagesDir, { ...describe, id: 'a', filename: '../outside.png' });
  writeFileSync(join(library, 'outside.png'), '');
  // The ID '../x' would lead to this file if it were joined to the folder unchecked.
  writeFileSync(join(library, 'x.json'), '{}');
  writeFileSync(join(folders.imagesDir, 'broken.json'), '{');
  // An ID that is unknown or leads outside is answered like a real deletion, so deleting twice is
  // no error. 'broken' shows that a sidecar can be removed even when it cannot be parsed.
  for (const id of ['a', 'broken', '../x', 'missing', '..']) {
    expect(remove(id)).toEqual({ success: true });
  }
  // Hidden files do not count here; the folder may keep some of its own.
  expect(readdirSync(folders.imagesDir).filter((name) => !name.startsWith('.'))).toEqual([]);
  expect(readdirSync(library).sort()).toEqual(['images', 'outside.png', 'x.json']);
});
