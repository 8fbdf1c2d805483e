import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fetchResults } from './fetch-results.ts';
import { saveResults } from './result-files.ts';

test('when one result cannot be written, none of them stays', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'results-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'n_1.json/in the way'), { recursive: true });
  const media = ['a', 'b'].map((text) => ({ bytes: Buffer.from(text), extension: 'png' }));
  const files = await fetchResults('image', folder, media, 'Fal');
  const description = { prompt: '', model: 'm' };
  const save = () =>
    saveResults('image', folder, files, { nodeId: 'n', asList: true }, description);
  expect(save).toThrow();
  const isMedia = (name: string) => !/^\.(sidecar|lock)/.test(name);
  expect(readdirSync(folder).filter(isMedia)).toEqual(['n_1.json']);
});
