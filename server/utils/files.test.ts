import { spawn } from 'node:child_process';
import { readdirSync, statSync, writeFileSync } from 'node:fs';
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
  expect(() => writeFileAtomic(folder, 'x')).toThrow();
  expect(readdirSync(folder)).toEqual([]);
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
  expect(readJson(counter)).toBe(221);
});
