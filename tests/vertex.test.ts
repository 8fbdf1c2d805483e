/*
 * Calls the Vertex image, Veo and Omni functions against a local provider sandbox and checks two
 * things: what they hand back or throw, and what reached the sandbox. A test may first queue a
 * fault for a route, then place an order, then read the recorded requests by the same route
 * string. Fields that a model can't take are expected to be corrected in the order itself, so many
 * tests let the task fail on purpose and look just at the first request. The sandbox and the list
 * of status events are shared by the tests, and the list is emptied before each one.
 */
import { createVerify } from 'node:crypto';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ProviderStatusEvent } from '../server/services/providers/provider-adapter.ts';
import { generateVertexImage } from '../server/services/vertex/images.ts';
import {
  generateVertexOmniVideo,
  getVertexOmniInteractionRecord,
} from '../server/services/vertex/omni.ts';
import { validateVertexCredentials } from '../server/services/vertex/provider.ts';
import {
  generateVertexVeoVideo,
  getVertexVeoOperationRecord,
} from '../server/services/vertex/veo.ts';
import { drawClipsOnceHere } from './kit/draw-clips-once.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';
import { SERVICE_ACCOUNT as apiKey, PUBLIC_KEY } from './kit/service-account.ts';

/** Nobody has to wait between two looks at a task. */
vi.mock('../shared/pause.ts', () => import('./kit/short-pause.ts'));
// The clip used below is twelve bytes of an MP4 header without any frames, so it is passed through
// untouched instead of being worked on as a real video.
vi.mock('../server/services/providers/reference-video.ts', () => ({
  shortenReferenceVideo: async (dataUrl: string) => dataUrl,
}));

/**
 * These strings serve both to queue faults and to look up requests, so method and placeholders
 * must be written the same way in both uses. MODELS covers pictures, Veo orders and the later
 * looks at a Veo operation.
 */
const TOKEN = 'POST /vertex/token';
const PROJECT = '/vertex/v1beta1/projects/:project/locations/:location';
const MODELS = `POST ${PROJECT}/publishers/google/models/:method`;
const INTERACTIONS = `POST ${PROJECT}/interactions`;
const picture = `data:image/png;base64,${'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='}`;
const clip = `data:video/mp4;base64,${btoa('\0\0\0 ftypisom')}`;

const sandbox = await shareProviderSandbox();
/**
 * Replaced by a new array before each test. onStatus reads the variable when it is called, so it
 * pushes into the current one.
 */
let events: ProviderStatusEvent[];
const onStatus = (event: ProviderStatusEvent) => events.push(event);
drawClipsOnceHere();
beforeEach(() => {
  events = [];
});

/**
 * Gives undefined when nothing reached the route. Index 0 is the order itself, with looks at the
 * task coming after it, and the tests rely on finding no requests of an earlier test there.
 */
const firstOrder = async (route: string) => (await sandbox.requests(route))[0]?.notes;

// Each row holds the model, the wishes, and the size and ratio that must be sent. "Auto" becomes
// no ratio at all, a size that isn't given becomes 1K, and Flash Lite gets 1K even when 4K was
// asked for.
test.each([
  ['vertex-gemini-flash', { resolution: '2K', aspectRatio: '4:5' }, ['2K', '4:5']],
  ['vertex-gemini-flash', { aspectRatio: 'Auto' }, ['1K', undefined]],
  ['vertex-gemini-flash-lite', { resolution: '4K' }, ['1K', undefined]],
])('%s draws with %o', async (modelId, options, [imageSize, aspectRatio]) => {
  // One picture more than the 14 that the order may carry, so the last assertion on the fields
  // also proves the cut.
  const imageBase64Array = Array(15).fill(picture);
  const order = { ...options, modelId, apiKey, prompt: 'A boat', imageBase64Array };
  const { media } = await generateVertexImage(order);
  expect(media).toMatchObject({ extension: 'png', bytes: expect.any(Buffer) });
  const { fields } = (await firstOrder(MODELS))!;
  expect(fields).toMatchObject({ prompt: 'A boat', pictures: 14, imageSize });
  // Checked on its own because toBe(undefined) accepts an absent field, while toMatchObject would
  // insist that the key exists.
  expect(fields.aspectRatio).toBe(aspectRatio);
});

// Shows how wishes give way to each other. Five seconds isn't kept and becomes 8, and 1080p, a
// pair of frames or reference images turn 4 seconds into 8. A last frame without a first one is
// dropped and leaves the 4 seconds alone. With references the start frame is dropped, and four of
// them become three.
test.each([
  [
    { duration: 6, resolution: '4K' },
    { durationSeconds: 6, resolution: '720p', frames: 0 },
  ],
  [
    { duration: 5, aspectRatio: '1:1' },
    { durationSeconds: 8, aspectRatio: '16:9' },
  ],
  [
    { duration: 4, resolution: '1080p' },
    { durationSeconds: 8, resolution: '1080p' },
  ],
  [
    { lastFrameBase64: picture, duration: 4 },
    { durationSeconds: 4, frames: 0 },
  ],
  [
    { imageBase64: picture, lastFrameBase64: picture, duration: 4 },
    { durationSeconds: 8, frames: 2 },
  ],
  [
    { imageBase64: picture, referenceImages: Array(4).fill(picture), duration: 4 },
    { durationSeconds: 8, frames: 0, references: 3 },
  ],
])('Veo films %o', async (options, fields) => {
  // Only the order matters here.
  await sandbox.addFault(MODELS, { delayMs: 1 });
  // Faults on a route are used up in turn. The short delay above is spent on the order, which is
  // otherwise answered as usual, so this failure meets the first look at the operation.
  await sandbox.addFault(MODELS, { answer: { done: true, error: { message: 'Too dark' } } });
  const order = { ...options, modelId: 'vertex-veo-3.1-fast', apiKey, prompt: 'A boat' };
  await expect(generateVertexVeoVideo(order)).rejects.toMatchObject({
    taskEnded: true,
    message: 'Too dark',
  });
  expect((await firstOrder(MODELS))?.fields).toMatchObject(fields);
});

// Durations are held between 3 and 10 seconds: 12 becomes "10s" and 2 becomes "3s", while
// extending without a wish gives "8s". The empty objects in input stand for entries of any kind,
// but their number counts: two frames and the prompt make three, and thirteen sources with a
// prompt are cut to eight entries.
test.each([
  [{ duration: 12, resolution: '4K' }, { duration: '10s', resolution: '4k' }, 'text_to_video'],
  [{ duration: 2, resolution: '540p' }, { duration: '3s', resolution: '720p' }, 'text_to_video'],
  [{ imageBase64: picture, lastFrameBase64: picture }, { input: [{}, {}, {}] }, 'image_to_video'],
  [
    { imageBase64: picture, referenceImages: Array(11).fill(picture), referenceVideos: [clip] },
    { input: Array(8).fill({}) },
    'reference_to_video',
  ],
  [{ videoMode: 'video-edit', motionReferenceUrl: clip, duration: 4 }, { input: [{}, {}] }, 'edit'],
  [{ videoMode: 'extend', motionReferenceUrl: clip }, { duration: '8s' }, 'extend'],
] as const)('Omni films %o', async (options, fields, task) => {
  // The order is accepted and its task fails at the next look, so the recorded body can be
  // examined without a finished film.
  await sandbox.addFault(`GET ${PROJECT}/interactions/:id`, {
    answer: { status: 'failed', error: { message: 'Too dark' } },
  });
  // The rows differ in shape and are read-only through "as const", so the cast lets them all pass
  // as the one parameter type.
  const order = { ...options, apiKey, prompt: 'A boat' } as never;
  await expect(generateVertexOmniVideo(order)).rejects.toMatchObject({
    taskEnded: true,
    message: 'Too dark',
  });
  const { body } = (await firstOrder(INTERACTIONS))!;
  expect(body).toMatchObject({ ...fields, generation_config: { video_config: { task } } });
  // Work on an existing clip sends no aspect ratio. An edit sends no duration either, even though
  // its row asks for 4 seconds.
  const goesOn = task === 'edit' || task === 'extend';
  expect([body.aspect_ratio, 'duration' in body]).toEqual([
    goesOn ? undefined : '16:9',
    task !== 'edit',
  ]);
});

test('an Omni clip that ends without a reason says so to whoever waits, and gives no reason later', async () => {
  await sandbox.addFault(`GET ${PROJECT}/interactions/:id`, { answer: { status: 'failed' } });
  await expect(generateVertexOmniVideo({ apiKey, prompt: 'A boat' })).rejects.toMatchObject({
    taskEnded: true,
    message: 'Google Vertex Gemini Omni generation failed.',
  });
  // The first fault was spent on the call that waited, so the later look needs its own. The fault
  // also answers for the id, which therefore needn't exist.
  await sandbox.addFault(`GET ${PROJECT}/interactions/:id`, { answer: { status: 'failed' } });
  const record = await getVertexOmniInteractionRecord({ interactionId: 'any', apiKey });
  expect(record).toMatchObject({ status: 'error', errorMessage: '' });
});

test('clips are told by their task before the first wait, and found again later', async () => {
  const words = { apiKey, prompt: 'A boat', onStatus };
  const veo = await generateVertexVeoVideo({
    ...words,
    modelId: 'vertex-veo-3.1-lite',
    duration: 4,
  });
  const omni = await generateVertexOmniVideo({ ...words, resolution: '360p', duration: 3 });
  const label = 'Waiting on Google Vertex';
  const [operationName, interactionId] = [veo.operationName, omni.interactionId];
  // Matching against two entries also proves that there is one event per clip, carrying the same
  // id that the caller gets in the end.
  expect(events).toMatchObject([
    { label, providerTaskId: operationName, providerTaskKind: 'vertex-operations' },
    { label, providerTaskId: interactionId, providerTaskKind: 'vertex-interactions' },
  ]);
  const { videoBuffer } = await getVertexVeoOperationRecord({ operationName, apiKey });
  expect(videoBuffer?.equals(veo.videoBuffer)).toBe(true);
  const record = await getVertexOmniInteractionRecord({ interactionId, apiKey });
  expect(record.videoBuffer?.equals(omni.videoBuffer)).toBe(true);
});

// The message decides along with the status. A 404 that names the preview model leads to a second
// order for another model, and a general 400 to one without the background note. Other 404 and 400
// answers are passed on, which the rows without a model stand for.
test.each([
  ['Publisher Model gemini-omni-1.1-flash-preview was not found.', 404, '1.1-flash', true],
  ['Request contains an invalid argument.', 400, '1.1-flash-preview', undefined],
  ['No such project', 404],
  ['The prompt was blocked.', 400],
])(
  'after "%s", Omni is ordered in another way or not at all',
  async (message, status, model?, background?) => {
    await sandbox.addFault(INTERACTIONS, { status, message });
    const clip = generateVertexOmniVideo({ apiKey, prompt: 'A boat', resolution: '360p' });
    if (!model) return expect(clip).rejects.toMatchObject({ httpStatus: status });
    expect(await clip).toMatchObject({ apiModelId: `gemini-omni-${model}` });
    // The refused order is skipped, the second is examined, and the empty rest proves that there
    // was no third.
    const [, order, ...others] = await sandbox.requests(INTERACTIONS);
    expect([order?.notes.background, others]).toEqual([background, []]);
  },
);

test.each([
  [{ done: true, response: { raiMediaFilteredReasons: ['Held back'] } }, 'error', 'Held back'],
  [{ done: true, response: {} }, 'error', 'Google Vertex completed without inline video data.'],
  [{ name: 'x' }, 'pending', undefined],
])('an operation that says %o', async (answer, status, errorMessage) => {
  // Nothing is ordered here, so the fault meets the look at the operation, which goes to the same
  // models route.
  await sandbox.addFault(MODELS, { answer });
  const operationName =
    'projects/boats/locations/us-central1/publishers/google/models/a/operations/b';
  const record = await getVertexVeoOperationRecord({ operationName, apiKey });
  expect([record.status, record.errorMessage]).toEqual([status, errorMessage]);
});

test('what would be refused or left out costs nothing', async () => {
  const words = { apiKey, prompt: 'A boat' };
  const web = 'https://pictures.test/a.png';
  const lite = { ...words, modelId: 'vertex-veo-3.1-lite', referenceImages: [picture] };
  const flash = { ...words, modelId: 'vertex-gemini-flash', imageBase64Array: [web] };
  // The orders are functions so that each starts when its turn comes. Started together, one could
  // reject before anybody awaits it.
  for (const [order, message] of [
    [() => generateVertexVeoVideo(lite), 'Lite does not support reference images'],
    [() => generateVertexImage(flash), 'expects a base64 data URL'],
    [() => generateVertexOmniVideo({ ...words, referenceImages: [web] }), 'image input must be'],
    [() => generateVertexOmniVideo({ ...words, lastFrameBase64: picture }), 'a start frame and'],
    [() => generateVertexOmniVideo({ ...words, videoMode: 'extend' }), 'one source video'],
  ] as const) {
    await expect(order()).rejects.toThrow(message);
  }
  await sandbox.addFault(TOKEN, { drop: true });
  const order = generateVertexImage({ ...words, modelId: 'vertex-gemini-flash' });
  await expect(order).rejects.toThrow('nothing was ordered');
  // Fetching a token is allowed, as it orders nothing. Any other request would mean that one of
  // the refusals came too late.
  expect((await sandbox.requests()).filter(({ route }) => route !== TOKEN)).toEqual([]);
});

test('the account signs for itself, and nobody is told its private key', async () => {
  await validateVertexCredentials(apiKey);
  const { assertion } = (await firstOrder(TOKEN))!;
  const [head, claims, signature] = assertion.split('.');
  // A signed token has three parts joined by dots, and the signature covers the first two
  // including the dot between them.
  const verifier = createVerify('RSA-SHA256').update(`${head}.${claims}`);
  expect(verifier.verify(PUBLIC_KEY, signature, 'base64url')).toBe(true);

  const secret = 'PRIVATE-4711';
  const { private_key: _, ...rest } = JSON.parse(apiKey);
  // The second text is broken JSON with the key inside, since a parser may quote its input in the
  // error message.
  for (const [text, message] of [
    ['', 'must be valid service-account JSON'],
    [`{"private_key": "${secret}" oops`, 'must be valid service-account JSON'],
    [JSON.stringify(rest), 'require project_id, client_email, and private_key'],
    [JSON.stringify({ ...rest, private_key: secret }), 'private key .* is damaged'],
  ] as const) {
    // Turns the rejection into a value so that several things can be checked on it. A call that
    // succeeded would fail at the next line.
    const error = await validateVertexCredentials(text).catch((thrown) => thrown);
    expect(error).toMatchObject({ statusCode: 400, message: expect.stringMatching(message) });
    // Looks in the stack, the serialised fields and the cause, because a key could travel in any
    // of them while the message itself looks harmless.
    expect(`${error.stack} ${JSON.stringify(error)} ${error.cause}`).not.toContain(secret);
  }
  await sandbox.addFault(TOKEN, { status: 400, message: 'Invalid grant: account not found' });
  await expect(validateVertexCredentials(apiKey)).rejects.toMatchObject({
    statusCode: 400,
    message: expect.stringContaining('account not found'),
  });
});
