/*
 * Runs the repair twice on a temporary library and checks the changed file and the printed lines.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { fixMetadataIds } from './fix-metadata-ids.ts';

const library = mkdtempSync(join(tmpdir(), 'fix-ids-'));
afterEach(() => {
  vi.restoreAllMocks();
  rmSync(library, { recursive: true });
});

test('a description gets the id of its file once', () => {
  const printed: string[] = [];
  // Failures go to console.error and the rest to console.log; both are gathered in one list.
  for (const stream of ['log', 'error'] as const) {
    vi.spyOn(console, stream).mockImplementation((text) => printed.push(text));
  }
  const images = join(library, 'images');
  mkdirSync(images);
  // One wrong id, one right id and one file that is not valid JSON.
  const files = {
    'abc.json': '{"id":"xyz","prompt":"a"}',
    'ok.json': '{"id":"ok"}',
    'x.json': '{',
  };
  for (const [name, text] of Object.entries(files)) writeFileSync(join(images, name), text);

  fixMetadataIds(library);
  expect(JSON.parse(readFileSync(join(images, 'abc.json'), 'utf8'))).toEqual({
    id: 'abc',
    prompt: 'a',
  });
  expect(printed).toContain('Images: Fixed 1 files, 1 already correct');
  expect(printed).toContain('Error processing x.json:');
  expect(printed).toContain(`Directory not found: ${join(library, 'videos')}`);
  // Now abc.json counts as correct, which makes two. The broken x.json is in neither count, and
  // doesn't stop the others.
  fixMetadataIds(library);
  expect(printed).toContain('Images: Fixed 0 files, 2 already correct');
});
