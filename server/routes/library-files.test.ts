/*
 * Fetches files from a temporary library through the real routes and checks status, type and cache
 * header. The library mixes media with things that must stay hidden: a file outside the media
 * folders, a link to it, and a dot file. A second handler behind the routes would answer `the
 * page`, which shows whether a refused path falls through.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import express from 'express';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { libraryFileRoutes } from './library-files.ts';

const libraryDir = mkdtempSync(join(tmpdir(), 'library-files-'));
let server: Server;
/**
 * Set once the server listens, since the port isn't known before.
 */
let address: string;

beforeAll(async () => {
  for (const folder of ['images', 'videos']) mkdirSync(join(libraryDir, folder));
  // The width lies between two preview widths: 512 gives a smaller WebP picture, while 1024 would
  // not shrink 1000 pixels, so the PNG itself is expected. The space in the name tests the
  // decoding.
  await sharp({ create: { width: 1000, height: 800, channels: 3, background: 'red' } })
    .png()
    .toFile(join(libraryDir, 'images/a b.png'));
  // The digits are no real video; the type is told by the extension, and the known content makes a
  // byte range easy to check.
  for (const name of ['accounts.json', 'images/.summaries', 'videos/v.mp4']) {
    writeFileSync(join(libraryDir, name), '0123456789');
  }
  // The link has a picture's name within `images`, but leads to a file outside the media folders.
  symlinkSync(join(libraryDir, 'accounts.json'), join(libraryDir, 'images/link.png'));
  // A path that fell through would get status 200 and HTML, so it would fail the table below on
  // both counts.
  server = express()
    .use('/library', libraryFileRoutes({ libraryDir }))
    .use((_request, response) => {
      response.send('the page');
    })
    .listen(0, '127.0.0.1');
  await once(server, 'listening');
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/library`;
});
afterAll(() => {
  server.close();
  rmSync(libraryDir, { recursive: true });
});

// Rows without a type expect the plain text of a refusal. In the last row the slashes are encoded
// because `fetch` would resolve a plain `../` before sending it.
test.each([
  { path: 'images/a%20b.png', status: 200, type: 'image/png' },
  { path: 'images/a%20b.png?canvasPreview=512', status: 200, type: 'image/webp' },
  { path: 'images/a%20b.png?canvasPreview=1024', status: 200, type: 'image/png' },
  { path: 'images/a%20b.png?canvasPreview=300', status: 400 },
  { path: 'images/a%20b.png?canvasPreview=', status: 400 },
  { path: 'images/missing.png?canvasPreview=512', status: 404 },
  { path: 'videos/v.mp4?canvasPreview=512', status: 404 },
  { path: 'videos/missing.mp4', status: 404 },
  { path: 'images', status: 404 },
  { path: 'accounts.json', status: 404 },
  { path: 'images/link.png', status: 404 },
  { path: 'images/.summaries', status: 404 },
  { path: 'images%2F..%2Faccounts.json', status: 404 },
])('$path answers $status $type', async ({ path, status, type = 'text/plain; charset=utf-8' }) => {
  const response = await fetch(`${address}/${path}`);
  await response.arrayBuffer();
  expect([response.status, response.headers.get('content-type')]).toEqual([status, type]);
  const isPreview = type === 'image/webp';
  // Compared with `isPreview` in both directions: a preview must have this header, and an original
  // or a refusal must not.
  expect(response.headers.get('cache-control') === 'private, max-age=300').toBe(isPreview);
});

test('a part of a video can be asked for', async () => {
  // `bytes=-3` asks for the last three bytes, which are `789` of the ten digits.
  const response = await fetch(`${address}/videos/v.mp4`, { headers: { Range: 'bytes=-3' } });
  expect([response.status, await response.text()]).toEqual([206, '789']);
});
