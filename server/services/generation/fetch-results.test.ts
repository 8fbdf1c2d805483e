/*
 * Checks which extension a picture gets, and that one bad result rejects the whole task and takes
 * the files already written with it.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fetchResults, pictureExtension } from './fetch-results.ts';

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
    const folder = mkdtempSync(join(tmpdir(), 'results-'));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    // The good film comes first, so its file is already on the disk when the second result is
    // refused. The empty folder therefore proves that both paths are removed.
    const media = ['a film', text].map((one) => ({ bytes: Buffer.from(one), extension: 'mp4' }));
    const answer = fetchResults('video', folder, media, 'Google');
    await expect(answer).rejects.toMatchObject({ statusCode: 502 });
    expect(readdirSync(folder)).toEqual([]);
  },
);
