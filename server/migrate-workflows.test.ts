/*
 * Runs the migration on a temporary library folder and checks the rewritten projects, the saved
 * media and the printed lines. Console output goes into `printed` instead of the terminal, with
 * normal and error lines mixed in the order they came, so a test can check messages of both
 * streams in one list.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { migrateWorkflows } from './migrate-workflows.ts';
import { temporaryFolder } from './testing/temporary-folder.ts';

let library: string;
let printed: string[];
beforeEach(() => {
  library = temporaryFolder('morlavex-migrate');
  printed = [];
  for (const stream of ['log', 'error'] as const) {
    vi.spyOn(console, stream).mockImplementation((text) => printed.push(text));
  }
});
afterEach(() => {
  vi.restoreAllMocks();
});

test('older projects are rewritten once, current ones stay as they are', () => {
  const store = (name: string, text: string) =>
    writeFileSync(join(library, 'workflows', name), text);
  const load = (name: string) => JSON.parse(readFileSync(join(library, 'workflows', name), 'utf8'));
  mkdirSync(join(library, 'workflows'));
  const current = {
    coverUrl: '/library/assets/Scene/1/a.png',
    nodes: [{ resultUrl: 'data:image/gif;base64,QQ==' }],
  };
  // One project holds several cases: an old address with a host, an old path, inline pictures and
  // a video, an empty node to step over, and a field that must keep its inline picture.
  const old = {
    revision: 4,
    coverUrl: 'http://localhost:3001/assets/images/a.png',
    nodes: [
      { resultUrl: '/assets/images/x/assets/a.png', lastFrame: 'data:image/jpeg;base64,QQ==' },
      null,
      {
        resultUrl: 'data:video/webm;base64,QQ==',
        selectedVideoFrameUrl: 'data:image/png;base64,QQ==',
      },
    ],
  };
  store('current.json', JSON.stringify(current));
  store('damaged.json', '{');
  store('old.json', JSON.stringify(old));

  migrateWorkflows(library);

  const { nodes, ...rest } = load('old.json');
  expect(rest).toEqual({ revision: 4, coverUrl: 'http://localhost:3001/library/images/a.png' });
  // Just the first `/assets/` gives way, so the inner `assets` folder in the path stays.
  expect(nodes[0].resultUrl).toBe('/library/images/x/assets/a.png');
  expect(nodes[0].lastFrame).toMatch(/^\/library\/images\/migrated_\w+\.jpg$/);
  expect(nodes[2].resultUrl).toMatch(/^\/library\/videos\/migrated_\w+\.webm$/);
  expect(nodes[2].selectedVideoFrameUrl).toBe(old.nodes[2]?.selectedVideoFrameUrl);
  expect(existsSync(join(library, nodes[2].resultUrl.replace('/library/', '')))).toBe(true);
  expect(load('current.json')).toEqual(current);
  expect(printed.join('\n')).toMatch(/Error processing workflow: .*damaged/);
  // The current and the old project count as processed, the damaged one doesn't. The few
  // characters saved round to 0.00 MB.
  expect(printed.join('\n')).toContain(
    'Workflows processed: 2\nImages converted:    1\nVideos converted:    1\nSpace saved:         0.00 MB',
  );
});

test('a library without projects has nothing to migrate', () => {
  migrateWorkflows(library);
  expect(printed.at(-1)).toBe('No workflows directory found. Nothing to migrate.');
});
