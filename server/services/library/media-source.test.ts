/*
 * Runs the media sources against a real library on disk and checks which addresses are read, which
 * are refused and what a save leaves behind. The tests share one temporary tree, built before the
 * first of them, so a file that one saves in `saved` is still there for the next. Web downloads go
 * to a service on this machine, and the search for a free name also works on real files.
 */
import {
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
import { pathToFileURL } from 'node:url';
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { startLocalService } from '../../../shared/testing/local-service.ts';
import { createMediaSources, getUniqueTargetPath, sanitizeSaveFilename } from './media-source.ts';

let root: string;
const inRoot = (path: string) => join(root, path);
beforeAll(() => {
  root = mkdtempSync(join(tmpdir(), 'media-source-'));
  for (const folder of ['library/images/folder', 'library/workflows', 'outside', 'saved']) {
    mkdirSync(inRoot(folder), { recursive: true });
  }
  writeFileSync(inRoot('library/images/my cat.png'), 'cat');
  writeFileSync(inRoot('library/app.db'), 'database');
  writeFileSync(inRoot('library/workflows/a.json'), 'project');
  // The space and the `#` only work in a URL when they are encoded, as in `own%20%231.png` below.
  writeFileSync(inRoot('outside/own #1.png'), 'own');
  // The link's own path lies among the images but its target doesn't, so comparing paths as text
  // would let it through.
  symlinkSync(inRoot('outside/own #1.png'), inRoot('library/images/link.png'));
});
afterAll(() => rmSync(root, { recursive: true }));

const sources = () => createMediaSources(inRoot('library'));

test.each([
  ['/library/images/my%20cat.png?t=1#x', 'cat'],
  ['library/images/my cat.png', 'cat'],
  ['app://library/images/my%20cat.png', 'cat'],
  ['data:text/plain,hello%20world,%C3%A9', 'hello world,é'],
  ['data:text/plain;base64,aGk=', 'hi'],
])('reads and writes %s', async (source, content) => {
  const { readSourceBuffer, saveSource } = sources();
  expect(String(await readSourceBuffer(source))).toBe(content);
  // The path is the same for each case, so this also needs an existing file to be replaced.
  await saveSource(source, inRoot('saved'), () => inRoot('saved/out'));
  expect(readFileSync(inRoot('saved/out'), 'utf8')).toBe(content);
});

// None of these begins with `library/` or is a data or web address, so they are refused before a
// file is opened.
test('reads no other file of this device, and asks no file server', async () => {
  const { href } = pathToFileURL(inRoot('outside/own #1.png'));
  const outside = [href, inRoot('outside/own #1.png'), 'file://server/a.png', '\\\\server\\a.png'];
  for (const source of outside) {
    await expect(sources().readSourceBuffer(source)).rejects.toThrow('Only media of the library');
  }
});

// `..%2f` turns into a step upwards only when decoded, and `/library//etc/hosts` leaves the
// absolute path `/etc/hosts` once its prefix is cut off. The message is the same for all, so it
// doesn't tell whether a file exists.
test.each([
  '/library/app.db',
  '/library/workflows/a.json',
  '/library/images/../app.db',
  '/library/images/..%2fapp.db',
  'app://library/..%2f..%2foutside/own%20%231.png',
  '/library//etc/hosts',
  '/library/images/link.png',
  '/library/images',
  '/library/images/folder',
  '/library/images/%zz.png',
  '/library/images/missing.png',
])('keeps %s closed', async (source) => {
  await expect(sources().readSourceBuffer(source)).rejects.toThrow(
    'The library has no such media.',
  );
});

test.each([
  [' ', 'No media source was provided.'],
  ['data:image/png', 'Invalid data URL.'],
])('refuses %j', async (source, message) => {
  await expect(sources().readSourceBuffer(source)).rejects.toThrow(message);
});

test('downloads from the web only, and writes nothing when that fails', async () => {
  await using service = await startLocalService(({ path }) =>
    path === '/a.png' ? { body: 'web' } : { status: 404, body: 'gone' },
  );
  const save = (address: string, name: string) =>
    sources().saveSource(address, inRoot('saved'), () => inRoot(`saved/${name}`));
  const before = readdirSync(inRoot('saved'));
  await expect(save(`${service.url}/a.png`, 'local')).rejects.toThrow();
  // Has to follow the first save, which must fail while the service's local address is still
  // refused.
  vi.stubEnv('MORLAVEX_SANDBOX_URL', service.url);
  onTestFinished(() => void vi.unstubAllEnvs());
  await save(`${service.url}/a.png`, 'web.png');
  expect(readFileSync(inRoot('saved/web.png'), 'utf8')).toBe('web');
  await expect(save(service.url, 'gone.png')).rejects.toThrow('Failed to download media: HTTP 404');
  // The 404 is thrown before anything is written, so not even a temporary file may remain.
  expect(readdirSync(inRoot('saved'))).toEqual([...before, 'web.png'].sort());
});

test('finds a safe and free name', () => {
  expect(sanitizeSaveFilename('   ')).toBe('morlavex-media');
  expect(sanitizeSaveFilename(' a/b:c\n.png ')).toBe('a_b_c_.png');
  const folder = mkdtempSync(inRoot('names-'));
  const names = ['clip.mp4', 'clip.mp4', 'clip.mp4', '.env', '.env', undefined, undefined].map(
    (name) => {
      const path = getUniqueTargetPath(folder, name);
      // The next name depends on this file, since only names that exist on disk count as taken.
      writeFileSync(path, '');
      return path.slice(folder.length + 1);
    },
  );
  // `.env` counts as a name without an extension, so its number goes to the end.
  expect(names).toEqual([
    'clip.mp4',
    'clip_2.mp4',
    'clip_3.mp4',
    '.env',
    '.env_2',
    'morlavex-media',
    'morlavex-media_2',
  ]);
});
