import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { MediaZipWriter } from '../src/canvas/download/media-zip-writer.ts';

test('other programs can open the archive', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'morlavex-zip-'));
  try {
    const file = join(folder, 'media.zip');
    const entries = [
      { name: 'füchse\\a.txt', data: new TextEncoder().encode('A fox') },
      { name: 'b.txt', data: new Uint8Array() },
    ];
    const archive = MediaZipWriter(entries, new Date(2026, 4, 6, 7, 8, 10));
    writeFileSync(file, new Uint8Array(await archive.arrayBuffer()));
    const read = `
import zipfile, json
z = zipfile.ZipFile(${JSON.stringify(file)})
assert z.testzip() is None
print(json.dumps([[i.filename, z.read(i).decode(), i.date_time] for i in z.infolist()]))`;
    expect(JSON.parse(execFileSync('python3', ['-c', read], { encoding: 'utf8' }))).toEqual([
      ['füchse/a.txt', 'A fox', [2026, 5, 6, 7, 8, 10]],
      ['b.txt', '', [2026, 5, 6, 7, 8, 10]],
    ]);
  } finally {
    rmSync(folder, { recursive: true });
  }
  expect(MediaZipWriter([]).size).toBe(22);
  const twice = { name: 'a', data: new Uint8Array() };
  expect(() => MediaZipWriter([twice, twice])).toThrow('ZIP entry names must be unique.');
});
