/*
 * Tests how orders, uploads, task records and credits of Kie are handled, above all when an answer
 * is refused, lost or empty. Whole orders go to a shared sandbox: pictures are uploaded first,
 * then the order is sent, then the task is read by its id until it ends. sandbox.addFault has to
 * prepare a bad answer before the call that meets it, and notesOf tells afterwards what a route
 * received. The tables of fields call the builders and readers directly and send nothing.
 */
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { GenerationJob } from '../server/db/generation-jobs.ts';
import { readKieCredits } from '../server/services/kie/api.ts';
import { generateKieImage, toKieImageTask } from '../server/services/kie/images.ts';
import { kie } from '../server/services/kie/provider.ts';
import {
  extractKieResultUrls,
  extractKieTaskUsage,
  getKieJobTaskRecord,
} from '../server/services/kie/tasks.ts';
import { uploadBase64MediaToKie } from '../server/services/kie/uploads.ts';
import { toKieVideoTask } from '../server/services/kie/video-request.ts';
import { generateKieVideo } from '../server/services/kie/videos.ts';
import type { ProviderStatusEvent } from '../server/services/providers/provider-adapter.ts';
import { saysNothingIsThere } from '../shared/services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../shared/services/paid-request.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/** Nobody has to wait between two looks at a task. */
vi.mock('../shared/pause.ts', () => import('./kit/short-pause.ts'));

const CREATE = 'POST /kie/api/v1/jobs/createTask';
const READ = 'GET /kie/api/v1/jobs/recordInfo';
const UPLOAD = 'POST /kie-files/api/file-base64-upload';
const apiKey = 'sandbox-key-12345';
const sandbox = await shareProviderSandbox();

const create = { width: 60, height: 40, channels: 3 as const, background: 'teal' };
/**
 * The bytes must be a picture that can be decoded, because some models get their references
 * converted or given a margin before the upload.
 */
const bytes = await sharp({ create }).png().toBuffer();
const PICTURE = `data:image/png;base64,${bytes.toString('base64')}`;

const notesOf = async (route: string) => (await sandbox.requests(route)).map(({ notes }) => notes);

test('a picture is uploaded once, ordered once and followed by its id', async () => {
  const events: ProviderStatusEvent[] = [];
  const task = await generateKieImage({
    modelId: 'nano-banana-2',
    prompt: 'A boat',
    resolution: '2K',
    aspectRatio: '16:9',
    apiKey,
    imageBase64Array: [PICTURE, PICTURE],
    onStatus: (event) => events.push(event),
  });
  expect(task).toMatchObject({
    status: 'success',
    providerTaskKind: 'jobs',
    resultUrls: [expect.stringMatching(/png$/)],
    creditsConsumed: 12,
    costTime: 8,
    providerCost: 12,
  });
  // toMatchObject compares the length of arrays too, so one entry means that two equal pictures
  // led to a single upload.
  expect(await notesOf(UPLOAD)).toMatchObject([{ type: 'image/png' }]);
  const [{ order } = {}] = await notesOf(CREATE);
  expect(order).toMatchObject({
    model: 'nano-banana-2',
    input: { aspect_ratio: '16:9', resolution: '2K' },
  });
  expect(new Set(order.input.image_input).size).toBe(1);
  const taskIds = new Set(events.map(({ providerTaskId }) => providerTaskId));
  // Events before the order have no id, and after it they share one. A second id would mean a
  // second, paid task.
  expect([...taskIds]).toEqual([undefined, task.taskId]);
  const job = { providerTaskId: task.taskId, model: 'nano-banana-2' } as GenerationJob;
  expect(await kie.tasks![0]!.recover(job, apiKey)).toMatchObject({
    providerDetails: { taskId: task.taskId, endpoint: 'jobs', creditsConsumed: 12, costTime: 8 },
  });
});

test('a long upload is told as such, since nothing is ordered before its end', async () => {
  // The delay keeps the upload open long enough for a second status, so 'running' is told between
  // 'uploading' and 'submitting'.
  await sandbox.addFault(UPLOAD, { delayMs: 900 });
  const told: unknown[] = [];
  await generateKieImage({
    modelId: 'nano-banana-2',
    prompt: 'A boat',
    apiKey,
    imageBase64Array: [PICTURE],
    onStatus: ({ phase }) => told.push(phase),
  });
  expect(told.slice(0, 3)).toEqual(['uploading', 'running', 'submitting']);
});

test('a picture remembers who made it', async () => {
  const request = { modelId: 'kie-seedream-5-pro', apiKey, prompt: 'A boat' };
  const own = { ...request, imageBase64Array: [], variations: 1, onStatus() {} };
  const { providerTaskId, ...made } = await kie.images!.generate(own);
  expect(made).toMatchObject({
    providerGeneration: { providerId: 'kie', modelId: request.modelId, providerTaskId },
  });
});

test('a refusal with the status of a success is one; a lost answer may have cost', async () => {
  const order = { modelId: 'kie-seedream-5-pro', prompt: 'A boat', apiKey };
  // No HTTP status is set, so the 402 stands only in the body. The error must take its statusCode
  // from there and replace the key within the message.
  const refusal = { code: 402, msg: `Add credits for ${apiKey}` };
  await sandbox.addFault(CREATE, { answer: refusal });
  await expect(generateKieImage(order)).rejects.toMatchObject({
    message: 'Kie Seedream 5 Pro API error: Add credits for [redacted]',
    statusCode: 402,
  });
  // An unreadable answer leaves open whether the order was accepted, so it gets a code of its own
  // instead of passing for a refusal.
  await sandbox.addFault(CREATE, { nonsense: true });
  await expect(generateKieImage(order)).rejects.toMatchObject({ code: 'SERVICE_ANSWER_LOST' });
});

test('only Kie’s word on the task ends it', async () => {
  const order = { modelId: 'kie-kling-3.0', prompt: 'A boat', duration: 4, apiKey };
  // Neither a 500 without a task state nor a dropped connection says anything about the clip, so
  // reading goes on and the clip arrives. The 501 further down does end the task, because its data
  // carries the state FAILED.
  await sandbox.addFault(READ, { answer: { code: 500, msg: 'Busy' } });
  await sandbox.addFault(READ, { drop: true });
  expect(await generateKieVideo(order)).toMatchObject({ videoUrl: expect.stringMatching(/mp4$/) });
  await sandbox.addFault(READ, {
    answer: { code: 501, data: { state: 'FAILED', failMsg: 'Dark' } },
  });
  await expect(generateKieVideo(order)).rejects.toMatchObject({
    taskEnded: true,
    message: 'Kie Kling Video failed: Dark',
  });
});

test('a task without a result, and one that Kie no longer knows, end', async () => {
  // The same empty success is given for up to five reads, so looking again brings no result
  // either. Kie has called the task done, hence the error warns of a possible charge.
  const empty = { code: 200, data: { state: 'success', resultJson: '{}' } };
  await sandbox.addFault(READ, { answer: empty, times: 5 });
  const order = { modelId: 'kie-kling-3.0', prompt: 'A boat', duration: 4, apiKey };
  await expect(generateKieVideo(order)).rejects.toMatchObject({
    taskEnded: true,
    message: `Kie task completed but returned no result URLs. ${MAY_HAVE_BEEN_CHARGED}`,
  });
  await sandbox.addFault(READ, { answer: { code: 422, msg: 'recordInfo is null', data: null } });
  const look = getKieJobTaskRecord({ taskId: 'gone', apiKey });
  await expect(look).rejects.toSatisfy(saysNothingIsThere);
});

test('Veo is ordered and read at addresses of its own', async () => {
  const order = { modelId: 'kie-veo3', prompt: 'A boat', aspectRatio: '9:16', apiKey };
  const { taskId, videoUrl } = await generateKieVideo({ ...order, imageBase64: PICTURE });
  expect(videoUrl).toMatch(/mp4$/);
  const [{ order: sent } = {}] = await notesOf('POST /kie/api/v1/veo/generate');
  expect(sent).toMatchObject({
    model: 'veo3',
    generationType: 'FIRST_AND_LAST_FRAMES_2_VIDEO',
    aspect_ratio: '9:16',
    imageUrls: [expect.stringMatching(/\.jpg$/)],
  });
  // The model id chooses the address to read from. Blanks and capitals in it must not send a Veo
  // task to the address of the jobs.
  const ask = () => getKieJobTaskRecord({ taskId, modelId: ' KIE-VEO3 ', apiKey });
  expect(await ask()).toMatchObject({ status: 'success', resultUrls: [videoUrl] });
  // A failed clip can come with code 200; successFlag 3 tells of it. The record is returned with
  // status 'error' and not thrown.
  const answer = { code: 200, data: { successFlag: 3, errorMessage: 'Too dark' } };
  await sandbox.addFault('GET /kie/api/v1/veo/record-info', { answer });
  expect(await ask()).toMatchObject({ status: 'error', errorMessage: 'Too dark' });
});

test.each([
  ['kie-veo3-fast', 1, [200, 400, 'white']],
  ['kie-grok-imagine-video-1-5-preview', 2, [200, 400, 'white']],
  // A single picture decides the shape of the clip, so it gets a margin.
  ['kie-grok-imagine-video-1-5-preview', 1, [1280, 720, 'black']],
] as const)('a wide clip of %s with upright references (%d) shows them whole', async (...given) => {
  const [modelId, count, expected] = given;
  // Two colours make two different files, since equal ones would be uploaded only once. Both have
  // a red value of 255, so either counts as white below.
  const images = ['white', 'ivory'].slice(0, count).map(async (background) => {
    const upright = { ...create, width: 200, height: 400, background };
    return `data:image/png;base64,${(await sharp({ create: upright }).png().toBuffer()).toString('base64')}`;
  });
  const referenceImages = await Promise.all(images);
  const order = { modelId, prompt: 'A boat', aspectRatio: '16:9', duration: 8, apiKey };
  await generateKieVideo({ ...order, referenceImages });
  // A model orders at one of the two routes, so the joined list has its order in front whichever
  // route that was.
  const orders = [...(await notesOf(CREATE)), ...(await notesOf('POST /kie/api/v1/veo/generate'))];
  const { imageUrls, input = {} } = orders[0]!.order;
  const [address] = imageUrls ?? input.image_urls;
  const sent = sharp(await (await fetch(address)).arrayBuffer());
  const { data, info } = await sent.raw().toBuffer({ resolveWithObject: true });
  // data[0] is the red of the top left corner. A picture of 200 by 400 kept whole within 1280 by
  // 720 is at most 360 wide, so that corner can be black margin; without a margin it is the white
  // of the picture.
  expect([info.width, info.height, data[0]! > 200 ? 'white' : 'black']).toEqual(expected);
});

test('an upload is tried twice where it may help, and large ones go as files', async () => {
  const upload = (mediaBase64: string) => uploadBase64MediaToKie({ mediaBase64, apiKey });
  await sandbox.addFault(UPLOAD, { status: 503 });
  expect(await upload(PICTURE)).toMatch(/input_.+\.png$/);
  await sandbox.addFault(UPLOAD, { answer: { code: 400, msg: 'Broken file' } });
  await expect(upload(PICTURE)).rejects.toThrow('Failed to upload media to Kie: Broken file');
  // The 503 is tried again and makes two requests, while the 400 in the body is final and makes
  // one: three in all.
  expect(await notesOf(UPLOAD)).toHaveLength(3);
  // 9,000,000 bytes become 12,000,000 characters of base64. A file of this size takes the stream
  // route, where it counts as raw bytes again.
  const large = Buffer.alloc(9_000_000).toString('base64');
  expect(await upload(`data:video/mp4;base64,${large}`)).toMatch(/\.mp4$/);
  const [file] = await notesOf('POST /kie-files/api/file-stream-upload');
  expect(file).toMatchObject({ type: 'video/mp4', size: 9_000_000 });
});

test('an upload that is never answered costs nothing', async () => {
  // The real function is kept before the spy takes its place, or the mock would call itself. A
  // wait of 60,000 ms becomes 600, and rounding up keeps a short wait from becoming 0.
  const { timeout } = AbortSignal;
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(Math.ceil(ms / 100)));
  // Both tries have to stall. With a single stall the second try would succeed and the picture
  // would be ordered.
  await sandbox.addFault(UPLOAD, { stall: true, times: 2 });
  const order = { modelId: 'nano-banana-2', imageBase64Array: [PICTURE], apiKey };
  await expect(generateKieImage(order)).rejects.toThrow('nothing was ordered');
  expect(await sandbox.requests(CREATE)).toEqual([]);
});

// A resultUrls that is present wins even when it is empty, so url counts only without it. Empty
// addresses in a list are dropped.
test.each([
  [{ resultUrls: [], url: 'a' }, []],
  [{ url: 'a' }, ['a']],
  [{ data: { urls: ['a', '', 'b'] } }, ['a', 'b']],
])('in %o are %o', (result, urls) => {
  expect(extractKieResultUrls(result)).toEqual(urls);
});

// A number may come as text, and the credits also serve as the cost: '12.5' gives 12.5 for both.
// An unreadable creditsConsumed yields nothing and doesn't fall back to credits_consumed.
test.each([
  [
    { creditsConsumed: '12.5', costTime: 8 },
    { creditsConsumed: 12.5, costTime: 8, providerCost: 12.5 },
  ],
  [{ price: 3 }, { providerCost: 3 }],
  [{ creditsConsumed: 'abc', credits_consumed: 4 }, {}],
])('%o is a use of %o', (data, usage) => {
  expect(extractKieTaskUsage(data)).toEqual(usage);
});

const picture = (modelId: string, request: object = {}) =>
  toKieImageTask({ modelId, apiKey, ...request });
test('pictures are ordered from models that take what is given', () => {
  const imageBase64Array = ['a', 'b'];
  expect(picture('kie-gpt-image-2', { aspectRatio: 'Auto' })).toMatchObject({
    model: 'gpt-image-2-text-to-image',
    fields: { prompt: '', aspect_ratio: 'auto' },
  });
  // One given picture switches the model from text-to-image to image-to-image, and of two pictures
  // only the first is sent.
  expect(picture('kie-gpt-image-2', { imageBase64Array })).toMatchObject({
    model: 'gpt-image-2-image-to-image',
    fields: { input_urls: ['a'] },
  });
  expect(picture('kie-gpt-image-1-5', { aspectRatio: '16:9' }).fields.aspect_ratio).toBe('1:1');
  expect(picture('kie-nano-banana-2-lite').fields.image_urls).toEqual([]);
  // A missing shape becomes 16:9, but 'Auto' becomes 1:1, and so does 4:5. Only 3:4 passes as it
  // was given.
  const shapes = [undefined, 'Auto', '4:5', '3:4'].map(
    (aspectRatio) => picture('kie-seedream-5-pro', { aspectRatio }).fields.aspect_ratio,
  );
  expect(shapes).toEqual(['16:9', '1:1', '1:1', '3:4']);
  expect(() => picture('kie-grok-imagine-image-2-0', { imageBase64Array })).toThrow(
    'Kie Grok Imagine Image 2.0 supports text-to-image only.',
  );
});

const clip = (modelId: string, request: object) => toKieVideoTask({ modelId, apiKey, ...request });
// Values are fitted to the model instead of being refused: 45 seconds become 30, 2 become 4, and 7
// become '6', which also ends the reference clip at 6. Some models take the duration as text and
// others as a number. In the last row the motion reference is already among the three videos and
// must not count as a fourth, which would be refused.
test.each([
  ['kie-veo3-fast', { referenceImages: ['a'] }, { imageUrls: ['a'], aspect_ratio: '16:9' }],
  [
    'kie-kling-3.0',
    { duration: 10, generateAudio: false },
    { duration: '10', sound: false, aspect_ratio: '16:9' },
  ],
  ['kie-kling-3-turbo', { aspectRatio: '4:3' }, { aspect_ratio: '1:1', duration: '5' }],
  [
    'kie-kling-3.0-motion-control',
    { imageBase64: 'a', motionReferenceUrl: 'b', resolution: 'Auto' },
    { input_urls: ['a'], video_urls: ['b'], mode: '720p' },
  ],
  ['kie-wan-3-prime', { duration: 45 }, { duration: 30, aspect_ratio: 'adaptive', audio: true }],
  [
    'kie-minimax-h3',
    { imageBase64: 'a', referenceAudios: ['b'], duration: 2 },
    { reference_image_urls: ['a'], reference_audio_urls: ['b'], duration: 4 },
  ],
  [
    'kie-gemini-omni-video',
    { motionReferenceUrl: 'a', duration: 7 },
    { duration: '6', video_list: [{ url: 'a', start: 0, ends: 6 }] },
  ],
  ['kie-seedance-2-5', { aspectRatio: 'Auto' }, { aspect_ratio: 'adaptive', duration: 5 }],
  [
    'kie-seedance-2',
    { referenceVideos: ['a', 'b', 'c'], motionReferenceUrl: 'a' },
    { reference_video_urls: ['a', 'b', 'c'] },
  ],
])('%s with %o is told %o', (modelId, request, fields) => {
  expect(clip(modelId, request).fields).toMatchObject(fields);
});

const FRAME = { imageBase64: 'a' };
// toKieVideoTask throws while it builds the order, before anything is sent, so a combination that
// a model can't take is never paid for.
test.each([
  ['kie-veo3-fast', { lastFrameBase64: 'a' }, 'Kie Veo needs a first frame'],
  ['kie-kling-3.0-motion-control', FRAME, 'requires a motion reference video input'],
  ['kie-wan-3', { ...FRAME, referenceAudios: ['a'] }, 'cannot combine first/last frames'],
  ['kie-minimax-h3', { referenceAudios: ['a'] }, 'require an image or video reference'],
  ['kie-seedance-2-5', { lastFrameBase64: 'a' }, 'last frame requires a first frame'],
  ['kie-seedance-2', { referenceVideos: ['a', 'b', 'c', 'd'] }, 'at most 3 reference videos'],
  ['kie-happyhorse-image-to-video', {}, 'requires an image URL'],
  ['kie-nobody', {}, 'Unsupported Kie marketplace video model: kie-nobody'],
])('%s with %o costs nothing', (modelId, request, message) => {
  expect(() => clip(modelId, request)).toThrow(message);
});

test('the credits tell of a good key', async () => {
  expect(await readKieCredits(apiKey)).toBe(12345);
  // Here too the refusal stands in the body, and its code must reach the caller as statusCode.
  const answer = { code: 401, msg: 'Unauthorized' };
  await sandbox.addFault('GET /kie/api/v1/chat/credit', { answer });
  await expect(readKieCredits(apiKey)).rejects.toMatchObject({ statusCode: 401 });
});
