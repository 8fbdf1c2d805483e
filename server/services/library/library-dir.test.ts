/*
 * Checks which folder is chosen as the library, when a warning is given and which permissions the
 * folder ends up with. Each test gets a fresh root, and the home folder is moved into it so that
 * the last candidate never touches the real one. The plain file created there serves as a parent
 * in which no folder can be made.
 */
import { chmodSync, mkdirSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { resolveLibraryDir } from './library-dir.ts';

let root: string;
beforeEach(() => {
  root = temporaryFolder('library-dir');
  vi.stubEnv('HOME', join(root, 'home'));
  vi.stubEnv('USERPROFILE', join(root, 'home'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  writeFileSync(join(root, 'file'), '');
});
afterEach(() => {
  vi.unstubAllEnvs();
  // Otherwise the calls of console.warn could add up from row to row and spoil the counts.
  vi.restoreAllMocks();
});

// Nobody, not even root, can create a folder inside a plain file.
test.each([
  { given: ' given ', standard: 'standard', chosen: 'given', warns: false },
  { given: '  ', standard: 'standard', chosen: 'standard', warns: false },
  { given: 'file/x', standard: 'standard', chosen: 'standard', warns: true },
  { given: 'file/x', standard: 'file/y', chosen: 'home/.morlavex/library', warns: true },
])('"$given" and "$standard" give $chosen', ({ given, standard, chosen, warns }) => {
  // Spaces around a path test the trimming. A blank value is passed as it is, because joining it
  // to the root would name the root itself, a usable folder.
  vi.stubEnv('LIBRARY_DIR', given.trim() ? ` ${join(root, given.trim())} ` : given);
  expect(resolveLibraryDir(join(root, standard))).toBe(join(root, chosen));
  expect(console.warn).toHaveBeenCalledTimes(warns ? 1 : 0);
});

test('says what it tried when no folder can be used', () => {
  vi.stubEnv('HOME', join(root, 'file'));
  vi.stubEnv('USERPROFILE', join(root, 'file'));
  // An empty value is dropped from the candidates, so the message lists only two folders.
  vi.stubEnv('LIBRARY_DIR', '');
  expect(() => resolveLibraryDir(join(root, 'file/y'))).toThrow(
    `Unable to find a writable library directory. Tried: ${join(root, 'file/y')}, ${join(root, 'file/.morlavex/library')}`,
  );
});

test.skipIf(process.platform === 'win32')(
  'keeps other users out, unless the user has let them in',
  () => {
    const permissions = (folder: string) => statSync(join(root, folder)).mode & 0o777;
    for (const folder of ['open', 'shared']) {
      mkdirSync(join(root, folder));
      // Sets the mode exactly, whereas a mode given to mkdirSync would be reduced by the umask.
      chmodSync(join(root, folder), 0o755);
    }
    for (const given of ['shared', 'new']) {
      vi.stubEnv('LIBRARY_DIR', join(root, given));
      resolveLibraryDir(join(root, 'unused'));
    }
    vi.stubEnv('LIBRARY_DIR', '');
    // Now the folder is the default and not one the user has named, so its 0o755 becomes 0o700.
    resolveLibraryDir(join(root, 'open'));
    expect(['shared', 'new', 'open'].map(permissions)).toEqual([0o755, 0o700, 0o700]);
  },
);
