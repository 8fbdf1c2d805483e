/*
 * Checks how media inputs become data URLs or raw bytes, and how inline media are saved, using
 * real files in a temporary library. The setup points LIBRARY_DIR at that library and writes two
 * pictures, and later tests add recordings and saved media. Two samples run through the tests:
 * bytes, which no decoder can read, and pixel, which is a real PNG picture. Comparing them shows
 * which functions decode their input and which only pass it on.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { film, PNG, record, tone } from '../../testing/media-samples.ts';
import {
  extractRawBase64,
  imageInputToBuffer,
  isAutoAspectRatio,
  isValidImageDataUrl,
  resolveImageToBase64,
  resolveMediaToBase64,
  saveBase64ToFile,
} from './imageHelpers.ts';
import { createLibraryFolders } from './library-dir.ts';

let library: string;
const bytes = Buffer.from('media');
/**
 * Without a payload this gives a well-formed data URL whose content is not a picture, whatever
 * type it claims.
 */
const data = (type: string, payload = bytes.toString('base64')) => `data:${type};base64,${payload}`;

beforeAll(() => {
  library = mkdtempSync(join(tmpdir(), 'morlavex-media-'));
  createLibraryFolders(library);
  vi.stubEnv('LIBRARY_DIR', library);
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  writeFileSync(join(library, 'images/a.PNG'), bytes);
  // A PNG under the name of a WebP, so that a result of type image/png must come from the content
  // and not from the extension. The constant pixel is declared further down, which works because
  // this callback runs after the whole module has been evaluated.
  writeFileSync(join(library, 'images/photo.webp'), pixel, 'base64');
});
afterAll(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(library, { recursive: true, force: true });
});

const pixel = PNG.slice('data:image/png;base64,'.length);
/**
 * The bytes after the end of a picture do no harm; they make the text long enough to be recognised
 * as base64.
 */
const longer = Buffer.concat([Buffer.from(pixel, 'base64'), Buffer.alloc(20)]).toString('base64');
/**
 * A function, since the clip exists only once the test below has recorded it.
 */
const clip = () => readFileSync(join(library, 'videos/clip.mp4'), 'base64');

// Bare base64 is recognised only above 100 characters: longer qualifies, while pixel is too short,
// is looked up as a library address and gives null. The row labelled IMAGE/JPEG holds PNG bytes
// and comes out as PNG.
test.each([
  ['', null],
  [PNG, PNG],
  ['data:image/jpeg,as it is', null],
  [data('IMAGE/JPEG', pixel), PNG],
  [longer, data('image/png', longer)],
  [pixel, null],
  [' /library/images/photo.webp?t=1 ', PNG],
  ['/library/images/a.PNG', null],
  [
    'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7',
    expect.stringMatching(/^data:image\/png;/),
  ],
  ['/library/images/none.png', null],
])('the image input %s becomes %s', async (input, dataUrl) => {
  // The row with the GIF expects a matcher instead of a fixed string, which toBe would not
  // evaluate.
  expect(await resolveImageToBase64(input)).toEqual(dataUrl);
});

test('a medium is given as its kind, in a type that services take', async () => {
  record(...film('red'), ...tone(), '-pix_fmt', 'yuv420p', join(library, 'videos/clip.mp4'));
  record(...tone(), join(library, 'audios/old.aac'));
  const resolve = resolveMediaToBase64;
  expect(await resolve('/library/videos/clip.mp4', 'video')).toBe(data('video/mp4', clip()));
  // No kind is passed on here, so a video is accepted despite the function's name.
  expect(await resolveImageToBase64('/library/videos/clip.mp4')).toBe(data('video/mp4', clip()));
  for (const sound of ['/library/videos/clip.mp4', '/library/audios/old.aac']) {
    expect(await resolve(sound, 'audio')).toMatch(/^data:audio\/mp4;base64,/);
  }
  // The first three are refused because their kind differs from the one asked for. The last is a
  // picture, but this function doesn't recognise bare base64 and takes it for an address.
  for (const [input, kind] of [
    ['/library/videos/clip.mp4', 'image'],
    ['/library/audios/old.aac', 'video'],
    [PNG, 'audio'],
    [pixel, 'image'],
  ] as const) {
    expect(await resolve(input, kind)).toBeNull();
  }
});

test('a picture counts as valid when the decoder reads it', async () => {
  const create = { width: 3, height: 2, channels: 3 as const, background: 'red' };
  const png = await sharp({ create }).png().toBuffer();
  const picture = data('image/png', png.toString('base64'));
  expect(await isValidImageDataUrl(picture)).toBe(true);
  expect(await isValidImageDataUrl(data('image/png'))).toBe(false);
  expect(await isValidImageDataUrl(undefined)).toBe(false);
  expect(imageInputToBuffer(picture)).toEqual(png);
  // The bytes are read without being decoded, so even a file that holds no picture is returned.
  expect(imageInputToBuffer('/library/images/a.PNG')).toEqual(bytes);
  expect(imageInputToBuffer('elsewhere')).toBeNull();
});

test('small answers', () => {
  // An empty string is falsy and gives null, whereas text without a prefix is returned as it is.
  expect([data('a/b', 'QQ=='), 'plain', ''].map(extractRawBase64)).toEqual(['QQ==', 'plain', null]);
  expect([undefined, '', 'AUTO', ' auto ', '1:1'].map(isAutoAspectRatio)).toEqual([
    true,
    true,
    true,
    true,
    false,
  ]);
});

test('inline pictures and videos move into the library, everything else stays', () => {
  const folders = [join(library, 'images'), join(library, 'videos')] as const;
  const save = (value: unknown) => saveBase64ToFile(value, ...folders);
  expect(save(data('image/jpeg'))).toMatch(/^\/library\/images\/wf_img_\w+\.jpg$/);
  expect(save(data('video/webm'))).toMatch(/^\/library\/videos\/wf_vid_\w+\.webm$/);
  // Counted after the two saves above, so that equal counts at the end prove that the values below
  // wrote no file.
  const files = folders.map((folder) => readdirSync(folder).length);
  for (const value of [data('audio/mpeg'), data('image/png', 'QQ\nQQ'), '/library/a', undefined]) {
    expect(save(value)).toBe(value);
  }
  expect(folders.map((folder) => readdirSync(folder).length)).toEqual(files);
});
