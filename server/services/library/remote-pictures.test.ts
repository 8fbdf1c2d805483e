import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { type ServiceAnswer, startLocalService } from '../../../shared/testing/local-service.ts';
import { PNG } from '../../testing/media-samples.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { readDataUrl } from '../../utils/data-url.ts';
import { importRemoteImageAsset } from './remote-pictures.ts';

const picture = readDataUrl(PNG);
const GIF = Buffer.from('R0lGODlhAQABAAAAACH5BAEKAAEALAAAAAABAAEAAAICTAEAOw==', 'base64');
const html = (body: string): ServiceAnswer => ({ type: 'text/html; charset=utf-8', body });
const leadsTo = (location: string): ServiceAnswer => ({ status: 302, location, body: '' });

const WEB: Record<string, ServiceAnswer> = {
  '/picture': { type: 'application/octet-stream', body: picture },
  '/drawing': {
    type: 'image/svg+xml',
    body: '<svg xmlns="http://www.w3.org/2000/svg" width="8" height="8"/>',
  },
  '/page': html('<img src="/gone"><meta property="og:image" content="picture">'),
  '/search?q=gone&imgurl=%252Fpicture': html(''),
  '/story?id=another&from=%2Fhome': html('<meta property="og:image" content="/picture">'),
  '/home': html('<img src="/another">'),
  '/another': { type: 'image/gif', body: GIF },
  '/script-first': html('<img src="/script"><img src="/picture">'),
  '/script': { type: 'text/javascript', body: 'alert(1)' },
  '/empty': html('<p>Nothing here'),
  '/circle': html('<img src="/circle">'),
  '/deep': html('<img src="/deep?1">'),
  '/deep?1': html('<img src="/deep?2">'),
  '/deep?2': html('<img src="/deep?3">'),
  '/deep?3': html('<img src="/picture">'),
  '/5': leadsTo('/4'),
  '/6': leadsTo('/5'),
  ...Object.fromEntries([1, 2, 3, 4].map((hop) => [`/${hop}`, leadsTo(`/${hop - 1}`)])),
  '/0': leadsTo('/picture'),
  '/inside': leadsTo('http://10.1.2.3/picture'),
  '/large': { type: 'image/png', body: Buffer.alloc(70 * 1024 * 1024 + 1) },
};

let imagesDir = '';
beforeEach(() => {
  imagesDir = temporaryFolder('remote-pictures');
});

async function importFrom(path: string) {
  await using web = await startLocalService(
    ({ path }) => WEB[path] ?? { status: 404, body: 'Not here' },
  );
  // Treats this computer as a public host.
  vi.stubEnv('MORLAVEX_FAL_QUEUE_URL', web.url);
  const url = path.startsWith('/') ? web.url + path : path;
  return await importRemoteImageAsset({ imagesDir, url, prompt: 'A lake' });
}

test.each([
  '/picture',
  '/drawing',
  '/page',
  '/search?q=gone&imgurl=%252Fpicture',
  '/story?id=another&from=%2Fhome',
  '/script-first',
  '/4',
])('%s leads to a picture of the library', async (path) => {
  const { id, url, filename } = await importFrom(path);
  expect(url).toBe(`/library/images/${id}.png`);
  expect(readFileSync(join(imagesDir, filename)).subarray(1, 4).toString()).toBe('PNG');
  const entry = JSON.parse(readFileSync(join(imagesDir, `${id}.json`), 'utf8'));
  expect(entry).toMatchObject({ prompt: 'A lake', type: 'images', mimeType: 'image/png' });
});

test.each([
  ['/gone', 'Could not download the dropped image (HTTP 404).'],
  ['/script', 'The dropped URL did not contain a valid image.'],
  ['/empty', 'The dropped page did not contain a usable image.'],
  ['/circle', 'The dropped page did not resolve to a new image URL.'],
  ['/deep', 'The dropped page did not resolve to an image.'],
  ['/6', 'The dropped image redirected too many times.'],
  ['/inside', 'Private network image URLs cannot be imported.'],
  ['/large', 'The dropped image is too large.'],
  ['http://[::1]:3001/api/keys/status', 'Private network image URLs cannot be imported.'],
  ['http://router.localhost/', 'Local image URLs cannot be imported.'],
  [
    'https://me:secret@pictures.example/a.png',
    'Image URLs with embedded credentials are not allowed.',
  ],
  ['ftp://pictures.example/a.png', 'Only HTTP and HTTPS image URLs can be imported.'],
])('%s is refused', async (path, reason) => {
  await expect(importFrom(path)).rejects.toThrow(reason);
});
