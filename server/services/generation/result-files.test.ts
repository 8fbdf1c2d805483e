import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fetchResults, pictureExtension, saveResults } from './result-files.ts';

test('when one result cannot be written, none of them stays', () => {
  const folder = mkdtempSync(join(tmpdir(), 'results-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'n_1.json/in the way'), { recursive: true });
  const files = ['a', 'b'].map((text) => ({ bytes: Buffer.from(text), extension: 'png' }));
  const description = { prompt: '', model: 'm' };
  const save = () =>
    saveResults('image', folder, files, { nodeId: 'n', asList: true }, description);
  expect(save).toThrow();
  expect(readdirSync(folder).filter((name) => !name.startsWith('.'))).toEqual(['n_1.json']);
});

test.each([
  ['https://host/a.JPEG?sign=1', '', 'jpg'],
  ['https://host/a.webp#x', '', 'webp'],
  ['https://host/a.jpg/b', '', 'png'],
  ['https://host/a.png', 'image/webp', 'webp'],
])('a picture at %s of type "%s" gets .%s', (url, type, extension) => {
  expect(pictureExtension(url, type)).toBe(extension);
});

test('the page of a broken proxy is no film', async () => {
  const page = { bytes: Buffer.from('\n<!DOCTYPE html><p>Bad gateway'), extension: 'mp4' };
  await expect(fetchResults('video', [page], 'Google')).rejects.toMatchObject({ statusCode: 502 });
});
