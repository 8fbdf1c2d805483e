/*
 * Runs the node sanitizer against a real temporary library, with a sanitizer built afresh before
 * each test so that no remembered file carries over. The tests compare the returned value with the
 * input and, where media are involved, look at the files on disk. The logger's two mocks are
 * shared by the tests, so their calls are cleared after each one.
 */
import { readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createLibraryFolders } from './library-dir.ts';
import { createWorkflowNodeSanitizer } from './workflow-node-sanitizer.ts';

let library: string;
let sanitize: (nodes: unknown) => unknown;
const logger = { log: vi.fn(), error: vi.fn() };
/**
 * The payload is plain text whatever the type says, so a stored file can be read back as UTF-8 and
 * compared.
 */
const data = (type: string, text = 'media') =>
  `data:${type};base64,${Buffer.from(text).toString('base64')}`;

beforeEach(() => {
  library = temporaryFolder('morlavex-nodes');
  createLibraryFolders(library);
  // No audio folder is passed: the sanitizer derives it as a sibling of the images folder.
  const [imagesDir, videosDir] = [join(library, 'images'), join(library, 'videos')];
  sanitize = createWorkflowNodeSanitizer({ imagesDir, videosDir, logger });
});
afterEach(() => {
  vi.clearAllMocks();
});

// The media type picks folder and extension, not the field: a video in `lastFrame` goes to the
// videos, and WebP gets the extension png.
test.each([
  ['resultUrl', 'image/webp', /^\/library\/images\/wf_\d{13}_[\da-z]{1,6}\.png$/],
  ['selectedVideoFrameUrl', 'image/jpeg', /^\/library\/images\/wf_\w+\.jpg$/],
  ['lastFrame', 'video/webm', /^\/library\/videos\/wf_\w+\.mp4$/],
  ['resultUrl', 'audio/wav', /^\/library\/audios\/wf_\w+\.wav$/],
])('%s with inline %s becomes a file', (field, type, url) => {
  const nodes = [{ id: 'n', [field]: data(type) }];
  const [node] = sanitize(nodes) as Record<string, string>[];
  expect(node?.[field]).toMatch(url);
  const file = join(library, String(node?.[field]).replace('/library/', ''));
  expect(readFileSync(file, 'utf8')).toBe('media');
  // The caller's nodes must stay as they were, since the sanitizer works on copies.
  expect(nodes).toEqual([{ id: 'n', [field]: data(type) }]);
});

test.each([
  ['without the base64 marker', { resultUrl: 'data:image/png,abc' }],
  ['over two lines', { resultUrl: 'data:image/png;base64,QQ\nQQ' }],
  ['as a drawing', { resultUrl: data('image/svg+xml') }],
  ['in a list of results', { resultUrls: [data('image/png')] }],
])('inline media %s stays', (_case, node) => {
  expect(sanitize([node])).toEqual([node]);
  expect(readdirSync(join(library, 'images'))).toEqual([]);
});

test('data that was saved before keeps its file, as long as the file is there', () => {
  const save = () =>
    (sanitize([{ resultUrl: data('image/png') }]) as { resultUrl: string }[])[0]?.resultUrl;
  const first = save();
  expect(save()).toBe(first);
  // Without the folder the remembered file is gone, so a new write is tried and fails; the field
  // then keeps its inline data.
  rmSync(join(library, 'images'), { recursive: true });
  expect(save()).toBe(data('image/png'));
  expect(logger.error).toHaveBeenCalledWith(
    '  [Workflow Sanitize] Failed to save base64:',
    expect.stringContaining('ENOENT'),
  );
});

test('a video of 100 MB moves like any other', () => {
  // These 100,000,000 base64 characters decode to 75,000,000 bytes, with no padding as the length
  // divides by four.
  const payload = 'A'.repeat(100_000_000);
  const [node] = sanitize([{ resultUrl: `data:video/mp4;base64,${payload}` }]) as {
    resultUrl: string;
  }[];
  expect(node?.resultUrl).toMatch(/^\/library\/videos/);
});

// The last pair shows that a node with a settled status keeps even its old error message.
test.each([
  [
    { status: 'loading', resultUrls: ['/library/images/a.png'], generationStartTime: 1 },
    { status: 'success', resultUrls: ['/library/images/a.png'] },
  ],
  [
    { status: 'error', errorMessage: 'No', resultUrl: '' },
    { status: 'idle', resultUrl: '' },
  ],
  [
    {
      status: 'queued',
      imageVariations: [{ status: 'generating', url: 'u' }, { status: 'success' }],
    },
    { status: 'idle', imageVariations: [{ status: 'failed', url: 'u' }, { status: 'success' }] },
  ],
  [
    { status: 'success', errorMessage: 'Old' },
    { status: 'success', errorMessage: 'Old' },
  ],
])('%j is stored as %j', (node, stored) => {
  expect(sanitize([node])).toEqual([stored]);
});

test('what is no list of nodes passes through', () => {
  expect(sanitize('nodes')).toBe('nodes');
  expect(sanitize([null])).toEqual([null]);
});
