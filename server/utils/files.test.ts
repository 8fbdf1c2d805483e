/*
 * Tries the saving, reading and locking of files on a real disk, in a folder that is set anew
 * before each test. Where a test replaces a function of Node, fakes a process id or kills a
 * writer, it runs a small program in a child process, so that the test's own process stays
 * unchanged. The exit status or the files left behind then show the result.
 */
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { DamagedFile, readJson, writeFileAtomic, writeJson } from './files.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder('morlavex-files');
});

test('a document is written whole and read back; missing and damaged ones differ', () => {
  const path = join(folder, 'deep', 'a.json');
  expect(readJson(path)).toBeUndefined();
  writeJson(path, { a: 1 });
  expect(readJson(path)).toEqual({ a: 1 });
  writeFileSync(path, '{"a":');
  expect(() => readJson(path)).toThrow(DamagedFile);
});

test('a failed write leaves neither a changed nor a temporary file', () => {
  // The path is an existing folder, which a file can't replace, so the rename throws.
  expect(() => writeFileAtomic(folder, 'x')).toThrow();
  expect(readdirSync(folder)).toEqual([]);
});

test.each([
  ['EINVAL', 0],
  ['EIO', 1],
])('a disk whose flush answers %s: saving ends with %i', (code, status) => {
  const path = join(folder, 'a.json');
  // The module under test imports `fsyncSync` by name, so the replacement reaches it only through
  // `syncBuiltinESMExports`.
  const program = `
    import fs from 'node:fs';
    import { syncBuiltinESMExports } from 'node:module';
    fs.fsyncSync = () => { throw Object.assign(new Error('fsync'), { code: '${code}' }); };
    syncBuiltinESMExports();
    const { writeFileAtomic } = await import(${JSON.stringify(new URL('./files.ts', import.meta.url).href)});
    writeFileAtomic(${JSON.stringify(path)}, 'saved');`;
  const args = ['--input-type=module', '-e', program];
  // EINVAL counts as a disk that can't flush and is ignored. EIO is thrown again before the
  // rename, so the program ends with 1 and the final file never appears.
  expect(spawnSync(process.execPath, args).status).toBe(status);
  expect(existsSync(path)).toBe(status === 0);
});

test('a process with the number of one that was killed while it saved can save', () => {
  const path = join(folder, 'a.json');
  const files = new URL('./files.ts', import.meta.url).href;
  const save = (content: string, before = '') => {
    const program = `
      import fs from 'node:fs';
      import { syncBuiltinESMExports } from 'node:module';
      import { writeFileAtomic } from ${JSON.stringify(files)};
      Object.defineProperty(process, 'pid', { value: 7 });
      ${before}
      writeFileAtomic(${JSON.stringify(path)}, ${JSON.stringify(content)});`;
    return spawnSync(process.execPath, ['--input-type=module', '-e', program]).status;
  };
  // Exits in place of the rename, when the temporary file is complete but no cleanup can run.
  expect(save('old', 'fs.renameSync = () => process.exit(9); syncBuiltinESMExports();')).toBe(9);
  expect(readdirSync(folder)).toHaveLength(1);
  // The process id is 7 again. A temporary name made from it alone would already exist, and the
  // `wx` flag would refuse it.
  expect(save('new')).toBe(0);
  expect(readFileSync(path, 'utf8')).toBe('new');
});

test.skipIf(process.platform === 'win32')('a secret file is for its owner only', () => {
  const path = join(folder, 'secret.json');
  writeJson(path, {}, { secret: true });
  expect(statSync(path).mode & 0o777).toBe(0o600);
});

test('processes that count in one document lose no count, even when one is killed', async () => {
  const counter = join(folder, 'count.json');
  const files = new URL('./files.ts', import.meta.url).href;
  const program = `
    import { readJson, withFolderLock, writeJson } from ${JSON.stringify(files)};
    for (let round = 0; round < 100; round += 1) {
      withFolderLock(${JSON.stringify(folder)}, () => {
        writeJson(${JSON.stringify(counter)}, (readJson(${JSON.stringify(counter)}) ?? 0) + 1);
        if (process.argv[1] === 'dies' && round === 20) process.kill(process.pid, 'SIGKILL');
      });
    }`;
  const count = (...args: string[]) =>
    new Promise((done) => {
      spawn(process.execPath, ['--input-type=module', '-e', program, ...args], {
        stdio: 'inherit',
      }).on('exit', done);
    });
  await Promise.all([count(), count(), count('dies')]);
  // Two processes count to 100 each. The third is killed in round 20, after its write but still
  // holding the lock, so it adds 21 for rounds 0 to 20.
  expect(readJson(counter)).toBe(221);
});
