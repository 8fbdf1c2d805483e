import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import express from 'express';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createLibraryFolders, mediaFoldersOf } from '../utils/library-dir.ts';
import { assetRoutes } from './assets.ts';
import { freezeFrameRoutes } from './freeze-frame.ts';
import { libraryAssetRoutes } from './library-assets.ts';
import { trimVideoRoutes } from './trim-video.ts';

const library = mkdtempSync(join(tmpdir(), 'media-routes-'));
const folders = mediaFoldersOf(library);
let server: Server;

beforeAll(async () => {
  createLibraryFolders(library);
  makeVideo(join(folders.videosDir, 'a b.mp4'));
  writeFileSync(join(folders.videosDir, 'empty.mp4'), '');
  writeFileSync(join(folders.videosDir, 'text.mp4'), 'no video');
  writeFileSync(join(library, 'secret.mp4'), '');
  symlinkSync(join(library, 'secret.mp4'), join(folders.videosDir, 'link.mp4'));
  server = express()
    .use(express.json())
    .use('/library', libraryAssetRoutes(folders))
    .use('/assets', assetRoutes(folders))
    .use('/freeze-frame', freezeFrameRoutes(folders))
    .use('/trim-video', trimVideoRoutes(folders))
    .listen(0, '127.0.0.1');
  await once(server, 'listening');
});
beforeEach(() => {
  for (const method of ['log', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});
afterAll(() => {
  server.close();
  rmSync(library, { recursive: true });
});

/** One second of red, then two of blue. */
function makeVideo(path: string) {
  const color = (name: string, seconds: number) => [
    ...['-f', 'lavfi', '-i', `color=${name}:size=64x64:rate=10:duration=${seconds}`],
  ];
  const inputs = [...color('red', 1), ...color('blue', 2), '-filter_complex', 'concat'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...inputs, path]);
}

async function ask(
  route: string,
  content?: object,
  // biome-ignore lint/suspicious/noExplicitAny: the tests say what they expect in it
): Promise<{ status: number; body: any }> {
  const [method, path] = route.split(' ');
  const { port } = server.address() as AddressInfo;
  const response = await fetch(`http://127.0.0.1:${port}/${path}`, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: content && JSON.stringify(content),
  });
  return { status: response.status, body: await response.json() };
}

async function colorAt(videoUrl: string, timeSeconds: number, nodeId?: string) {
  const { body } = await ask('POST freeze-frame', { videoUrl, timeSeconds, nodeId });
  const frame = readFileSync(join(folders.imagesDir, body.filename));
  const { dominant } = await sharp(frame).stats();
  return dominant.r > dominant.b ? 'red' : 'blue';
}

test('a trimmed video holds the part asked for and is in the history', async () => {
  const videoUrl = '/library/videos/a b.mp4?t=17';
  const { status, body } = await ask('POST trim-video', { videoUrl, startTime: 0.5, endTime: 2 });
  expect(status).toBe(200);
  expect(body).toEqual({
    success: true,
    url: `/library/videos/${body.filename}`,
    filename: expect.stringMatching(/^trimmed_\d{13}_[0-9a-f]{8}\.mp4$/),
    duration: 1.5,
  });
  expect(await colorAt(body.url, 0)).toBe('red');
  expect(await colorAt(body.url, 1)).toBe('blue');

  const history = await ask('GET assets/videos?limit=5');
  expect(history.body).toMatchObject({ total: 1, hasMore: false });
  expect(history.body.assets[0]).toMatchObject({
    id: body.filename.slice('trimmed_'.length, -'.mp4'.length),
    url: body.url,
    prompt: 'Trimmed video (0.5s - 2.0s)',
    model: 'video-trim',
    sourceUrl: videoUrl,
    trimStart: 0.5,
    trimEnd: 2,
  });
  await ask(`DELETE assets/videos/${history.body.assets[0].id}`);
  expect(readdirSync(folders.videosDir)).not.toContain(body.filename);
});

test('a node keeps one freeze frame, readable with its description for the owner only', async () => {
  const videoUrl = 'app://library/videos/a%20b.mp4';
  expect(await colorAt(videoUrl, 0, ' n 1/2 ')).toBe('red');
  expect(await colorAt(videoUrl, 2, 'n 1/2')).toBe('blue');
  const { body } = await ask('GET assets/images');
  const frame = body.find(({ id }: { id: string }) => id === 'freeze_n_1_2');
  expect(frame).toMatchObject({
    filename: 'freeze_n_1_2.png',
    prompt: 'Freeze frame at 2.00s',
    model: 'freeze-frame',
    sourceUrl: videoUrl,
    sourceTimeSeconds: 2,
  });
  const { mode } = statSync(join(folders.imagesDir, 'freeze_n_1_2.json'));
  if (process.platform !== 'win32') expect(mode & 0o777).toBe(0o600);
});

const trim = { videoUrl: '/library/videos/a b.mp4', startTime: 0, endTime: 1 };
const freeze = { videoUrl: '/library/videos/a%20b.mp4', timeSeconds: 0 };
const trimNeedsAll = 'videoUrl, startTime, and endTime are required';
const notNumber = 'timeSeconds must be a finite non-negative number';

test.each([
  {
    route: 'trim-video',
    body: { ...trim, startTime: undefined },
    status: 400,
    error: trimNeedsAll,
  },
  { route: 'trim-video', body: { ...trim, videoUrl: '' }, status: 400, error: trimNeedsAll },
  {
    route: 'trim-video',
    body: { ...trim, startTime: '0' },
    status: 400,
    error: 'startTime and endTime must be finite non-negative numbers',
  },
  {
    route: 'trim-video',
    body: { ...trim, endTime: 0 },
    status: 500,
    error: 'Invalid trim range: end time must be greater than start time',
  },
  ...[
    { videoUrl: '/library/videos/../secret.mp4', status: 400, error: 'Invalid video URL format' },
    { videoUrl: 'app://library/videos/a.mp4', status: 400, error: 'Invalid video URL format' },
    {
      videoUrl: 'https://example.test/library/videos/a.mp4',
      status: 400,
      error: 'Only local library videos can be trimmed',
    },
    { videoUrl: '/library/videos/b.mp4', status: 404, error: 'Source video not found' },
    { videoUrl: '/library/videos/link.mp4', status: 404, error: 'Source video not found' },
    { videoUrl: '/library/videos/empty.mp4', status: 500, error: /^FFmpeg failed with code \d+: / },
    { videoUrl: '/library/videos/text.mp4', status: 500, error: /^FFmpeg failed with code \d+: / },
  ].map(({ videoUrl, ...answer }) => ({
    route: 'trim-video',
    body: { ...trim, videoUrl },
    ...answer,
  })),
  {
    route: 'freeze-frame',
    body: { videoUrl: freeze.videoUrl },
    status: 400,
    error: 'videoUrl and timeSeconds are required',
  },
  ...[-1, 'soon', ''].map((timeSeconds) => ({
    route: 'freeze-frame',
    body: { ...freeze, timeSeconds },
    status: 400,
    error: notNumber,
  })),
  {
    route: 'freeze-frame',
    body: { ...freeze, timeSeconds: 60 },
    status: 500,
    error: 'FFmpeg completed but did not create a frame image',
  },
  ...['sub/a.mp4', '..%2Fsecret.mp4', '..', '%', ''].map((name) => ({
    route: 'freeze-frame',
    body: { ...freeze, videoUrl: `/library/videos/${name}` },
    status: 400,
    error: 'Invalid library video path',
  })),
  {
    route: 'freeze-frame',
    body: { ...freeze, videoUrl: '/library/images/a.png' },
    status: 400,
    error: 'Freeze-frame extraction only supports local library videos',
  },
  {
    route: 'freeze-frame',
    body: { ...freeze, videoUrl: '/library/videos/link.mp4' },
    status: 404,
    error: 'Source video not found',
  },
])('$route of $body answers $status', async ({ route, body, status, error }) => {
  const before = filesOf(library);
  const answer = await ask(`POST ${route}`, body);
  expect(answer).toMatchObject({ status });
  expect(answer.body.error).toMatch(error);
  expect(filesOf(library)).toEqual(before);
});

const filesOf = (folder: string) => readdirSync(folder, { recursive: true }).sort();

test.each([
  { route: 'trim-video', body: trim, error: 'Video trimming requires FFmpeg' },
  { route: 'freeze-frame', body: { ...freeze, timeSeconds: -1 }, error: 'Freeze-frame extraction' },
])('without FFmpeg, $route says that it is missing', async ({ route, body, error }) => {
  vi.stubEnv('FFMPEG_PATH', '/no/such/ffmpeg');
  const answer = await ask(`POST ${route}`, body);
  expect(answer.status).toBe(500);
  expect(answer.body.error).toMatch(`FFmpeg is not installed. ${error}`);
});

test('a browser saves media, and hears why something was refused', async () => {
  const audio = { data: 'data:audio/mpeg;base64,AAAA' };
  expect(await ask('POST assets/audios', audio)).toMatchObject({
    status: 200,
    body: { success: true },
  });
  expect(await ask('POST assets/images', audio)).toMatchObject({
    status: 500,
    body: { error: 'Unsupported image type.' },
  });
  for (const route of ['POST assets/x', 'GET assets/x', 'DELETE assets/x/1']) {
    expect(await ask(route, route.startsWith('GET') ? undefined : {})).toMatchObject({
      status: 400,
      body: { error: 'Invalid asset type' },
    });
  }
  expect(await ask('GET library')).toEqual({ status: 200, body: [] });
  expect(await ask('DELETE library/1')).toMatchObject({
    status: 404,
    body: { error: 'Library not found' },
  });
});
