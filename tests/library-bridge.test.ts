/*
 * Sends requests from the window of one running application and checks each answer, often against
 * the files in the profile's library folder. `ask` hands back the result of a request that should
 * succeed, while `invoke` hands back the whole reply, with `ok`, `message` and `statusCode`, for
 * requests that should be refused. The tests share the window and the library, and their order
 * matters: the media test counts on an empty picture history, and the refusals count on keys and
 * accounts that earlier tests have removed again. Dialogs of the system are answered from a file
 * that a test writes beforehand.
 */
import { execFileSync } from 'node:child_process';
import { globSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import type { RequestName } from '../shared/contracts/index.ts';
import type { Payload } from '../shared/ipc-contracts.ts';
import { addCard } from './kit/add-card.ts';
import { askShell, invokeShell } from './kit/ask-shell.ts';
import { runApplication } from './kit/run-application.ts';

// One start for all: each test asks the same window.
const running = runApplication({
  isShared: true,
  isSignedIn: true,
  hasProviders: true,
  prepare: ({ env, folder }) => {
    // The path is settled before the start, the content later: `prepareDialog` writes each answer
    // to the file of this name. Rename it in both places or the answers are not found.
    env.MORLAVEX_SANDBOX_DIALOGS = join(folder, 'dialogs');
  },
});
// The function is hoisted and can be named here, above its declaration. As a hook it runs after
// the whole file has loaded, when the constant `inLibrary` below has its value too.
beforeAll(addMedia);

/**
 * Looks up the profile at each call. A path computed while the file loads would ask for the
 * profile before any hook has run.
 */
const inLibrary = (path: string) => join(running.profile.libraryDir, path);

function addMedia() {
  // Two seconds at ten frames a second make 20 frames: long enough to cut from 0.5 to 1.5, and too
  // short for the refusal that wants a frame at second 60.
  const source = ['-f', 'lavfi', '-i', 'testsrc=size=64x64:rate=10:duration=2'];
  // A failing ffmpeg makes `execFileSync` throw, which ends the hook here and not in some later
  // test that misses the clip.
  execFileSync('ffmpeg', ['-loglevel', 'error', ...source, inLibrary('videos/clip.mp4')]);
  mkdirSync(inLibrary('assets/Character/fox'), { recursive: true });
  // An empty file is enough, because the asset is listed and deleted here but its picture is not
  // decoded.
  writeFileSync(inLibrary('assets/Character/fox/1.png'), '');
  // The entry names no category, although its path contains `Character`. The listing in the media
  // test expects `Product` for it.
  const asset = { id: 'fox', name: 'Fox', url: '/library/assets/Character/fox/1.png' };
  // Replaces the whole list, which is why the media test can expect exactly one asset and, after
  // deleting it, an empty array.
  writeFileSync(inLibrary('assets/assets.json'), JSON.stringify([asset]));
}

/**
 * Takes any name and any object, without the types of the contract, so that a test can send a
 * payload the contract forbids.
 */
const invoke = (name: string, payload?: object) =>
  invokeShell(running.application.window, name, payload);

/**
 * The name of the request decides the type of its payload and of its result. A changed contract
 * then shows up here as a type error.
 */
const ask = <Name extends RequestName>(name: Name, payload?: Payload<Name>) =>
  askShell(running.application.window, name, payload);

/**
 * Each call replaces the answer before it, so it has to come before the request that opens the
 * dialog, and again when the next dialog needs another answer.
 */
const prepareDialog = (answer: object) =>
  writeFileSync(join(running.profile.folder, 'dialogs'), JSON.stringify(answer));

/**
 * The tests recognise this picture by its width of 300, which differs from the 64 of the clip.
 */
const pixels = { create: { width: 300, height: 200, channels: 3, background: 'teal' } } as const;
const dataUrl = (type: string, bytes: Buffer) => `data:${type};base64,${bytes.toString('base64')}`;

test('a project is saved, opened, listed, shared and deleted', async () => {
  // Without an id the project is a new one: the reply brings the id that the rest of the test
  // uses, and revision 1.
  const { id, revision } = await ask('save-workflow', { title: 'Harbour', nodes: [] });
  expect(revision).toBe(1);
  expect(await ask('get-workflow', { workflowId: id })).toMatchObject({ title: 'Harbour' });
  // Nothing here creates this picture. The cover is kept as the address that was sent and comes
  // back unchanged in the list of recent projects.
  const cover = { workflowId: id, coverUrl: '/library/images/a.png' };
  expect(await ask('set-cover', cover)).toEqual({ success: true, coverUrl: cover.coverUrl });
  expect(await ask('recent-workflows')).toContainEqual(
    expect.objectContaining({ id, title: 'Harbour', coverUrl: cover.coverUrl }),
  );

  // The accounts are read and extended, not replaced, because the account that is signed in has to
  // stay in the file.
  const accounts = JSON.parse(readFileSync(inLibrary('accounts.json'), 'utf8'));
  writeFileSync(inLibrary('accounts.json'), JSON.stringify([...accounts, { id: 'ben' }]));
  // `toMatchObject` also compares the length of an array, so this says that ben is the one account
  // offered, and that the account in use is left out.
  expect(await ask('workflow-accounts', { workflowId: id })).toMatchObject([{ id: 'ben' }]);
  await ask('move-workflow', { workflowId: id, targetAccountId: 'ben' });
  // The project now belongs to ben, who is therefore no longer offered as a target, and nobody
  // else is left.
  expect(await ask('workflow-accounts', { workflowId: id })).toEqual([]);

  // The draft builds on revision 1, the one saved above. `isWhole: false` marks it as a part, and
  // it comes back as one entry of `changes`.
  await ask('append-draft', {
    workflowId: id,
    draft: { title: 'Harb' },
    opening: { id: 'o', version: 1 },
    start: { base: { revision: 1 }, isWhole: false },
  });
  expect(await ask('read-draft', { workflowId: id })).toMatchObject({
    changes: [{ draft: { title: 'Harb' } }],
  });
  await ask('discard-draft', { workflowId: id });
  // Discarding leaves no empty draft behind: the answer is undefined, not an object without
  // changes.
  expect(await ask('read-draft', { workflowId: id })).toBeUndefined();
  expect(await ask('delete-workflow', { workflowId: id })).toEqual({ success: true });
  expect(await ask('recent-workflows')).not.toContainEqual(expect.objectContaining({ id }));
});

test('a blueprint is saved, renamed, listed and deleted', async () => {
  const { id } = await ask('create-blueprint', { name: 'Portrait', nodes: [{ id: 'a' }] });
  // The update sends a name and no nodes. The checks after it show that the single node survives,
  // both in `nodeCount` and in the blueprint itself.
  await ask('update-blueprint', { blueprintId: id, name: 'Portraits' });
  expect(await ask('list-blueprints')).toMatchObject([{ id, name: 'Portraits', nodeCount: 1 }]);
  expect(await ask('get-blueprint', { blueprintId: id })).toMatchObject({ nodes: [{ id: 'a' }] });
  expect(await ask('delete-blueprint', { blueprintId: id })).toEqual({ success: true });
});

test('media and reference assets are kept, listed and deleted', async () => {
  const data = dataUrl('image/png', await sharp(pixels).png().toBuffer());
  const { id, url } = await ask('save-media', { type: 'images', data, prompt: 'Teal' });
  // With a `limit` the answer is a page with `assets`, `total` and `hasMore`. The same request
  // without one, three lines on, answers with a plain array.
  const page = await ask('list-media-history', { type: 'images', limit: 1 });
  // A total of 1 holds because no earlier test has saved a picture. A test that leaves one behind
  // would have to go below this one.
  expect(page).toMatchObject({ assets: [{ id, url, prompt: 'Teal' }], total: 1, hasMore: false });
  expect(await ask('delete-media', { type: 'images', assetId: id })).toEqual({ success: true });
  expect(await ask('list-media-history', { type: 'images' })).toEqual([]);

  expect(await ask('list-library-assets')).toMatchObject([{ id: 'fox', category: 'Product' }]);
  expect(await ask('delete-library-asset', { assetId: 'fox' })).toEqual({ success: true });
  expect(await ask('list-library-assets')).toEqual([]);
});

test('the backend cuts a video and takes a picture out of it', async () => {
  const videoUrl = '/library/videos/clip.mp4';
  // The length follows from the range: 1.5 - 0.5 = 1 second.
  const { url, duration } = await ask('trim-video', { videoUrl, startTime: 0.5, endTime: 1.5 });
  expect(duration).toBe(1);
  // The picture is taken from the cut clip, not from the source, which proves that the address in
  // the first answer can be used. Its file name comes from the node: `n` gives `freeze_n.png`.
  const { resultUrl } = await ask('freeze-frame', { videoUrl: url, timeSeconds: 0, nodeId: 'n' });
  expect(resultUrl).toBe('/library/images/freeze_n.png');
  // The width is still the 64 of the test film, so the frame was not scaled on its way.
  expect(await sharp(inLibrary('images/freeze_n.png')).metadata()).toMatchObject({ width: 64 });
});

test('an own key is checked, kept and used for a picture and a clip, then removed', async () => {
  const fal = { providerId: 'fal', keys: { FAL_API_KEY: 'sandbox-key-12345' } };
  // Checking comes before saving and does not store anything by itself as far as this test relies
  // on it; the status is read after `save-keys`.
  expect(await ask('validate-keys', fal)).toEqual({ valid: true });
  expect(await ask('save-keys', fal)).toEqual({ success: true });
  expect(await ask('key-status')).toMatchObject({ fal: { hasKeys: true } });
  // The balance can be asked for while the key is kept. After its removal the list of refusals
  // sends the same request and expects it to fail.
  expect(await ask('provider-balance', { providerId: 'fal' })).toMatchObject({
    balance: { currency: 'USD' },
  });

  const place = { workflowId: 'w', prompt: 'A fox' };
  // Picture and clip share a workflow but have nodes of their own, `p` and `c`, so that the status
  // below can be asked for the clip alone.
  const picture = { ...place, nodeId: 'p', imageModel: 'fal-nano-banana-2' };
  expect(await ask('image-generation', picture)).toMatchObject({
    resultUrl: expect.stringMatching(/^\/library\/images\//),
  });
  const clip = { ...place, nodeId: 'c', videoModel: 'fal-veo-3.1' };
  expect(await ask('video-generation', clip)).toMatchObject({
    resultUrl: expect.stringMatching(/^\/library\/videos\//),
  });
  expect(await ask('generation-status', { nodeId: 'c', workflowId: 'w' })).toMatchObject({
    status: 'success',
    type: 'video',
  });
  // The key has to go again: the tests share one profile, and a key left here would change the
  // later answer for the balance of fal.
  expect(await ask('delete-keys', { providerId: 'fal' })).toEqual({ success: true });
  expect(await ask('key-status')).toMatchObject({ fal: { hasKeys: false } });
});

test('an xAI account is connected through its page, and disconnected', async () => {
  const { authUrl } = await ask('xai-sign-in-start');
  const body = new URLSearchParams({ email: 'fox@example.com', answer: 'allow' });
  // Stands in for the person who fills in the form. `fetch` follows redirects, so the sign-in has
  // been passed on by the time it returns, and the status is read once, without polling.
  await fetch(authUrl, { method: 'POST', body });
  expect(await ask('xai-sign-in-status')).toMatchObject({ connected: true });
  expect(await ask('xai-mode', { mode: 'oauth' })).toMatchObject({ activeMode: 'oauth' });
  // Needed beyond this test: the refusals expect `xai-mode` to ask for a connection first.
  await ask('xai-disconnect');
  expect(await ask('xai-sign-in-status')).toMatchObject({ connected: false });
});

test('the desktop saves files, keeps the clipboard and grants the microphone', async () => {
  const sourceUrl = dataUrl('image/png', await sharp(pixels).png().toBuffer());
  const filePath = join(running.profile.folder, 'teal.png');
  // Saving one file reads `filePath` from the answer, saving several reads `filePaths` with the
  // chosen folder. Hence the second answer further down.
  prepareDialog({ filePath });
  expect(await ask('save-media-to-device', { sourceUrl })).toEqual({ success: true, filePath });
  expect(await sharp(filePath).metadata()).toMatchObject({ width: 300 });
  prepareDialog({ filePaths: [running.profile.folder] });
  const items = [{ sourceUrl, defaultFilename: 'teal.png' }];
  // `teal.png` is already in the folder from the save above. The second file gets `teal_2.png` and
  // overwrites nothing, which makes the order of the two saves part of the test.
  expect(await ask('save-all-media-to-device', { items })).toMatchObject({
    savedFiles: [join(running.profile.folder, 'teal_2.png')],
  });
  await ask('write-clipboard', { text: 'Teal', imageDataUrl: sourceUrl });
  expect(await ask('read-clipboard')).toMatchObject({
    text: 'Teal',
    imageDataUrl: expect.stringMatching(/^data:image\/png/),
  });
  expect(await ask('microphone-access')).toEqual({ granted: true, status: 'granted' });
});

test('the backend answers the window, and no other program of this machine', async () => {
  const { baseUrl, windowToken } = await ask('backend-address');
  // Asks over plain HTTP, outside the window, with exactly the headers that are given.
  const statusWith = async (headers: Record<string, string>) =>
    (await fetch(`${baseUrl}/api/keys/status`, { headers })).status;
  // The three cases differ in their headers alone. The token of the window opens the way, no
  // header gets 403, and the backend's own address as `Origin` does not replace the token.
  expect(await statusWith({ 'X-Morlavex-Window': windowToken })).toBe(200);
  expect(await statusWith({})).toBe(403);
  expect(await statusWith({ Origin: baseUrl })).toBe(403);
});

/**
 * The first 400 bytes keep the start of a JPEG, by which it is recognised, but not its end. A
 * function puts the encoding off until the test runs.
 */
const half = async () => (await sharp(pixels).jpeg().toBuffer()).subarray(0, 400);
/**
 * Shared by the refusals below. The test of the own key has a local `clip` of its own, which hides
 * this one there.
 */
const clip = { videoUrl: '/library/videos/clip.mp4' };

/** What the page hears when it asks for something that can't be. */
const refusals: { name: RequestName; payload?: object; message: string }[] = [
  { name: 'get-workflow', payload: { workflowId: '../accounts' }, message: 'Workflow not found' },
  { name: 'get-workflow', payload: { workflowId: 'con' }, message: 'Workflow not found' },
  { name: 'get-public-workflow', payload: { workflowId: 'a' }, message: 'Workflow not found' },
  { name: 'workflow-accounts', payload: { workflowId: 'a' }, message: 'Workflow not found' },
  { name: 'delete-workflow', payload: { workflowId: 'a' }, message: 'Workflow not found' },
  {
    name: 'set-cover',
    payload: { workflowId: 'a', coverUrl: 'b' },
    message: 'Workflow not found',
  },
  {
    name: 'move-workflow',
    payload: { workflowId: 'a', targetAccountId: 'nobody' },
    message: 'Account not found on this device',
  },
  { name: 'save-workflow', payload: { id: '../accounts' }, message: 'Invalid project ID' },
  { name: 'create-blueprint', payload: { nodes: [] }, message: 'Blueprint name is required' },
  { name: 'get-blueprint', payload: { blueprintId: '../a' }, message: 'Blueprint not found' },
  { name: 'update-blueprint', payload: { blueprintId: 'a' }, message: 'Blueprint not found' },
  { name: 'delete-blueprint', payload: { blueprintId: 'a' }, message: 'Blueprint not found' },
  { name: 'delete-library-asset', payload: { assetId: 'a' }, message: 'Asset not found' },
  {
    name: 'save-media',
    payload: { type: 'images', data: 'data:image/png;base64,' },
    message: 'Assets must not be empty.',
  },
  {
    name: 'trim-video',
    payload: { ...clip, startTime: 1, endTime: 1 },
    message: 'Invalid trim range: end time must be greater than start time',
  },
  {
    name: 'trim-video',
    payload: { videoUrl: '/library/videos/../accounts.json', startTime: 0, endTime: 1 },
    message: 'Invalid video URL format',
  },
  {
    name: 'freeze-frame',
    payload: { ...clip, timeSeconds: 60 },
    message: 'FFmpeg completed but did not create a frame image',
  },
  {
    name: 'save-media-to-device',
    payload: { sourceUrl: '/library/accounts.json' },
    message: 'The library has no such media.',
  },
  {
    name: 'save-all-media-to-device',
    payload: { items: [{ sourceUrl: '/library/images/..%2f..%2fsecret.png' }] },
    message: 'The library has no such media.',
  },
  {
    name: 'write-clipboard',
    payload: { imageDataUrl: 'data:text/plain,words' },
    message: 'The selected node did not contain a readable image.',
  },
  { name: 'provider-balance', payload: { providerId: 'fal' }, message: 'Fal' },
  { name: 'validate-keys', payload: { providerId: 'nobody', keys: {} }, message: 'nobody' },
  { name: 'save-keys', payload: { providerId: 'nobody', keys: {} }, message: 'nobody' },
  { name: 'delete-keys', payload: { providerId: 'nobody' }, message: 'nobody' },
  { name: 'xai-mode', payload: { mode: 'oauth' }, message: 'Connect SuperGrok first.' },
  {
    name: 'image-generation',
    payload: { nodeId: 'n', imageModel: 'gemini-pro' },
    message: 'Server missing API Key config',
  },
  { name: 'video-generation', payload: { nodeId: 'n', videoModel: 'none' }, message: 'none' },
];

// The payload is part of the title because several requests occur more than once, such as
// `get-workflow` with two different ids.
test.each(refusals)('$name with $payload tells: $message', async ({ name, payload, message }) => {
  // Matches the two requests that save to the device. With an answer ready for either dialog, the
  // refusal has to come from the source and not from a dialog that found no answer.
  if (name.endsWith('to-device')) {
    prepareDialog({
      filePath: join(running.profile.folder, 'x'),
      filePaths: [running.profile.folder],
    });
  }
  // The expected text may be a part of the message: `nobody` is enough to show that the unknown
  // provider is named.
  expect(await invoke(name, payload)).toMatchObject({
    ok: false,
    message: expect.stringContaining(message),
  });
});

test.each([
  'append-draft',
  'read-draft',
  'unsaved-canvases',
  'discard-draft',
  'recent-workflows',
  'list-blueprints',
  'list-library-assets',
  'list-media-history',
  'delete-media',
  'generation-status',
  'key-status',
  'xai-sign-in-start',
  'xai-sign-in-status',
  'xai-disconnect',
  'read-clipboard',
  'microphone-access',
  'backend-address',
])('%s takes no list for its payload', async (name) => {
  const message = `Invalid payload for ${name}`;
  // An array counts as an `object` for TypeScript and for `typeof`, so it gets past the types here
  // and has to be turned down by the check of the payload, with status 400.
  expect(await invoke(name, ['a'])).toMatchObject({ ok: false, statusCode: 400, message });
});

test('a film that calls itself a picture and half a picture are refused in words', async () => {
  // The bytes are those of a video under the type of a PNG. The refusal shows that the content is
  // looked at and not just the type in the address.
  const film = dataUrl('image/png', readFileSync(inLibrary('videos/clip.mp4')));
  const cases = [
    [
      film,
      'This file holds no picture that can be read here. Save it as PNG or JPEG and try again.',
    ],
    [dataUrl('image/jpeg', await half()), 'The picture is damaged or incomplete.'],
  ];
  for (const [data, message] of cases) {
    // Both failures come back as messages for a person, so the full text is compared, not a
    // fragment.
    expect(await invoke('save-media', { type: 'images', data })).toMatchObject({ message });
  }
});

test('a damaged project hides no other, and is kept when it is saved anew', async () => {
  const { id } = await ask('save-workflow', { title: 'Sound' });
  // Written past the application, as a file whose writing broke off in the middle of a key. It is
  // not valid JSON.
  writeFileSync(inLibrary('workflows/torn.json'), '{"id":"torn","nod');
  expect(await ask('recent-workflows')).toContainEqual(expect.objectContaining({ id }));
  expect(await invoke('get-workflow', { workflowId: 'torn' })).toMatchObject({ ok: false });
  // Saving under the id of the damaged file starts again at revision 1, since no earlier revision
  // can be read from it.
  expect(await ask('save-workflow', { id: 'torn' })).toMatchObject({ revision: 1 });
  // The end of the name is not known here, hence the pattern. The match is relative to the
  // library, and `inLibrary` makes a full path of it again.
  const [kept = ''] = globSync('workflows/torn.json.corrupt-*', {
    cwd: running.profile.libraryDir,
  });
  expect(readFileSync(inLibrary(kept), 'utf8')).toBe('{"id":"torn","nod');
});

test('a project of a newer version opens, says what it hides, and keeps it', async () => {
  const { window } = running.application;
  // Neither the type nor `depth` needs to be known to the application. Both must still be there
  // after the canvas has been changed and saved.
  const newer = { id: 'n', type: 'Hologram', depth: 3 };
  const { id } = await ask('save-workflow', { title: 'From the future', nodes: [newer] });
  await window.getByTestId('topbar-projects').click();
  await window.getByRole('button', { name: 'From the future', exact: true }).click();
  await window.getByTestId('alert').getByText('need a newer version of Morlavex').waitFor();
  // Opening alone need not save anything. The new card changes the project, and that save could
  // drop the node the canvas can't show.
  await addCard(window);
  const stored = async () => (await ask('get-workflow', { workflowId: id })).nodes;
  // The save follows some time after the change, so the stored nodes are polled. The length counts
  // too: the new card first, then the unknown node with its fields, and nothing else.
  await expect.poll(stored).toMatchObject([{ type: 'Image' }, newer]);
});
