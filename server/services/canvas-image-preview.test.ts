/*
 * Checks the cached WebP previews of library pictures: when one is made, shared, renewed, refused
 * or left out, how request paths are resolved, and how a folder is pruned. Each test gets a fresh
 * library with images and assets, which is removed afterwards. Most pictures are generated with
 * sharp, and cached lists the preview folder to show how many files were made.
 */
import {
  copyFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  getCanvasImagePreview,
  pruneCanvasImagePreviewCache,
  resolveCanvasImagePreviewSource,
} from './canvas-image-preview.ts';

let libraryDir: string;
beforeEach(() => {
  // Previews come back under the library's resolved path. Where the temporary folder is a link, as
  // on macOS, unresolved paths wouldn't match them.
  libraryDir = realpathSync(mkdtempSync(join(tmpdir(), 'previews-')));
  mkdirSync(join(libraryDir, 'images'));
  mkdirSync(join(libraryDir, 'assets/Character/1'), { recursive: true });
});
afterEach(() => rmSync(libraryDir, { recursive: true }));

const imagePath = (name: string) => join(libraryDir, 'images', name);
const plain = (width: number, height: number, background = 'red') =>
  sharp({ create: { width, height, channels: 3, background } });
const previewOf = (name: string, width = 512) =>
  getCanvasImagePreview({ libraryDir, sourcePath: imagePath(name), width });
const cached = () => readdirSync(join(libraryDir, '.canvas-previews'));

test('a large picture gets one upright preview, however many ask for it', async () => {
  // Orientation 6 is a quarter turn, so 1000 × 800 is shown as 800 × 1000. Fitted into 512, the
  // width is 800 × 0.512 = 409.6, rounded to 410.
  await plain(1000, 800).withMetadata({ orientation: 6 }).jpeg().toFile(imagePath('photo.jpg'));
  // Both requests start before a preview exists, so they have to share the one being made.
  const previews = await Promise.all([previewOf('photo.jpg'), previewOf('photo.jpg')]);
  expect(await previewOf('photo.jpg')).toBe(previews[0]);
  expect(previews).toEqual([join(libraryDir, '.canvas-previews', cached()[0]!), previews[0]]);
  expect(cached()).toHaveLength(1);
  const { format, width, height } = await sharp(previews[0]!).metadata();
  expect({ format, width, height }).toEqual({ format: 'webp', width: 410, height: 512 });
  // The longer side is 1000, which already fits into 1024.
  expect(await previewOf('photo.jpg', 1024)).toBeNull();
});

test('a picture replaced under the same name gets a new preview', async () => {
  for (const [size, color] of [
    [300, 'red'],
    [800, 'red'],
    [900, 'blue'],
  ] as const) {
    await plain(size, size, color).webp().toFile(imagePath('new.webp'));
    // The path stays the same while the file behind it changes, so the path alone can't identify a
    // preview.
    renameSync(imagePath('new.webp'), imagePath('frame.webp'));
    const preview = await previewOf('frame.webp');
    if (size === 300) expect(preview).toBeNull();
    else expect(await colorOf(preview!)).toBe(color);
  }
  // The 300 pixel picture needs none. The red preview stays beside the blue one, because size and
  // modification time are part of the cache key.
  expect(cached()).toHaveLength(2);
});

async function colorOf(path: string) {
  const { dominant } = await sharp(path).stats();
  // Comparing two channels is enough, since lossy compression may shift the exact colour.
  return dominant.r > dominant.b ? 'red' : 'blue';
}

test('a damaged picture is shown as far as it goes', async () => {
  const whole = await plain(1000, 800).jpeg().toBuffer();
  // Half of the bytes keep the header readable, while the pixel data breaks off.
  writeFileSync(imagePath('cut.jpg'), whole.subarray(0, whole.length / 2));
  expect(await previewOf('cut.jpg')).toMatch(/\.webp$/);
});

test('moving pictures, drawings and files that are no pictures are shown as they are', async () => {
  const frames = [plain(600, 600), plain(600, 600, 'blue')].map((frame) => frame.png().toBuffer());
  const film = sharp(await Promise.all(frames), { join: { animated: true } });
  await film.webp().toFile(imagePath('film.webp'));
  await film.gif().toFile(imagePath('film.gif'));
  writeFileSync(
    imagePath('a.svg'),
    '<svg xmlns="http://www.w3.org/2000/svg" width="900" height="9"/>',
  );
  writeFileSync(imagePath('video.png'), readFileSync(import.meta.filename));
  writeFileSync(imagePath('empty.png'), '');
  // At 128 the films and the drawing are too large to count as small enough, so null must come
  // from their format or their number of pages.
  for (const name of readdirSync(join(libraryDir, 'images'))) {
    expect(await previewOf(name, 128), name).toBeNull();
  }
});

test('refuses other widths, files elsewhere and previews of previews', async () => {
  await plain(1000, 800).png().toFile(imagePath('a.png'));
  await expect(previewOf('a.png', 300)).rejects.toThrow(
    'Unsupported canvas image preview width: 300',
  );
  const preview = (await previewOf('a.png'))!;
  // The preview lies inside the library but in the cache folder; this test file lies outside the
  // library.
  for (const sourcePath of [preview, import.meta.filename]) {
    await expect(getCanvasImagePreview({ libraryDir, sourcePath, width: 128 })).rejects.toThrow(
      'Canvas image preview source is outside the library',
    );
  }
});

test('finds the picture of a request inside the library only', async () => {
  writeFileSync(join(libraryDir, 'accounts.json'), '[]');
  writeFileSync(imagePath('a b.png'), '');
  copyFileSync(imagePath('a b.png'), join(libraryDir, 'assets/Character/1/a.png'));
  // The link's own path is inside the library, but its target isn't.
  symlinkSync(import.meta.filename, imagePath('link.png'));
  const find = (path: string) => resolveCanvasImagePreviewSource(libraryDir, path);

  expect(await find('//images/a%20b.png')).toBe(imagePath('a b.png'));
  expect(await find('assets/Character/1/a.png')).toMatch(/a\.png$/);
  // Both the plain and the encoded way upwards must fail, as must a folder, a file beside images
  // and assets, a backslash, a NUL character and an escape that can't be decoded.
  const refused = [
    'images/../accounts.json',
    'images/%2e%2e/accounts.json',
    'images//etc/hosts',
    'images',
    'accounts.json',
    'images/link.png',
    'images\\a b.png',
    'images/%',
    'images/a%00',
    '',
  ];
  for (const path of refused) expect(await find(path), path).toBeNull();
});

test('a prune removes the oldest previews until both limits hold', async () => {
  for (const age of [1, 2, 3, 4]) {
    writeFileSync(imagePath(`${age}`), 'x'.repeat(10));
    // The file named 1 gets the time 999 and is the newest; 4 gets 996 and is the first to go.
    utimesSync(imagePath(`${age}`), 1000 - age, 1000 - age);
  }
  const folder = join(libraryDir, 'images');
  await pruneCanvasImagePreviewCache(folder, { maxFiles: 3 });
  expect(readdirSync(folder)).toEqual(['1', '2', '3']);
  // Three files of 10 bytes make 30. Without 3 there are 20, still above 19, so 2 goes too.
  await pruneCanvasImagePreviewCache(folder, { maxBytes: 19 });
  expect(readdirSync(folder)).toEqual(['1']);
  // A missing folder counts as empty and must not throw.
  await pruneCanvasImagePreviewCache(join(folder, 'missing'));
});
