/*
 * Sends requests through the message registry to the real library handlers, which work on a
 * temporary folder. The tests therefore see what the page would get: `ok` with a value, or `ok:
 * false` with a message for the user. The tests share one folder, which is removed at the end.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { mediaFoldersOf } from '../services/library/library-dir.ts';
import { PNG } from '../testing/media-samples.ts';
import { createLibraryAssetIpcHandlers } from './library-asset-handlers.ts';
import { createMessageRegistry } from './message-registry.ts';

const library = mkdtempSync(join(tmpdir(), 'media-handlers-'));
afterAll(() => rmSync(library, { recursive: true }));
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

const request = createMessageRegistry({
  handlers: createLibraryAssetIpcHandlers(mediaFoldersOf(library)),
  telemetry: { recordIpcInvocation: () => {} },
});

test('the page saves, lists and deletes media', async () => {
  const media = { type: 'images', data: PNG, prompt: 'a cat' };
  const saved = await request('save-media', media);
  const item = expect.objectContaining({ prompt: 'a cat', mimeType: 'image/png' });
  expect(await request('list-media-history', { type: 'images' })).toEqual({
    ok: true,
    value: [item],
  });
  // With a `limit` the answer is a page with a total; without one, as above, it is the bare list.
  expect(await request('list-media-history', { type: 'images', limit: 20 })).toEqual({
    ok: true,
    value: { assets: [item], total: 1, hasMore: false },
  });
  const { id } = (saved as { value: { id: string } }).value;
  // Deleting an ID that doesn't exist succeeds too, so the page may repeat a deletion.
  for (const assetId of [id, 'missing']) {
    expect(await request('delete-media', { type: 'images', assetId })).toEqual({
      ok: true,
      value: { success: true },
    });
  }
  expect(await request('list-library-assets')).toEqual({ ok: true, value: [] });
});

// The large picture is just over the limit: 104857600 / 3 + 1 is 34952534.33, `repeat` drops the
// fraction, and each `AAAA` stands for 3 bytes. That makes 104857602 bytes, 2 more than 100 MB.
test.each([
  { name: 'delete-library-asset', payload: { assetId: '1' }, message: 'Library not found' },
  {
    name: 'save-media',
    payload: { type: 'videos', data: 'data:image/png;base64,AAAA' },
    message: 'Unsupported video type.',
  },
  {
    name: 'save-media',
    payload: {
      type: 'images',
      data: `data:image/png;base64,${'AAAA'.repeat((100 * 1024 * 1024) / 3 + 1)}`,
    },
    message: 'Assets must be no larger than 100 MB.',
  },
  {
    name: 'import-image-url',
    payload: { url: 'http://localhost/a.png' },
    message: 'Local image URLs cannot be imported.',
  },
])('$name tells the user: $message', async ({ name, payload, message }) => {
  expect(await request(name, payload)).toMatchObject({ ok: false, message });
});
