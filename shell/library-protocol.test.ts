import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { createPreviewFinder } from '../server/ipc/preview-finder.ts';
import { registerAppProtocol } from './library-protocol.ts';

const libraryDir = mkdtempSync(join(tmpdir(), 'library-protocol-'));
/**
 * Lets one test make the preview finder fail. It has to be set back afterwards, since the handler
 * is registered once for the whole run.
 */
let isProcessGone = false;
/**
 * Assigned while `registerAppProtocol` runs below, so it is there before the first test.
 */
let handle: (request: Request) => Promise<Response>;
registerAppProtocol(
  {
    handle(_scheme, handler) {
      handle = async (request) => handler(request);
    },
  },
  {
    libraryDir,
    pageDir: join(libraryDir, 'page'),
    async findPreview(preview) {
      if (isProcessGone) throw new Error('Nobody makes previews');
      return createPreviewFinder(libraryDir)(preview);
    },
  },
);
const ask = (path: string, options?: RequestInit) =>
  handle(new Request(`app://library/${path}`, options));

beforeAll(async () => {
  for (const folder of ['images', 'videos']) mkdirSync(join(libraryDir, folder));
  // The width of 600 lies between the two preview widths asked for below: 512 gives a smaller WebP
  // picture, while for 1024 the PNG itself is the answer.
  await sharp({ create: { width: 600, height: 300, channels: 3, background: 'red' } })
    .png()
    .toFile(join(libraryDir, 'images/a b.png'));
  const files = { 'accounts.json': '[]', 'images/a.svg': '<svg/>', 'videos/empty.mp4': '' };
  // Each byte of `v.MOV` is the digit of its own position, so the text of a partial answer shows
  // which bytes were sent. The capital ending also checks that the type is found regardless of
  // case.
  for (const [name, text] of Object.entries({ ...files, 'videos/v.MOV': '0123456789' })) {
    writeFileSync(join(libraryDir, name), text);
  }
  // The name looks like a picture in the right folder, but the link leads to a file that is not
  // media.
  symlinkSync(join(libraryDir, 'accounts.json'), join(libraryDir, 'images/link.png'));
});
afterAll(() => rmSync(libraryDir, { recursive: true }));

test('the page finds what it brings along, and nothing beside it', async () => {
  mkdirSync(join(libraryDir, 'page/sounds'), { recursive: true });
  writeFileSync(join(libraryDir, 'page/sounds/a b.mp3'), 'tok');
  const statusOf = async (path: string) => (await handle(new Request(`app://page/${path}`))).status;
  expect(await statusOf('sounds/a%20b.mp3')).toBe(200);
  // `..%2Faccounts.json` names a file that does exist beside the page folder, so its 404 comes
  // from the border and not from a missing file. An encoded slash survives the parsing of the
  // address and becomes a separator when the handler decodes it.
  for (const path of ['sounds', 'sounds/b.mp3', '..%2Faccounts.json', '%2Fetc%2Fhosts']) {
    expect(await statusOf(path)).toBe(404);
  }
});

// A path that leaves the library gets 403, and one that stays inside but names no media gets 404:
// `images/../../outside.png` ends above the library, `images/../accounts.json` within it. A lone
// `%` cannot be decoded, and that error becomes a 400.
test.each([
  { path: 'images/a%20b.png', status: 200, type: 'image/png' },
  { path: 'images/a.svg', status: 200, type: 'image/svg+xml' },
  { path: 'videos/empty.mp4', status: 200, type: 'video/mp4' },
  { path: 'images/a%20b.png?canvasPreview=512', status: 200, type: 'image/webp' },
  { path: 'images/a%20b.png?canvasPreview=1024', status: 200, type: 'image/png' },
  { path: 'images/a%20b.png?canvasPreview=300', status: 400 },
  { path: 'videos/v.MOV?canvasPreview=512', status: 404 },
  { path: 'images/%', status: 400 },
  { path: 'images%2F..%2F..%2Foutside.png', status: 403 },
  { path: '%2Fetc%2Fhosts', status: 403 },
  { path: 'accounts.json', status: 404 },
  { path: 'images%2F..%2Faccounts.json', status: 404 },
  { path: 'images/link.png', status: 404 },
  { path: 'images', status: 404 },
  { path: '', status: 404 },
])('$path answers $status $type', async ({ path, status, type = 'text/plain' }) => {
  const { headers, ...response } = await readAnswer(await ask(path));
  expect([response.status, headers['content-type']]).toEqual([status, type]);
  expect(headers['access-control-allow-origin']).toBe('*');
  if (status !== 200) return;
  expect(headers['content-length']).toBe(`${response.bytes.length}`);
  const isPreview = path.includes('canvasPreview');
  expect(headers['cache-control']).toBe(isPreview ? 'private, max-age=300' : 'no-cache');
});

test('without a preview the picture itself is shown, but not remembered', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  isProcessGone = true;
  const { status, headers } = await ask('images/a%20b.png?canvasPreview=512');
  isProcessGone = false;
  expect([status, headers.get('content-type')]).toEqual([200, 'image/png']);
  expect(headers.get('cache-control')).toBe('no-cache');
});

test('another host has no files', async () => {
  expect((await handle(new Request('app://page/images/a.svg'))).status).toBe(404);
});

// The file has 10 bytes, at positions 0 to 9. `-3` means the last three, so 7 to 9, and `10-`
// begins just behind the end.
test.each([
  { range: 'bytes=2-4', status: 206, text: '234', contentRange: 'bytes 2-4/10' },
  { range: 'bytes=-3', status: 206, text: '789', contentRange: 'bytes 7-9/10' },
  { range: 'bytes=10-', status: 416, contentRange: 'bytes */10' },
  { range: 'bytes=0-1,3-4', status: 400 },
])('the range $range answers $status', async ({ range, status, text, contentRange }) => {
  const answer = await readAnswer(await ask('videos/v.MOV', { headers: { Range: range } }));
  expect([answer.status, answer.headers['content-range']]).toEqual([status, contentRange]);
  expect(answer.headers['content-type']).toBe('video/quicktime');
  if (text) expect(`${answer.bytes}`).toBe(text);

  // A HEAD request has to give the same status and headers as the full one, with no body.
  const head = await ask('videos/v.MOV', { method: 'HEAD', headers: { Range: range } });
  expect(await readAnswer(head)).toEqual({ ...answer, bytes: Buffer.alloc(0) });
});

// Limited to Linux because the open files are read from `/proc`. The file is far larger than one
// chunk, so it is still open after the first read.
test.runIf(process.platform === 'linux')('a seek closes the file of the answer left', async () => {
  const path = join(libraryDir, 'videos/long.mp4');
  writeFileSync(path, Buffer.alloc(5_000_000));
  const answers = await Promise.all(['', '', ''].map(() => ask('videos/long.mp4')));
  const readers = answers.map(({ body }) => body!.getReader());
  await readers[0]?.read();
  expect(openFiles()).toContain(path);
  // The first answer has been read in part and the other two not at all; cancelling must close the
  // file in both situations. It closes a little later, hence the polling.
  for (const reader of readers) reader.cancel();
  await expect.poll(() => openFiles()).not.toContain(path);
});

const openFiles = () =>
  readdirSync('/proc/self/fd').map((handle) => {
    // A handle from the list can be closed by the time it is looked up, such as the one used for
    // listing the folder itself.
    try {
      return readlinkSync(`/proc/self/fd/${handle}`);
    } catch {
      return undefined;
    }
  });

async function readAnswer(response: Response) {
  return {
    status: response.status,
    headers: Object.fromEntries(response.headers),
    bytes: Buffer.from(await response.arrayBuffer()),
  };
}
