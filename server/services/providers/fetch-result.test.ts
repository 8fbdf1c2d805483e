/*
 * Runs results through the download code from bytes in memory, so no network is needed. It checks
 * the file extension, the refusal of answers that aren't media, and the error when the disk can't
 * take the file.
 */
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { fetchResult, pictureExtension } from './fetch-result.ts';

// The extension counts only at the end of the address or before ? or #, so "a.jpg/b" falls back to
// png.
test.each([
  ['https://host/a.JPEG?sign=1', '', 'jpg'],
  ['https://host/a.webp#x', '', 'webp'],
  ['https://host/a.jpg/b', '', 'png'],
  ['https://host/a.png', 'image/webp', 'webp'],
])('a picture at %s of type "%s" gets .%s', (url, type, extension) => {
  expect(pictureExtension(url, type)).toBe(extension);
});

test.each(['', '\n<!DOCTYPE html><p>Bad gateway', '{"error":"busy"}'])(
  '%j is no film, and leaves nothing behind',
  async (text) => {
    const folder = temporaryFolder('results');
    const media = { bytes: Buffer.from(text), extension: 'mp4' };
    const answer = fetchResult('video', folder, media, 'Google');
    await expect(answer).rejects.toMatchObject({ statusCode: 502 });
    // The temporary file is removed on failure too.
    expect(readdirSync(folder)).toEqual([]);
  },
);

test('a result makes its folder anew if somebody has deleted it, and says when the disk prevents that', async () => {
  const folder = temporaryFolder('results');
  rmSync(folder, { recursive: true });
  const film = { bytes: Buffer.from('film'), extension: 'mp4' };
  await fetchResult('video', folder, film, 'Google');
  const [file = ''] = readdirSync(folder);
  // The first name is an existing file, which can't serve as a folder, and the second is longer
  // than common file systems allow.
  const tooLong = 'a'.repeat(300);
  for (const name of [file, tooLong]) {
    const writing = fetchResult('video', join(folder, name), film, 'Google');
    await expect(writing).rejects.toMatchObject({ code: 'NOT_WRITTEN' });
  }
});
