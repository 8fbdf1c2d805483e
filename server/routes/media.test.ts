/*
 * Runs the routes for trimming, freeze frames, video inputs and media storage with real FFmpeg on
 * small recordings made for the purpose. One server and one temporary library serve all tests, so
 * files of earlier tests remain, and checks for leftovers compare the folder before and after a
 * request. Films of plain red and blue make it possible to tell from one frame which moment was
 * cut. `ask` sends the JSON requests, and `colorAt` reads a frame back through the freeze frame
 * route itself.
 */
import { once } from 'node:events';
import {
  copyFileSync,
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
import { fileURLToPath } from 'node:url';
import express from 'express';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { MediaSaveResult } from '../../shared/library-documents.ts';
import { createAppLocals } from '../app-locals.ts';
import { createLibraryFolders, mediaFoldersOf } from '../services/library/library-dir.ts';
import { film, PNG, record, tone } from '../testing/media-samples.ts';
import { readRecording } from '../utils/ffmpeg.ts';
import { assetRoutes } from './assets.ts';
import { freezeFrameRoutes } from './freeze-frame.ts';
import { libraryAssetRoutes } from './library-assets.ts';
import { trimRoutes } from './trim.ts';
import { videoInputRoutes } from './video-inputs.ts';

const library = mkdtempSync(join(tmpdir(), 'media-routes-'));
const folders = mediaFoldersOf(library);
let server: Server;

// Prepares the sources: a sound video with a space in its name, an empty file, a text that calls
// itself a video, and a link to a file outside the videos folder. The last three have to be
// refused.
beforeAll(async () => {
  createLibraryFolders(library);
  makeVideo(join(folders.videosDir, 'a b.mp4'));
  writeFileSync(join(folders.videosDir, 'empty.mp4'), '');
  writeFileSync(join(folders.videosDir, 'text.mp4'), 'no video');
  writeFileSync(join(library, 'secret.mp4'), '');
  symlinkSync(join(library, 'secret.mp4'), join(folders.videosDir, 'link.mp4'));
  server = express()
    .use(express.json())
    .use(
      '/library',
      libraryAssetRoutes(folders, createAppLocals({ libraryDir: library, configDir: library }, {})),
    )
    .use('/assets', assetRoutes(folders))
    .use('/freeze-frame', freezeFrameRoutes(folders))
    .use('/trim-video', trimRoutes('video', folders.videosDir))
    .use('/trim-audio', trimRoutes('audio', folders.audiosDir))
    .use('/video-inputs', videoInputRoutes())
    .listen(0, '127.0.0.1');
  // FFmpeg blocks this process for longer than idle connections are normally kept.
  server.keepAliveTimeout = 120_000;
  await once(server, 'listening');
});
// Installed anew for each test, as `afterEach` restores the console.
beforeEach(() => {
  for (const method of ['log', 'error'] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});
afterEach(() => {
  vi.restoreAllMocks();
  // Some tests point `FFMPEG_PATH` to nowhere, which would break all tests after them.
  vi.unstubAllEnvs();
});
afterAll(() => {
  // Connections are kept alive for two minutes here, and `close` would wait for them.
  server.closeAllConnections();
  server.close();
  rmSync(library, { recursive: true });
});

/** A video with one second of red and two seconds of blue. */
const makeVideo = (path: string) =>
  record(...film('red', 1), ...film('blue', 2), '-filter_complex', 'concat', path);

/**
 * The body of the answer must be JSON, otherwise the call rejects. Fields that are `undefined`
 * disappear from the request, which the tests below use to leave a field out.
 */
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

/**
 * Comparing red with blue is enough, since the films shown here have no other colour. With a
 * `nodeId` the frame is stored under a name made from it, so a second call for that node replaces
 * the first picture.
 */
async function colorAt(videoUrl: string, timeSeconds: number, nodeId?: string) {
  const { body } = await ask('POST freeze-frame', { videoUrl, timeSeconds, nodeId });
  const frame = readFileSync(join(folders.imagesDir, body.filename));
  const { dominant } = await sharp(frame).stats();
  return dominant.r > dominant.b ? 'red' : 'blue';
}

test('a trimmed video holds the part asked for and is in the history', async () => {
  // The query doesn't belong to the file name and has to be ignored when the file is looked up,
  // but the history keeps the URL as it was given.
  const videoUrl = '/library/videos/a b.mp4?t=17';
  // The source turns from red to blue at 1 second. The cut from 0.5 to 2 therefore has half a
  // second of red and then a second of blue, so its moment 0 is red and its moment 1 is blue.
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

  // The total is 1 although the folder has more videos: those were written by hand and have no
  // entry in the history.
  const history = await ask('GET assets/videos?limit=5');
  expect(history.body).toMatchObject({ total: 1, hasMore: false });
  // The id is the file name without `trimmed_` and the extension.
  expect(history.body.assets[0]).toMatchObject({
    id: body.filename.slice('trimmed_'.length, -'.mp4'.length),
    url: body.url,
    prompt: 'Trimmed video (0.5s - 2.0s)',
    model: 'video-trim',
    sourceUrl: videoUrl,
    trimStart: 0.5,
    trimEnd: 2,
  });
  // Deleting by the id of the entry must also remove the video file.
  await ask(`DELETE assets/videos/${history.body.assets[0].id}`);
  expect(readdirSync(folders.videosDir)).not.toContain(body.filename);
});

test('a page gets references that are short enough, and the measures of a source', async () => {
  const path = join(library, 'long.mp4');
  record(...film('red', 5), path);
  const dataUrl = `data:video/mp4;base64,${readFileSync(path, 'base64')}`;
  const clip = { type: 'video', dataUrl };
  // As a source, the 5-second clip comes back unchanged, together with its measures. The same clip
  // as a reference is shortened to at most 3 seconds.
  const { body: source } = await ask('POST video-inputs', { ...clip, isSource: true });
  expect(source).toEqual({ dataUrl, measures: { width: 64, height: 64, seconds: 5 } });
  const { body: reference } = await ask('POST video-inputs', clip);
  // Overwrites the long recording with the returned one, since its length can only be read from a
  // file.
  writeFileSync(path, reference.dataUrl.split(',')[1], 'base64');
  expect((await readRecording(path)).duration).toBeLessThanOrEqual(3);
  // Stubbed last, because the calls above need FFmpeg.
  vi.stubEnv('FFMPEG_PATH', '/no/such/ffmpeg');
  expect(await ask('POST video-inputs', clip)).toMatchObject({
    status: 400,
    body: { error: expect.stringContaining('FFmpeg is not installed') },
  });
});

test('a trimmed sound holds the part asked for, and says how long that is', async () => {
  record(...tone(4), join(folders.audiosDir, 'tone.flac'));
  const audioUrl = '/library/audios/tone.flac';
  // From 1 to 3.5 makes 2.5 seconds. The FLAC source becomes AAC, whose frames have a fixed
  // length, so the measured duration is rounded to a tenth.
  const { body } = await ask('POST trim-audio', { audioUrl, startTime: 1, endTime: 3.5 });
  expect(body).toMatchObject({ success: true, duration: 2.5 });
  const { audio, duration } = await readRecording(join(folders.audiosDir, body.filename));
  expect([audio?.codec_name, Math.round(duration * 10) / 10]).toEqual(['aac', 2.5]);
  // The tone lasts 4 seconds, so a part that starts at 5 has nothing in it.
  const after = { audioUrl, startTime: 5, endTime: 6 };
  expect(await ask('POST trim-audio', after)).toEqual({
    status: 400,
    body: { error: 'The audio ends before the part to keep begins.' },
  });
});

// `faststart` puts the index of the video at its front, so that the shortened file can still be
// opened and claims its full 8 seconds. The damage shows only when the part is read.
test.each([
  ['video', 'half.mp4', ['-f', 'lavfi', '-i', 'testsrc=duration=8', '-movflags', 'faststart']],
  ['audio', 'half.flac', tone(8)],
] as const)('a %s file that breaks off gives no shorter cut', async (kind, name, source) => {
  const folder = join(library, `${kind}s`);
  const path = join(folder, name);
  record(...source, path);
  // Keeps the first 60 percent of the bytes, which ends well before the 8 seconds asked for.
  writeFileSync(path, readFileSync(path).subarray(0, statSync(path).size * 0.6));
  const before = readdirSync(folder);
  const range = { [`${kind}Url`]: `/library/${kind}s/${name}`, startTime: 1, endTime: 8 };
  expect(await ask(`POST trim-${kind}`, range)).toEqual({
    status: 400,
    body: { error: `The ${kind} is damaged: it breaks off within the part to keep.` },
  });
  // The unfinished cut must not stay behind either.
  expect(readdirSync(folder)).toEqual(before);
});

test('a node keeps one freeze frame, readable with its description for the owner only', async () => {
  const videoUrl = 'app://library/videos/a%20b.mp4';
  // Both node ids lead to `freeze_n_1_2`: the outer spaces go, and the space and the slash become
  // underscores. The second frame thus replaces the first, and the history below has the data of
  // the second.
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
  // The mask leaves the permission bits, of which only reading and writing by the owner may be
  // set. Windows has no such bits.
  if (process.platform !== 'win32') expect(mode & 0o777).toBe(0o600);
});

test('at its very end a clip gives its last frame, and tells when that was', async () => {
  // The sound is longer than the picture.
  record(...film('blue', 2), ...tone(3), join(folders.videosDir, 'end.mp4'));
  const videoUrl = '/library/videos/end.mp4';
  // The picture ends at 2 seconds and the sound at 3, so 3.02 lies behind both. The answer gives
  // the time of the last frame, 1.9, and not the time asked for.
  const { status, body } = await ask('POST freeze-frame', { videoUrl, timeSeconds: 3.02 });
  expect([status, body.sourceTimeSeconds]).toEqual([200, 1.9]);
  expect(await colorAt(videoUrl, 2)).toBe('blue');
  // There is still sound from 2.5 to 3, but no picture, and for a video the picture decides.
  const rest = { videoUrl, startTime: 2.5, endTime: 3 };
  expect(await ask('POST trim-video', rest)).toMatchObject({ status: 400, body: tooLate });
});

test('a frame without anything on it is no picture', async () => {
  // Red with an opacity of 0, in a codec that keeps transparency, so that FFmpeg does write a
  // picture but nothing can be seen on it.
  const nothing = ['-f', 'lavfi', '-i', 'color=red@0:size=64x64:duration=1,format=argb'];
  record(...nothing, '-c:v', 'qtrle', join(folders.videosDir, 'glass.mov'));
  const request = { videoUrl: '/library/videos/glass.mov', timeSeconds: 0 };
  expect(await ask('POST freeze-frame', request)).toEqual({
    status: 500,
    body: { error: 'FFmpeg produced an empty frame image' },
  });
});

const tooLate = { error: 'The video ends before the part to keep begins.' };
/**
 * A raw space here and `%20` in `freeze` name the same file, so both ways of writing are tested.
 */
const trim = { videoUrl: '/library/videos/a b.mp4', startTime: 0, endTime: 1 };
const freeze = { videoUrl: '/library/videos/a%20b.mp4', timeSeconds: 0 };
const trimNeedsAll = 'videoUrl, startTime, and endTime are required';
const notNumber = 'timeSeconds must be a finite non-negative number';

// Each row changes one thing in a request that would otherwise work. A missing field and a wrong
// one have different messages: without `timeSeconds` it is required, while an empty text is not a
// number. Texts aren't converted, so `'0'` is refused as a start. An end of 0 equals the start,
// which makes the range empty.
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
  {
    route: 'trim-video',
    body: { ...trim, startTime: 7, endTime: 9 },
    status: 400,
    ...tooLate,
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
    { videoUrl: '/library/videos/empty.mp4', status: 500, error: 'This recording is damaged' },
    { videoUrl: '/library/videos/text.mp4', status: 500, error: 'This recording is damaged' },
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
  // Taken over the whole library, so that a stray file in any folder is noticed.
  const before = filesOf(library);
  const answer = await ask(`POST ${route}`, body);
  expect(answer).toMatchObject({ status });
  // With a text, `toMatch` looks for a part of the message, so its beginning is enough.
  expect(answer.body.error).toMatch(error);
  expect(filesOf(library)).toEqual(before);
});

/**
 * Sorted, so that the comparison doesn't depend on the order in which the system lists the files.
 */
const filesOf = (folder: string) => readdirSync(folder, { recursive: true }).sort();

// The freeze frame request also has a negative time. The message about FFmpeg shows that its
// presence is checked first.
test.each([
  { route: 'trim-video', body: trim, error: 'Video trimming requires FFmpeg' },
  { route: 'freeze-frame', body: { ...freeze, timeSeconds: -1 }, error: 'Freeze-frame extraction' },
])('without FFmpeg, $route says that it is missing', async ({ route, body, error }) => {
  vi.stubEnv('FFMPEG_PATH', '/no/such/ffmpeg');
  const answer = await ask(`POST ${route}`, body);
  expect(answer.status).toBe(500);
  expect(answer.body.error).toMatch(`FFmpeg is not installed. ${error}`);
});

test('a recording of a browser tab is cut in its still stretches, and at odd sides', async () => {
  const recording = fileURLToPath(
    new URL('../../tests/fixtures/tab-recording.webm', import.meta.url),
  );
  // Copied into the library because other videos can't be trimmed.
  copyFileSync(recording, join(folders.videosDir, 'tab.webm'));
  const cut = { videoUrl: '/library/videos/tab.webm', startTime: 1, endTime: 2.5 };
  const { status, body } = await ask('POST trim-video', cut);
  // The error is compared as well, so that a failing test shows the reason and not just a status.
  expect([status, body.error]).toEqual([200, undefined]);
  const { duration } = await readRecording(join(library, body.url.replace('/library/', '')));
  // One digit of precision allows a difference of less than 0.05 seconds.
  expect(duration).toBeCloseTo(1.5, 1);
});

test('a browser saves media, and hears why something was refused', async () => {
  const picture = { data: PNG };
  expect(await ask('POST assets/images', picture)).toMatchObject({
    status: 200,
    body: { success: true },
  });
  // The type is checked against the kind of asset in the route, so a PNG picture is no audio.
  expect(await ask('POST assets/audios', picture)).toMatchObject({
    status: 500,
    body: { error: 'Unsupported audio type.' },
  });
  for (const route of ['POST assets/x', 'GET assets/x', 'DELETE assets/x/1']) {
    // `fetch` refuses a body for GET, so only the other two methods send one.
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

// Blank and missing URLs get the same answer. The last address belongs to a private network and is
// refused for that reason, without a picture being there.
test.each([
  [{ url: ' ' }, 'Image URL is required'],
  [undefined, 'Image URL is required'],
  [{ url: 'http://10.1.2.3/a.png' }, 'Private network image URLs cannot be imported.'],
])('a picture from %o is refused', async (body, error) => {
  const answer = await ask('POST assets/images/import-url', body);
  expect(answer).toEqual({ status: 400, body: { error } });
});

test('a file comes as it is, and is refused while it comes', async () => {
  const { port } = server.address() as AddressInfo;
  // Sends the bytes as they are, with the prompt in the query, since there is no JSON body to hold
  // it.
  const upload = async (type: string, body: Uint8Array<ArrayBuffer>) => {
    const response = await fetch(`http://127.0.0.1:${port}/assets/images/file?prompt=A%20lake`, {
      method: 'POST',
      headers: { 'Content-Type': type },
      body,
    });
    return (await response.json()) as Partial<MediaSaveResult>;
  };
  // `PNG` is a data URL, and the picture is the base64 text after the comma.
  const picture = new Uint8Array(Buffer.from(PNG.split(',')[1]!, 'base64'));
  // Declared as JPEG on purpose: the file still has to be stored as `.png`, as its content says.
  const saved = await upload('image/jpeg', picture);
  expect(saved).toMatchObject({ success: true, url: expect.stringMatching(/\.png$/) });
  const { body } = await ask('GET assets/images');
  expect(body).toContainEqual(expect.objectContaining({ id: saved.id, prompt: 'A lake' }));
  const files = readdirSync(folders.imagesDir);
  // One byte above 100 MB, no bytes at all, and a video sent as an image. The arrays hold zeros,
  // which is enough because these uploads fail by size or declared type.
  for (const [type, size, error] of [
    ['image/png', 100 * 1024 * 1024 + 1, 'Assets must be no larger than 100 MB.'],
    ['image/png', 0, 'Assets must not be empty.'],
    ['video/mp4', 10, 'Unsupported image type.'],
  ] as const) {
    expect(await upload(type, new Uint8Array(size))).toEqual({ error });
  }
  // A refused upload must not leave a partly written file.
  expect(readdirSync(folders.imagesDir)).toEqual(files);
});
