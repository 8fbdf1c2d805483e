/*
 * Checks that addresses lead to files in the media folders and to nothing else, and that saved
 * bytes can be found again under the address they were given. The tests share one library, built
 * once and announced through LIBRARY_DIR. Besides ordinary media it holds files that no address
 * may reach, and a secret lies right beside it. The last test points LIBRARY_DIR elsewhere for a
 * moment and then sets it back.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createLibraryFolders } from './library-dir.ts';
import { resolveLibraryFilePath, saveBufferToFile } from './library-paths.ts';

let root: string;
let library: string;

beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'morlavex-paths-'));
  library = join(root, 'library');
  createLibraryFolders(library);
  vi.stubEnv('LIBRARY_DIR', library);
  mkdirSync(join(library, 'assets/Character/7'), { recursive: true });
  for (const file of [
    'images/a.png',
    'images/a%20b.png',
    'images/.hidden.png',
    'images/con.png',
    'videos/v.mp4',
    'assets/Character/7/face.png',
    'accounts.json',
    'workflows/p.json',
    '../secret.png',
  ]) {
    // Each file contains its own path, so that a test can tell which file an address has led to.
    writeFileSync(join(library, file), file);
  }
  symlinkSync(join(root, 'secret.png'), join(library, 'images/link.png'));
  symlinkSync(library, join(library, 'images/up'));
});
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true, force: true });
});

// In the last row %20 is really part of the file's name, so the address has to find it without
// being decoded.
test.each([
  ['/library/images/a.png?t=123', 'images/a.png'],
  ['app://library/images/a.png', 'images/a.png'],
  ['app://library//images/x/../a.png?canvasPreview=512', 'images/a.png'],
  ['https://anywhere.example/library/images/a.png?x#y', 'images/a.png'],
  ['/assets/images/a.png', 'images/a.png'],
  ['/assets/videos/v.mp4', 'videos/v.mp4'],
  ['/library/images/../videos/v.mp4', 'videos/v.mp4'],
  ['/library/assets/Character/7/face.png', 'assets/Character/7/face.png'],
  ['/library/images/a%20b.png', 'images/a%20b.png'],
])('%s names %s', (address, file) => {
  const path = resolveLibraryFilePath(address);
  expect(path && readFileSync(path, 'utf8')).toBe(file);
});

/**
 * The last form already names a media folder. That is why several ways below appear both with and
 * without images/ in front, such as images/link.png and link.png.
 */
const forms = ['/library/', 'app://library/', 'http://localhost:3001/library/', '/assets/images/'];
const ways = [
  '',
  '.',
  'images',
  'images/missing.png',
  'images/link.png',
  'link.png',
  'images/up/accounts.json',
  'up/workflows/p.json',
  'images/.hidden.png',
  '.hidden.png',
  'images/con.png',
  'con.png',
  'images/CON',
  'C:\\Windows\\win.ini',
  'accounts.json',
  '../accounts.json',
  'workflows/p.json',
  'images/../workflows/p.json',
  '../secret.png',
  '../../secret.png',
  '../../../secret.png',
  '..\\secret.png',
  '%2e%2e/secret.png',
  'images/%252e%252e/%252e%252e/secret.png',
  'images/..%2f..%2fsecret.png',
  'images/a.png\0.jpg',
  '/etc/hosts',
  '//etc/hosts',
];
test.each(forms)('%s names nothing outside the media folders, however it is written', (form) => {
  const secret = join(root, 'secret.png');
  // The secret is also tried by its absolute path, which would replace the library folder if it
  // were resolved against it. Filtering keeps the ways that found a file, so a failure shows
  // exactly which ones did.
  const found = [...ways, secret, `/${secret}`].filter((way) => resolveLibraryFilePath(form + way));
  expect(found).toEqual([]);
});

test('what is no address of the library names no file', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const inputs = [
    null,
    undefined,
    '',
    7,
    'images/a.png',
    'app://other/images/a.png',
    'file:///etc/hosts',
  ];
  expect(inputs.filter(resolveLibraryFilePath)).toEqual([]);
  expect(resolveLibraryFilePath('http://')).toBeNull();
  expect(resolveLibraryFilePath('app://[')).toBeNull();
  // Exactly two warnings: the seven inputs above are turned down silently, and only addresses that
  // can't be parsed are reported.
  expect(warn.mock.calls).toEqual([
    ['Failed to parse URL:', 'http://'],
    ['Failed to parse app URL:', 'app://['],
  ]);
  warn.mockRestore();
});

test('saved bytes get an address that leads back to them', () => {
  const videos = join(library, 'videos');
  const saved = saveBufferToFile(Buffer.from('1'), videos, 'vid', 'mp4');
  expect(saved.url).toMatch(/^\/library\/videos\/vid_\d{13}_[\da-z]{9}\.mp4$/);
  expect(resolveLibraryFilePath(saved.url)).toBe(saved.path);

  // With a fixed name the second save replaces the first file, where a generated name would have
  // added another.
  for (const text of ['old', 'new']) saveBufferToFile(Buffer.from(text), videos, 'vid', 'mp4', 'x');
  expect(readFileSync(join(videos, 'x.mp4'), 'utf8')).toBe('new');

  // The library itself is listed, not the videos folder, because ../x would end up there, as would
  // a newly created folder named none.
  const before = readdirSync(library);
  expect(() => saveBufferToFile(Buffer.from(''), videos, 'vid', 'mp4', '../x')).toThrow('Invalid');
  expect(() => saveBufferToFile(Buffer.from(''), join(library, 'none'), 'a', 'b')).toThrow(
    'ENOENT',
  );
  expect(readdirSync(library)).toEqual(before);
});

test('a library that has gone while Morlavex runs isn’t replaced by an empty one', () => {
  const gone = join(root, 'unplugged/library');
  vi.stubEnv('LIBRARY_DIR', gone);
  // This picture exists in the shared library, so null also shows that the new value of
  // LIBRARY_DIR is being followed.
  expect(resolveLibraryFilePath('/library/images/a.png')).toBeNull();
  // Looking up an address must not create the folder, or the missing library would seem to be
  // there but empty.
  expect(existsSync(gone)).toBe(false);
  vi.stubEnv('LIBRARY_DIR', library);
});
