/*
 * Serves the library and prompt routes on a real port and asks them over HTTP, with a sandbox in
 * place of the providers. Each test gets a library and a server of its own, while the sandbox is
 * shared. Besides the answers, the tests look at three traces: the requests that the sandbox
 * received, the list of references, and the files in the library. The number of requests tells
 * whether a picture was ordered, and so paid for, once, twice or not at all. Delays and held
 * answers keep an order open while something else happens to the library.
 */
import { once } from 'node:events';
import { existsSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import express, { type Router } from 'express';
import sharp from 'sharp';
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { createAppLocals } from '../server/app-locals.ts';
import { libraryAssetRoutes } from '../server/routes/library-assets.ts';
import { promptRoutes } from '../server/routes/prompts.ts';
import { listAssetHistory } from '../server/services/library/asset-history-store.ts';
import { createLibraryFolders, mediaFoldersOf } from '../server/services/library/library-dir.ts';
import { PNG } from '../server/testing/media-samples.ts';
import { temporaryFolder } from '../server/testing/temporary-folder.ts';
import { mountSmallDisk } from './kit/full-disk.ts';
import { holdAnswers } from './kit/hold-answers.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

const INTERACT = 'POST /gemini/v1beta/interactions';
const WORDS = 'POST /gemini/v1beta/models/:method';
const sandbox = await shareProviderSandbox();
let library: string;
let server: Server;

// The library is new for each test, which is why some can expect an empty list. The only picture
// in it at first is the lake, 64 by 36, and later checks know it again by its width.
beforeEach(async () => {
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  library = temporaryFolder('reference-assets');
  createLibraryFolders(library);
  vi.stubEnv('LIBRARY_DIR', library);
  vi.stubEnv('GEMINI_API_KEY', 'sandbox-key-12345');
  const lake = sharp({ create: { width: 64, height: 36, channels: 3, background: 'teal' } });
  await lake.png().toFile(join(library, 'images/lake.png'));
  const appLocals = createAppLocals({ libraryDir: library, configDir: library });
  server = await serve(libraryAssetRoutes(mediaFoldersOf(library), appLocals));
});
afterEach(() => server.close());

async function serve(assetRoutes: Router) {
  const started = express()
    .use(express.json())
    .use('/library', assetRoutes)
    .use(promptRoutes())
    .listen(0, '127.0.0.1');
  // The port is chosen by the system and can be read from the address only once the server
  // listens.
  await once(started, 'listening');
  return started;
}

/**
 * The default for the server is taken at each call, so it is the one of the current test. Only the
 * test with two applications passes another.
 */
async function ask(
  method: string,
  path: string,
  body?: object,
  asked = server,
  // biome-ignore lint/suspicious/noExplicitAny: the tests say what they expect in it
): Promise<{ status: number; body: any }> {
  const response = await fetch(`http://127.0.0.1:${(asked.address() as AddressInfo).port}${path}`, {
    method,
    headers: { 'Content-Type': 'application/json' },
    body: body && JSON.stringify(body),
  });
  return { status: response.status, body: await response.json() };
}
const listed = async () => (await ask('GET', '/library')).body;
const LAKE = '/library/images/lake.png';
/**
 * Turns an address into its file: "/library/images/lake.png" becomes "images/lake.png" within the
 * library of the test.
 */
const fileOf = (url: string) => join(library, url.slice('/library/'.length));

test('a picture becomes a reference, which takes four pictures and keeps what others save', async () => {
  const order = {
    name: 'My Fisher!',
    category: 'Character',
    imageUrls: ['', LAKE],
    promptCandidates: ['A fisher on a lake at dusk', ' A fisher on a lake at dusk'],
  };
  // Both are saved at the same time into one list. If either wrote back a list it had read before
  // the other was done, one reference would be lost, and the length of 2 below would fail.
  const [{ body }, second] = await Promise.all([
    ask('POST', '/library', { ...order, specifics: 'the old man' }),
    ask('POST', '/library', { ...order, name: 'Dusk', category: 'Style' }),
  ]);
  const { asset } = body;
  // The empty address is passed over, and the sentence that came twice, once with a space in
  // front, is expected once. In the file name, "My Fisher!" turns into "my_fisher_", and the 1
  // after the digits is the number of the picture.
  expect(asset).toMatchObject({
    name: 'My Fisher!',
    category: 'Character',
    faceIndex: 0,
    specifics: 'the old man',
    prompt: 'Sandbox: A fisher on a lake at dusk',
    url: expect.stringMatching(
      /^\/library\/assets\/Character\/[\w-]{36}\/my_fisher__\d+_1_\w{1,6}\.png$/,
    ),
  });
  expect(await sharp(fileOf(asset.url)).metadata()).toMatchObject({ format: 'png' });
  expect(second.body.asset.styleId).toMatch(/^[A-Z\d]{1,6}$/);
  expect(await listed()).toHaveLength(2);
  const [sent] = await sandbox.requests(INTERACT);
  expect(sent?.notes.body.response_format).toMatchObject({ aspect_ratio: '1:1', image_size: '1K' });

  const more = { mode: 'append', assetId: asset.id, selectedImageUrl: LAKE };
  // Each new picture goes to the end and becomes the one that is shown. With the second, for
  // example, faceIndex is 1, url equals imageUrls[1], and the file name contains "_2_".
  for (const count of [2, 3, 4]) {
    const grown = (await ask('POST', '/library', more)).body.asset;
    expect(grown).toMatchObject({ faceIndex: count - 1, url: grown.imageUrls[count - 1] });
    expect(grown.url).toContain(`_${count}_`);
  }
  // Counts requests of every kind, so the fifth picture has to be refused before anything is sent,
  // a question for a description included.
  const orders = (await sandbox.requests()).length;
  const refused = { error: 'Asset already has the maximum of 4 images' };
  expect(await ask('POST', '/library', more)).toMatchObject({ status: 400, body: refused });
  expect(await sandbox.requests()).toHaveLength(orders);
});

test('a photo without a prompt is described, so that prompts can mention its reference', async () => {
  const order = { name: 'Anna', category: 'Character', sourceUrl: LAKE };
  const { asset } = (await ask('POST', '/library', order)).body;
  expect(asset.prompt).toMatch(/^Sandbox: /);
  const [question] = await sandbox.requests(WORDS);
  // The question carries the picture itself as base64. Its width of 64 is that of the lake.
  const { data } = question!.notes.body.contents[0].parts[1].inlineData;
  expect(await sharp(Buffer.from(data, 'base64')).metadata()).toMatchObject({ width: 64 });
});

test('a picture that was paid for is kept, however long the name of its reference', async () => {
  // Sixteen characters twenty times make a name of 320, more than the 255 bytes that common file
  // systems allow for a file name. Used whole, it would make the saving fail after the picture was
  // made.
  const order = { name: 'A lake at dusk. '.repeat(20), category: 'Background', sourceUrl: LAKE };
  const { asset } = (await ask('POST', '/library', order)).body;
  expect(existsSync(fileOf(asset.url))).toBe(true);
});

test('one picture of a reference is replaced by another, as it is', async () => {
  const create = { name: 'Lake', category: 'Background', sourceUrl: PNG };
  const { asset } = (await ask('POST', '/library', create)).body;
  // There is only one picture, so faceIndex 9 points past the end, and the answer is expected to
  // have 0. The empty prompt is kept as it is and not filled in again.
  const change = { sourceImageUrl: LAKE, faceIndex: 9, prompt: '', specifics: ' ' };
  const { body } = await ask('PATCH', `/library/${asset.id}`, change);
  expect(body.asset).toMatchObject({ faceIndex: 0, prompt: '', imageUrls: [body.asset.url] });
  expect(await sharp(fileOf(body.asset.url)).metadata()).toMatchObject({ width: 64 });
  // Cards of other projects may show the old one.
  expect(existsSync(fileOf(asset.url))).toBe(true);
  // A path that leaves the images folder, a path outside the library's addresses and a data URL
  // without base64 are all refused. The list must afterwards still hold the reference just as the
  // change before left it.
  for (const [sourceImageUrl, error] of [
    ['/library/images/../app.db', 'Source file not found'],
    ['/etc/passwd', 'Source file not found'],
    ['data:image/png,AAAA', 'Invalid data URL format'],
  ]) {
    const refused = await ask('PATCH', `/library/${asset.id}`, { sourceImageUrl, faceIndex: 0 });
    expect(refused).toMatchObject({
      status: 500,
      body: { error: expect.stringContaining(error!) },
    });
  }
  expect((await listed())[0]).toEqual(body.asset);
});

// A name and a source are both needed for a new reference, and appending needs one that exists.
// Whatever the reason for the refusal, nothing may be left in the list.
test.each([
  [{ category: 'Style', sourceUrl: LAKE }, 400, 'Missing required fields'],
  [{ name: 'Lake' }, 400, 'Missing required fields'],
  [{ mode: 'append', assetId: 'gone', sourceUrl: LAKE }, 404, 'Asset not found'],
  [
    { name: 'Lake', sourceUrl: '/library/images/gone.png' },
    ...([500, 'Could not resolve source image for asset isolation'] as const),
  ],
])('%o is refused', async (request, status, error) => {
  expect(await ask('POST', '/library', request)).toMatchObject({ status, body: { error } });
  expect(await listed()).toEqual([]);
});

test('a refusal of Google reads as on a card', async () => {
  // The fault is used up by one request. A silent second attempt would succeed, and the message
  // would be missing.
  await sandbox.addFault(INTERACT, { status: 429, times: 1 });
  const { body } = await ask('POST', '/library', {
    name: 'Lake',
    category: 'Style',
    sourceUrl: LAKE,
  });
  expect(body.error).toBe('Google request limit reached. Try again shortly.');
});

test('without words from Gemini the first prompt stands in for its own', async () => {
  await sandbox.addFault(WORDS, { status: 500, times: 1 });
  // The first candidate is empty, so the first one with words in it is taken.
  const order = { name: 'Lake', sourceUrl: LAKE, promptCandidates: ['', 'A lake'] };
  expect((await ask('POST', '/library', order)).body.asset.prompt).toBe('A lake');
});

test.each([
  ['describe-image', { imageUrl: LAKE, prompt: 'What is it?' }, 200, 'Sandbox: What is it?'],
  ['describe-image', { imageUrl: PNG }, 200, 'Sandbox: Describe this image'],
  ['describe-image', { imageUrl: 'https://a.example/library/images/lake.png' }, 200, 'Sandbox'],
  ['describe-image', {}, 400, 'Image URL is required'],
  ['describe-image', { imageUrl: '/library/videos/v.mp4' }, 400, 'Video description not directly'],
  ['describe-image', { imageUrl: '/library/images/../../out.png' }, 400, 'Could not process image'],
  ['describe-image', { imageUrl: `app:/${LAKE}` }, 400, 'Could not process image'],
  ['optimize-prompt', { prompt: 'a boat "drifts"' }, 200, 'Sandbox: User Prompt: a boat "drifts'],
  ['optimize-prompt', {}, 400, 'Prompt is required'],
])('%s of %o', async (route, request, status, text) => {
  const answer = await ask('POST', `/gemini/${route}`, request);
  expect(answer.status).toBe(status);
  // The first value is the text in an answer and the message in a refusal, so one check serves all
  // rows.
  expect(Object.values(answer.body)[0]).toContain(text);
});

test('what can not be kept is not ordered, and what was paid for is there at the next press', async () => {
  const list = join(library, 'assets/assets.json');
  const order = { name: 'Lake', category: 'Style', sourceUrl: LAKE, promptCandidates: ['A lake'] };
  // A list that can't be read can't take a new reference either. This has to be noticed before the
  // order, so the sandbox must have received nothing at all.
  writeFileSync(list, '[{"id": "fisher"');
  expect(await ask('POST', '/library', order)).toMatchObject({
    status: 500,
    body: { error: expect.stringContaining('nothing was ordered') },
  });
  expect(await sandbox.requests()).toEqual([]);

  rmSync(list);
  const letAnswer = await holdAnswers(sandbox, INTERACT);
  const answer = ask('POST', '/library', order);
  // The list may be spoiled only once the order is under way. Any earlier, the order would be
  // refused as above, and there would be no paid picture to keep.
  await expect.poll(async () => (await sandbox.requests(WORDS)).length).toBe(1);
  writeFileSync(list, 'nonsense');
  await letAnswer();
  expect((await answer).status).toBe(500);
  rmSync(list);
  const { asset } = (await ask('POST', '/library', order)).body;
  expect(existsSync(fileOf(asset.url))).toBe(true);
  // Still the one order from before: the second press got the picture that couldn't be listed the
  // first time.
  expect(await sandbox.requests(INTERACT)).toHaveLength(1);

  // Whoever has it and asks again wants another one.
  await ask('POST', '/library', order);
  expect(await sandbox.requests(INTERACT)).toHaveLength(2);
});

test('two presses at once make one reference', async () => {
  // Ten minutes are longer than any test waits, so the first order is still open when the second
  // press comes. The answers are awaited only after the reset.
  await sandbox.addFault(INTERACT, { delayMs: 600_000, times: 1 });
  const press = () => ask('POST', '/library', { name: 'Lake', sourceUrl: LAKE });
  const answers = [press(), press()];
  await expect.poll(async () => (await sandbox.requests(INTERACT)).length).toBe(1);
  await sandbox.reset();
  const [first, second] = await Promise.all(answers);
  // The whole answers are equal, id included, so the second press got the same reference and not a
  // twin.
  expect(second).toEqual(first);
  expect(await listed()).toHaveLength(1);
});

test('a picture for a reference that was deleted meanwhile is kept in the history', async () => {
  const { asset } = (await ask('POST', '/library', { name: 'Lake', sourceUrl: LAKE })).body;
  await sandbox.addFault(INTERACT, { delayMs: 600_000, times: 1 });
  const answer = ask('POST', '/library', { mode: 'append', assetId: asset.id, sourceUrl: LAKE });
  // One request made the reference and the other is for the new picture. Deleting before the
  // second has arrived would test a refusal up front instead.
  await expect.poll(async () => (await sandbox.requests(INTERACT)).length).toBe(2);
  await ask('DELETE', `/library/${asset.id}`);
  await sandbox.reset();
  expect(await answer).toMatchObject({
    status: 404,
    body: { error: 'Asset not found. You find the new picture in the history.' },
  });
  expect(listAssetHistory({ ...mediaFoldersOf(library), type: 'images' })).toHaveLength(1);
});

test('two applications that are asked for the same reference at once order it once', async () => {
  // A second copy of the modules shares nothing with the first but the library.
  vi.resetModules();
  // Has to come after the reset of the modules. Otherwise the import would return the copy that is
  // already loaded.
  const copy = await import('../server/routes/library-assets.ts');
  const appLocals = createAppLocals({ libraryDir: library, configDir: library });
  const other = await serve(copy.libraryAssetRoutes(mediaFoldersOf(library), appLocals));
  onTestFinished(() => void other.close());
  await sandbox.addFault(INTERACT, { delayMs: 1000, times: 1 });
  const order = { name: 'Lake', category: 'Style' };
  // The addresses differ only in what follows the question mark, which must not make them two
  // different orders.
  const answers = await Promise.all([
    ask('POST', '/library', { ...order, sourceUrl: `${LAKE}?t=1` }),
    ask('POST', '/library', { ...order, sourceUrl: `${LAKE}?t=2` }, other),
  ]);
  // Either application may be first, so the answers are sorted. The one that comes second gets 409
  // and doesn't order.
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 409]);
  expect(await sandbox.requests(INTERACT)).toHaveLength(1);
  expect(await listed()).toHaveLength(1);
});

/**
 * Where no such disk can be mounted, this is undefined and the test is skipped.
 */
const disk = mountSmallDisk('24m');
afterAll(() => disk?.remove());

test.skipIf(!disk)('on a full disk no reference is ordered', async () => {
  const assets = join(library, 'assets');
  rmSync(assets, { recursive: true });
  // Only the folder of the references moves to the small disk. The lake stays where it was and can
  // still be read.
  symlinkSync(disk!.folder, assets);
  disk!.fill();
  const order = { name: 'Lake', sourceUrl: LAKE };
  expect(await ask('POST', '/library', order)).toMatchObject({
    status: 507,
    body: { error: 'The disk is full. Nothing was ordered.' },
  });
  expect(await sandbox.requests(INTERACT)).toEqual([]);
  disk!.makeRoom();
  // The same order goes through once there is room, so the refusal left nothing behind that blocks
  // it.
  expect((await ask('POST', '/library', order)).status).toBe(200);
});
