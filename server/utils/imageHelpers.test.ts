/*
 * Checks how media inputs become data URLs or bytes, and how inline media is saved, against a real
 * temporary library. The files are written once before the tests and hold the same few bytes,
 * which are no real picture, so types can only come from extensions or data URLs. The last test
 * adds files to the same folders, so it compares counts taken during its own run.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import {
  extractRawBase64,
  imageInputToBuffer,
  isAutoAspectRatio,
  isValidImageDataUrl,
  type MediaKind,
  resolveImageToBase64,
  resolveMediaToBase64,
  saveBase64ToFile,
} from './imageHelpers.ts';
import { createLibraryFolders } from './library-dir.ts';

let library: string;
const bytes = Buffer.from('media');
/**
 * Without a payload, this is the data URL expected for each file written below.
 */
const data = (type: string, payload = bytes.toString('base64')) => `data:${type};base64,${payload}`;

beforeAll(() => {
  library = mkdtempSync(join(tmpdir(), 'morlavex-media-'));
  createLibraryFolders(library);
  // Addresses that begin with /library have to lead to the temporary folder instead of a real
  // library.
  vi.stubEnv('LIBRARY_DIR', library);
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'log').mockReturnValue();
  // The upper-case extension shows that types are looked up regardless of case.
  for (const file of ['images/a.PNG', 'videos/m.mov', 'videos/m.mp4', 'audios/m.aac']) {
    writeFileSync(join(library, file), bytes);
  }
});
afterAll(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
  rmSync(library, { recursive: true, force: true });
});

// Bare base64 needs more than 100 characters, so 100 are refused and 101 pass, while wrong padding
// spoils even a long text. Any data URL passes unchecked, and a clip is labelled image/png,
// because an extension without a type of its own falls back to that.
test.each([
  ['', null],
  ['data:text/plain,as it is', 'data:text/plain,as it is'],
  ['A'.repeat(100), null],
  ['A'.repeat(101), data('image/png', 'A'.repeat(101))],
  [`${'A'.repeat(101)}===`, null],
  [' /library/images/a.PNG?t=1 ', data('image/png')],
  ['/library/videos/m.mov', data('image/png')],
  ['/library/images/none.png', null],
])('the image input %s becomes %s', (input, dataUrl) => {
  expect(resolveImageToBase64(input)).toBe(dataUrl);
});

// Unlike the image function, this one checks the type against the kind: an .mp4 counts as
// audio/mp4 when audio is asked for, and .aac has no allowed type. Inline types must match in
// case, and bare base64 isn't accepted. The kind toString would be found on any object's
// prototype, so only own keys may count.
test.each<[string, MediaKind, string | null]>([
  ['/library/videos/m.mov', 'video', data('video/quicktime')],
  ['/library/videos/m.mov', 'image', null],
  ['/library/videos/m.mp4', 'audio', data('audio/mp4')],
  ['/library/audios/m.aac', 'audio', null],
  [data('image/png'), 'image', data('image/png')],
  [data('image/PNG'), 'image', null],
  [data('image/png', 'AA A'), 'image', null],
  [data('image/png'), 'toString' as MediaKind, null],
  ['A'.repeat(101), 'image', null],
])('the input %s as %s becomes %s', (input, kind, dataUrl) => {
  expect(resolveMediaToBase64(input, kind)).toBe(dataUrl);
});

test('a picture counts as valid when the decoder reads it', async () => {
  const create = { width: 3, height: 2, channels: 3 as const, background: 'red' };
  const png = await sharp({ create }).png().toBuffer();
  const picture = data('image/png', png.toString('base64'));
  expect(await isValidImageDataUrl(picture)).toBe(true);
  // The type says PNG, but the bytes don't decode, so the label alone isn't enough.
  expect(await isValidImageDataUrl(data('image/png'))).toBe(false);
  expect(await isValidImageDataUrl(undefined)).toBe(false);
  expect(imageInputToBuffer(picture)).toEqual(png);
  expect(imageInputToBuffer('/library/images/a.PNG')).toEqual(bytes);
  expect(imageInputToBuffer('elsewhere')).toBeNull();
});

test('small answers', () => {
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
  // Counted after both saves, so that the values below must add no file.
  const files = folders.map((folder) => readdirSync(folder).length);
  for (const value of [data('audio/mpeg'), data('image/png', 'QQ\nQQ'), '/library/a', undefined]) {
    // The same value has to come back, whether its family isn't saved, its base64 has a line
    // break, or it is no data URL.
    expect(save(value)).toBe(value);
  }
  expect(folders.map((folder) => readdirSync(folder).length)).toEqual(files);
});
