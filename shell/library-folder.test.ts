import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { initializeStoragePaths } from './library-folder.ts';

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
  { given: 'a file/library', isPackaged: false, chosen: 'application/library', isRefused: true },
])('with "$given" the library lies in $chosen', ({ given, isPackaged, chosen, isRefused }) => {
  writeFileSync(join(folder, 'a file'), '');
  const wanted = given.trim() && join(folder, given);
  vi.stubEnv('LIBRARY_DIR', wanted || given);
  const answer = initializeStoragePaths({
    isPackaged,
    userDataFolder: join(folder, 'user'),
    applicationFolder: join(folder, 'application'),
  });
  expect(answer).toEqual({
    libraryDir: join(folder, chosen),
    unusable: isRefused ? wanted : undefined,
  });
  expect(process.env.LIBRARY_DIR).toBe(answer.libraryDir);
  expect(existsSync(join(answer.libraryDir, 'workflows'))).toBe(true);
});
