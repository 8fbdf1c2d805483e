/*
 * Packs two small files with MediaZipWriter, unpacks them with fflate, and then compares single
 * fields of the first entry's header at their fixed offsets. A second test covers an empty archive
 * and a repeated name.
 */
import { crc32 } from 'node:zlib';
import { strFromU8, unzipSync } from 'fflate';
import { expect, test } from 'vitest';
import { MediaZipWriter } from '../src/canvas/download/media-zip-writer.ts';

test('other programs can open the archive', async () => {
  const fox = new TextEncoder().encode('A fox');
  const entries = [
    { name: 'füchse\\a.txt', data: fox },
    { name: 'b.txt', data: new Uint8Array() },
  ];
  const archive = MediaZipWriter(entries, new Date(2026, 4, 6, 7, 8, 10));
  const bytes = new Uint8Array(await archive.arrayBuffer());
  const files = Object.entries(unzipSync(bytes)).map(([name, data]) => [name, strFromU8(data)]);
  expect(files).toEqual([
    ['füchse/a.txt', 'A fox'],
    ['b.txt', ''],
  ]);
  // What that reader doesn't look at, but others refuse when it is wrong.
  const header = new DataView(bytes.buffer);
  expect(header.getUint32(14, true)).toBe(crc32(fox));
  // ZIP halves the seconds, so 10 is kept as 5. The date below counts years from 1980, so 2026
  // gives 46, and months from 1, so Date's 4 gives 5.
  expect(header.getUint16(10, true)).toBe((7 << 11) | (8 << 5) | 5);
  expect(header.getUint16(12, true)).toBe((46 << 9) | (5 << 5) | 6);
});

test('an archive may be empty, but holds no name twice', () => {
  // The end record alone takes 22 bytes.
  expect(MediaZipWriter([]).size).toBe(22);
  const twice = { name: 'a', data: new Uint8Array() };
  expect(() => MediaZipWriter([twice, twice])).toThrow('ZIP entry names must be unique.');
});
