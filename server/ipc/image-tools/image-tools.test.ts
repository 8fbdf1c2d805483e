/*
 * Runs the paid picture tools against two local HTTP services, one in the part of the account
 * service and one in that of the gateway, with a library in a temporary folder. A test scripts the
 * gateway's answers, signs in, presses a tool and then counts edits, reservations, releases and
 * history items. Together the tests fix the accounting: a use is reserved before an edit is
 * ordered, goes back when the edit fails, and stays taken while a paid picture can still be
 * fetched. The keys belong to the whole process, while open edits belong to a library folder, so
 * new tools on the same folder behave like a restarted application.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { Payload } from '../../../shared/ipc-contracts.ts';
import {
  type ServiceAnswer,
  type ServiceRequest,
  startLocalService,
} from '../../../shared/testing/local-service.ts';
import { mountSmallDisk } from '../../../tests/kit/full-disk.ts';
import { listAssetHistory } from '../../services/library/asset-history-store.ts';
import { createLibraryFolders, mediaFoldersOf } from '../../services/library/library-dir.ts';
import {
  clearManagedProviderCredentials,
  getManagedProviderCredential,
  installManagedProviderBootstrap,
} from '../../services/providers/managed-provider-credentials.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { createImageTools } from './index.ts';

const picture =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
/**
 * The gateway returns the very picture that was sent in, so a test can compare a result with the
 * request's own data URL.
 */
const edited: ServiceAnswer = { body: { id: 'img-1', data: [{ b64_json: picture }] } };
const request = { imageDataUrl: `data:image/png;base64,${picture}`, idToken: 'token' };

beforeEach(() => {
  // The keys live in module state, so a key from an earlier test would count as a sign-in here.
  clearManagedProviderCredentials();
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

/** Starts the account service and the gateway, which gives the `answers` one after the other. */
async function startServices(
  answers: (ServiceAnswer | undefined)[],
  reservation: ServiceAnswer = { body: { reservationId: 'reserved/1' } },
  isReleaseLost = () => false,
) {
  // Each request takes the next answer off the caller's array, so a test can push more answers
  // later. An `undefined` entry or an empty array gives no answer, which the tools report as
  // `REVE_NETWORK_ERROR`.
  const gateway = await startLocalService(() => answers.shift());
  // Sign-in and key repair get the same shape and differ in the key alone, so the authorization
  // header of an edit tells which of the two it used.
  const session = (apiKey: string, userId = 'ada') => ({
    managedProvider: {
      ...({ status: 'ready', baseUrl: gateway.url, userId } as const),
      credentials: { reve: { apiKey, models: ['fal-upscale-crisp', 'fal-outpaint-bria'] } },
    },
  });
  // A session request hands out the key `new`, which is how a repair gets a fresh one. What is
  // neither a session nor a release is answered as a reservation.
  const cloud = await startLocalService(({ path }) => {
    if (path.endsWith('/session')) return { body: session('new') };
    if (!path.endsWith('/release')) return reservation;
    return isReleaseLost() ? undefined : { body: { released: true } };
  });
  const libraryDir = temporaryFolder('image-tools');
  createLibraryFolders(libraryDir);
  // Besides setting the key `old`, a sign-in makes tools that already exist take up their
  // interrupted edits, so it matters whether `signIn` comes before or after `tools`.
  const signIn = (userId?: string) =>
    installManagedProviderBootstrap(session('old', userId), {
      idToken: 'token',
      backendBaseUrl: cloud.url,
    });
  return {
    gateway,
    cloud,
    libraryDir,
    signIn,
    // Each call builds new tools on the same folder. They know of earlier edits only through the
    // files there, as after a restart.
    tools: (isConnected?: () => boolean) =>
      createImageTools(libraryDir, () => cloud.url, isConnected),
    // Finished pictures can be downloaded from the gateway too, so counting all its requests would
    // count more than the orders.
    edits: () => gateway.requests.filter(({ path }) => path.endsWith('/images/edits')),
    reservations: () => cloud.requests.filter(({ path }) => path.endsWith('/reservations')),
    releases: () => cloud.requests.filter(({ path }) => path.endsWith('/release')),
    history: () => listAssetHistory({ ...mediaFoldersOf(libraryDir), type: 'images' }),
    async [Symbol.asyncDispose]() {
      await gateway[Symbol.asyncDispose]();
      await cloud[Symbol.asyncDispose]();
    },
  };
}

/**
 * Leaves the parsing of the multipart body to `Response`. The recorded body has one character for
 * each byte, so `latin1` restores the bytes and the boundary in the header still fits.
 */
const formOf = ({ headers, body }: ServiceRequest) =>
  new Response(Buffer.from(body, 'latin1'), {
    headers: { 'content-type': String(headers['content-type']) },
  }).formData();

// A missing prompt gets the standard sentence, but one of blanks does not: `'  '` is trimmed to
// nothing, and the text sent ends after the line with the ratio.
test.each<{ wish: Partial<Payload<'outpaint'>>; words: string }>([
  {
    wish: {},
    words: 'extend this image naturally, preserving subject, lighting, style, and perspective.',
  },
  { wish: { prompt: '  ' }, words: '' },
  { wish: { prompt: ' more sea ' }, words: 'more sea' },
])('extends a picture with $wish', async ({ wish, words }) => {
  await using services = await startServices([edited]);
  services.signIn();
  const { outpaint } = services.tools().handlers;
  const answer = await outpaint?.({ ...request, targetAspectRatio: '16:9', ...wish });
  expect(answer).toMatchObject({
    ok: true,
    data: {
      imageDataUrl: request.imageDataUrl,
      operationId: 'img-1',
      usageReservationId: 'reserved/1',
    },
  });
  const form = await formOf(services.gateway.requests[0]!);
  // Forms use Windows line ends.
  expect(String(form.get('prompt')).replaceAll('\r\n', '\n')).toBe(
    `morlavex_target_aspect_ratio:16:9\n${words}`,
  );
  expect(form.get('target_aspect_ratio')).toBe('16:9');
  expect(JSON.parse(String(form.get('metadata')))).toMatchObject({
    feature: 'image-tools',
    provider: 'fal',
    reservation_id: 'reserved/1',
    user_id: 'ada',
  });
  // A success keeps its use, so there is no release, and the result is in the history once.
  expect(services.releases()).toEqual([]);
  expect(services.history()).toHaveLength(1);
});

// The 401 leads to a session request that yields the key `new`, and the same order goes out again
// under the first reservation: two requests to the gateway, one use.
test('a refused key is replaced once, for the same use', async () => {
  await using services = await startServices([{ status: 401, body: {} }, edited]);
  services.signIn();
  expect(await services.tools().handlers.upscale?.(request)).toMatchObject({ ok: true });
  const keys = services.gateway.requests.map(({ headers }) => headers.authorization);
  expect(keys).toEqual(['Bearer old', 'Bearer new']);
  expect(services.reservations()).toHaveLength(1);
  expect(services.releases()).toEqual([]);
});

test.each<{ name: string; answers: (ServiceAnswer | undefined)[]; code: string }>([
  { name: 'no picture', answers: [{ body: { data: [] } }], code: 'REVE_INVALID_OUTPUT' },
  {
    name: 'what is no picture',
    answers: [{ body: { data: [{ b64_json: btoa('no picture') }] } }],
    code: 'REVE_INVALID_OUTPUT',
  },
  { name: 'no answer', answers: [undefined], code: 'REVE_NETWORK_ERROR' },
  {
    name: 'a refused picture',
    answers: [{ status: 400, body: { error: { message: 'It violated provider policy' } } }],
    code: 'REVE_POLICY_REJECTED',
  },
  {
    name: 'a key refused twice',
    answers: [
      { status: 401, body: {} },
      { status: 401, body: {} },
    ],
    code: 'REVE_AUTH_REQUIRED',
  },
])('$name gives the use back', async ({ answers, code }) => {
  await using services = await startServices(answers);
  services.signIn();
  const answer = await services.tools().handlers.upscale?.(request);
  expect(answer).toMatchObject({ ok: false, error: { code, requestId: expect.any(String) } });
  // The slash in `reserved/1` has to be encoded, or the ID would split into two segments of the
  // path.
  const released = '/managed/usage/reservations/reserved%2F1/release';
  expect(services.releases().map(({ path }) => path)).toEqual([released]);
  expect(services.history()).toEqual([]);
});

// The reservation itself is refused, so the tool stops before it reaches the gateway and has
// nothing to release. The `limit` of the service's answer is passed on to the page.
test('without a use left nothing is ordered', async () => {
  const body = { error: 'No more', limit: 25 };
  await using services = await startServices([], { status: 429, body });
  services.signIn();
  const answer = await services.tools().handlers.upscale?.(request);
  expect(answer).toMatchObject({
    error: { code: 'REVE_MONTHLY_LIMIT_REACHED', limit: 25, statusCode: 429 },
  });
  expect(services.gateway.requests).toEqual([]);
  expect(services.releases()).toEqual([]);
});

test('a use that could not be given back is given back with the next key', async () => {
  let isLost = true;
  // The connection loses the edit and then its release as well, so the use stays on record as not
  // given back.
  await using services = await startServices([undefined], undefined, () => isLost);
  services.signIn();
  await services.tools().handlers.upscale?.(request);
  expect(services.releases()).toHaveLength(1);
  isLost = false;
  services.signIn();
  // The second sign-in starts the release in the background without another press, so the test has
  // to poll for it.
  await expect.poll(() => services.releases().length).toBe(2);
});

test('a use that was interrupted is given back after the next sign-in, to its owner alone', async () => {
  await using services = await startServices([]);
  const startedAt = new Date().toISOString();
  const edit = (requestId: string, userId: string) => ({
    [requestId]: { requestId, userId, wish: '', name: '', startedAt, reservationId: requestId },
  });
  const left = { ...edit('own', 'ada'), ...edit('foreign', 'bob') };
  // The tools read this file once, when they are created, so it must be there before `tools()` is
  // called. Ada signs in below, so `own` is released while bob's `foreign` stays untouched.
  writeFileSync(join(services.libraryDir, 'image-tool-edits.json'), JSON.stringify(left));
  services.tools();
  services.signIn();
  await expect
    .poll(() => services.releases().map(({ path }) => path))
    .toEqual(['/managed/usage/reservations/own/release']);
});

/**
 * What the picture's host says to two downloads: first it is away, then it sends the file itself
 * instead of JSON.
 */
const laterPictures: ServiceAnswer[] = [
  { status: 502, body: '' },
  { type: 'image/png', body: Buffer.from(picture, 'base64') },
];

test('a paid picture whose host was away comes with the second press, also after a crash', async () => {
  const answers: ServiceAnswer[] = [];
  await using services = await startServices(answers);
  // The link needs the gateway's address, which is known only after the start, so the array is
  // filled afterwards. The first press uses up the link and the 502, and the second press gets the
  // picture.
  answers.push({ body: { data: [{ url: `${services.gateway.url}/made.png` }] } }, ...laterPictures);
  services.signIn();
  const code = 'REVE_INVALID_OUTPUT';
  const first = await services.tools().handlers.upscale?.(request);
  expect(first).toMatchObject({ ok: false, error: { code } });

  // New tools stand for the restart: they can know of the paid order only from the library.
  const { handlers } = services.tools();
  const second = { ok: true, data: { imageDataUrl: request.imageDataUrl } };
  expect(await handlers.upscale?.(request)).toMatchObject(second);
  expect(services.edits()).toHaveLength(1);
  expect(services.reservations()).toHaveLength(1);
  expect(services.releases()).toEqual([]);
  expect(services.history()).toHaveLength(1);

  // After the person has received a picture, the same request makes a new one.
  answers.push(edited);
  await handlers.upscale?.(request);
  expect(services.reservations()).toHaveLength(2);
});

test('a picture that came after the application was killed is there at the second press', async () => {
  await using services = await startServices([edited]);
  services.signIn();
  // With `isConnected` false there is nobody to receive the picture, so the edit must not count as
  // delivered. The gateway has no second answer, so the later press can succeed only with what
  // this one has kept.
  await services.tools(() => false).handlers.upscale?.(request);

  const again = services.tools();
  // This makes `again` take up interrupted edits just as the press arrives, and even then nothing
  // may be ordered twice or released.
  services.signIn();
  expect(await again.handlers.upscale?.(request)).toMatchObject({
    ok: true,
    data: { imageDataUrl: request.imageDataUrl, usageReservationId: 'reserved/1' },
  });
  expect(services.edits()).toHaveLength(1);
  expect(services.reservations()).toHaveLength(1);
  expect(services.releases()).toEqual([]);
});

test('two presses at once are one order', async () => {
  await using services = await startServices([edited]);
  services.signIn();
  const { handlers } = services.tools();
  // Neither call waits for the other, so both meet the same open request. Both must succeed
  // although the gateway has one picture to give.
  const pressed = [handlers.upscale?.(request), handlers.upscale?.(request)];
  expect(await Promise.all(pressed)).toMatchObject([{ ok: true }, { ok: true }]);
  expect(services.edits()).toHaveLength(1);
});

test.each(['the use is reserved', 'the key is refused'])(
  'whoever signs in while %s pays for no edit of the person before',
  async (moment) => {
    const answerAndChange = (answer: ServiceAnswer): ServiceAnswer => ({
      ...answer,
      // A getter, so that bob signs in at the moment the service reads its answer, while ada's
      // request is still waiting for it.
      get body() {
        services.signIn('bob');
        return answer.body;
      },
    });
    const reserved = { body: { reservationId: 'reserved/1' } };
    const refused = { status: 401, body: {} };
    const isReserving = moment === 'the use is reserved';
    await using services = await startServices(
      [isReserving ? edited : answerAndChange(refused), edited],
      isReserving ? answerAndChange(reserved) : reserved,
    );
    services.signIn();
    expect(await services.tools().handlers.upscale?.(request)).toMatchObject({ ok: false });
    // If bob arrives during the reservation, no order has gone out yet. If he arrives with the
    // refusal of the key, ada's one order has been sent and must not be repeated with his key.
    // Ada's use is released in both cases.
    expect(services.edits()).toHaveLength(isReserving ? 0 : 1);
    expect(services.releases()).toHaveLength(1);
    expect(getManagedProviderCredential('reve').userId).toBe('bob');
  },
);

/**
 * Mounted while the tests are collected, because `skipIf` needs to know at that time whether there
 * is a disk.
 */
const disk = mountSmallDisk();
afterAll(() => disk?.remove());

test.skipIf(!disk)('on a full disk nothing is ordered', async () => {
  const { folder = '', fill = () => {} } = disk ?? {};
  await using services = await startServices([edited]);
  services.signIn();
  // The folders have to exist before the disk is filled, since there is no room for them
  // afterwards.
  createLibraryFolders(folder);
  fill();
  const { handlers } = createImageTools(folder, () => services.cloud.url);
  expect(await handlers.upscale?.(request)).toMatchObject({
    ok: false,
    error: { message: expect.stringContaining('nothing was ordered') },
  });
  // The room is checked before a use is reserved, so a full disk costs nothing.
  expect(services.reservations()).toEqual([]);
});
