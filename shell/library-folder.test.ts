/*
 * Checks where the library ends up and what is said when the wanted folder cannot be used. The
 * first test makes the choice in a fresh temporary folder for each case, with the environment
 * pointed into it. The second plays several starts in a row, where the answer of one depends on
 * what the earlier ones left behind.
 */
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { initializeStoragePaths } from './library-folder.ts';
import { describeReplacedLibrary } from './replaced-library.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder('library-folder');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test.each([
  { given: '  ', isPackaged: false, chosen: 'application/library' },
  { given: '', isPackaged: true, chosen: 'user/library' },
  { given: 'elsewhere', isPackaged: true, chosen: 'elsewhere' },
  {
    given: 'a file/library',
    isPackaged: false,
    chosen: 'application/library',
    refused: 'a file/library',
  },
  { given: '', isPackaged: true, chosen: 'home/.morlavex/library', refused: 'user/library' },
])('with "$given" the library lies in $chosen', ({ given, isPackaged, chosen, refused }) => {
  // A plain file in the place of a parent folder: nothing can be created below it, so `a
  // file/library` fails whatever rights the test runs with.
  writeFileSync(join(folder, 'a file'), '');
  vi.stubEnv('HOME', join(folder, 'home'));
  vi.stubEnv('USERPROFILE', join(folder, 'home'));
  // Blocks `user/library` in the same way, which leaves the home folder as the next choice.
  if (refused === 'user/library') writeFileSync(join(folder, 'user'), '');
  const wanted = given.trim() && join(folder, given);
  // A value of blanks is passed on as it is, because joined to the folder it would count as a real
  // wish.
  vi.stubEnv('LIBRARY_DIR', wanted || given);
  const answer = initializeStoragePaths({
    isPackaged,
    userDataFolder: join(folder, 'user'),
    applicationFolder: join(folder, 'application'),
  });
  expect(answer).toEqual({
    libraryDir: join(folder, chosen),
    unusable: refused && join(folder, refused),
  });
  expect(process.env.LIBRARY_DIR).toBe(answer.libraryDir);
  expect(existsSync(join(answer.libraryDir, 'workflows'))).toBe(true);
});

test('what was made while the library could not be written is named at the next start, once', () => {
  const [library, other] = [join(folder, 'library'), join(folder, 'other')];
  const start = (libraryDir: string, unusable?: string) =>
    describeReplacedLibrary({ userDataFolder: folder, libraryDir, unusable });
  expect(start(library)).toBeUndefined();
  expect(start(other, library)).toContain(`works in ${other} for now`);
  expect(start(library)).toBeUndefined();

  // The same change of folders again, but now a workflow is made in the other one, so the return
  // to the library has something to tell.
  start(other, library);
  mkdirSync(join(other, 'workflows'), { recursive: true });
  writeFileSync(join(other, 'workflows/fox.json'), '{}');
  start(other, library);
  expect(start(library)).toContain(`What you made there is not in your lists.`);
  expect(start(library)).toBeUndefined();
});
