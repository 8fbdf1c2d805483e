import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { sentenceOf } from '../../shared/failure-text.ts';
import { temporaryFolder } from '../testing/temporary-folder.ts';
import { removeUnfinishedFiles, writeWholeFile } from './whole-file.ts';

test('a file takes the place of an earlier one only when it is complete', async () => {
  const folder = temporaryFolder('whole-file');
  const path = join(folder, 'fox.png');
  writeFileSync(path, 'earlier');
  const begun = Promise.withResolvers<void>();
  const rest = Promise.withResolvers<void>();
  const write = async (temporary: string) => {
    await writeFile(temporary, 'half');
    begun.resolve();
    await rest.promise;
  };
  const broken = expect(writeWholeFile(folder, write, () => path)).rejects.toThrow('No more came');
  await begun.promise;
  expect(readdirSync(folder)).toHaveLength(2);
  removeUnfinishedFiles();
  expect(readdirSync(folder)).toEqual(['fox.png']);
  rest.reject(new Error('No more came'));
  await broken;
  expect(readFileSync(path, 'utf8')).toBe('earlier');

  await writeWholeFile(
    folder,
    (temporary) => writeFile(temporary, 'whole'),
    () => path,
  );
  expect(readdirSync(folder)).toEqual(['fox.png']);
  expect(readFileSync(path, 'utf8')).toBe('whole');
});

test.each([
  ['EACCES', "Morlavex isn't allowed to save in this folder. Choose another one."],
  ['ENOENT', 'This folder is no longer there. Choose another one.'],
])('a folder of the person that answers %s is not called the library', async (code, message) => {
  const write = async (path: string) => {
    throw Object.assign(new Error(code), { code, syscall: 'open', path });
  };
  const writing = writeWholeFile(temporaryFolder('whole-file'), write, () => '');
  expect(sentenceOf(await writing.catch((error) => error))).toBe(message);
});
