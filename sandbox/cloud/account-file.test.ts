/*
 * Tests the account file on real files, in a temporary folder that each test gets fresh and that
 * is removed afterwards. One test lets several processes write at once, and the other opens a file
 * with broken content.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { openAccountFile } from './account-file.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'sandbox-accounts-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test('processes that add accounts at the same time lose none', async () => {
  // The child processes get their code as text, which has no path of its own to resolve a relative
  // import against, so the full file URL is needed.
  const module = new URL('./account-file.ts', import.meta.url).href;
  const addMany = (name: string) =>
    promisify(execFile)(process.execPath, [
      '--input-type=module',
      '--eval',
      `const { openAccountFile } = await import('${module}');
      const file = openAccountFile(${JSON.stringify(folder)});
      for (let n = 0; n < 50; n++) file.add({ uid: '${name}' + n, email: '${name}' + n });`,
    ]);
  // Four processes with 50 accounts each make 200, with uids from a0 to d49.
  const names = ['a', 'b', 'c', 'd'];
  await Promise.all(names.map(addMany));
  const file = openAccountFile(folder);
  const lost = names.flatMap((name) =>
    Array.from({ length: 50 }, (_, n) => name + n).filter((uid) => !file.find(uid)),
  );
  expect(lost).toEqual([]);
});

test('a damaged file is set aside, and the sandbox starts afresh', () => {
  // The JSON breaks off inside a key, so it can't be parsed.
  writeFileSync(join(folder, 'cloud.json'), '{"secret": "x", "acc');
  expect(openAccountFile(folder).findByEmail('x')).toBeUndefined();
  // The exact list also shows that no lock file or temporary file is left behind.
  expect(readdirSync(folder)).toEqual([
    'cloud.json',
    expect.stringMatching(/^cloud\.json\.damaged-\d+$/),
  ]);
});
