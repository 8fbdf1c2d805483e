import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  generateFalImage,
  generateFalVideo,
  getFalTaskRecord,
} from '../server/services/fal/index.ts';
import { createGenerationService } from '../server/services/generation/index.ts';
import type { ProviderStatusEvent } from '../server/services/provider-adapter.ts';
import { fal } from '../server/services/providers/fal.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { type ProviderSandbox, startProviderSandbox } from './provider-sandbox.ts';

const ANSWER_LOST = { code: 'SERVICE_ANSWER_LOST' };
const SUBMIT = 'POST /fal/queue/*endpoint';
const STATUS = 'GET /fal/queue/:owner/:app/requests/:id/status';
const RESULT = 'GET /fal/queue/:owner/:app/requests/:id';
const UPLOAD = 'PUT /files/:name';
const apiKey = 'sandbox-key-12345';

let sandbox: ProviderSandbox;

beforeAll(async () => {
  sandbox = await startProviderSandbox();
});
afterAll(() => sandbox.close());

beforeEach(async () => {
  for (const [name, value] of Object.entries(sandbox.settings)) vi.stubEnv(name, value);
  await sandbox.reset();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

/** In place of the time that an operation has. */
function breakOffAfter(milliseconds: number) {
  const { timeout } = AbortSignal;
  const soon = () => timeout.call(AbortSignal, milliseconds);
  vi.spyOn(AbortSignal, 'timeout').mockImplementationOnce(soon);
}

const dataUrl = (type: string, bytes: string | Buffer) =>
  `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;
const drawPng = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
const image = { modelId: 'fal-nano-banana-2', prompt: 'A fox', apiKey };

test('pictures are uploaded, edited and answered, and the task is known before the wait', async () => {
  const events: ProviderStatusEvent[] = [];
  const statusReads: number[] = [];
  const small = await drawPng(40, 30);
  const onStatus = (event: ProviderStatusEvent) => events.push(event);
  const realFetch = globalThis.fetch;
  vi.spyOn(globalThis, 'fetch').mockImplementation((address, init) => {
    if (String(address).includes('/status')) statusReads.push(events.length);
    return realFetch(address, init);
  });
  const result = await generateFalImage({
    ...{ ...image, onStatus, variations: 2 },
    imageBase64Array: [dataUrl('image/png', small), '', 'https://example.com/hill.png'],
  });

  const endpoint = 'fal-ai/nano-banana-2/edit';
  const task = { providerTaskId: result.taskId, providerTaskKind: endpoint };
  expect(statusReads[0]).toBe(1);
  expect(events[0]).toEqual({
    ...{ ...task, phase: 'running', label: 'Waiting on Fal', providerState: 'IN_QUEUE' },
    detail: 'Fal task accepted by provider',
  });
  expect(events.at(-1)).toMatchObject({
    ...{ ...task, phase: 'downloading', providerState: 'COMPLETED' },
    detail: 'Fal task finished. Fetching result',
  });
  expect(result).toMatchObject({ providerTaskKind: endpoint, videoUrl: result.resultUrls[0] });
  expect(result.resultUrls).toHaveLength(2);

  const [upload] = await sandbox.requests(UPLOAD);
  expect(upload?.notes).toMatchObject({
    ...{ type: 'image/jpeg', size: small.length, authorization: '' },
  });
  const submissions = await sandbox.requests(SUBMIT);
  expect(submissions.map(({ notes }) => notes.input.image_urls)).toEqual([
    [expect.stringContaining(`${sandbox.url}/files/`), 'https://example.com/hill.png'],
  ]);
});

test('a video to edit is uploaded once, though it is named twice', async () => {
  const clip = dataUrl('video/mp4', 'not a film');
  await sandbox.misbehave(SUBMIT, { status: 422, message: 'Not a film' });
  const edit = generateFalVideo({
    ...{ modelId: 'fal-gemini-omni-video', prompt: 'Make it rain', apiKey },
    ...{ motionReferenceBase64: clip, referenceVideos: [clip] },
  });
  await expect(edit).rejects.toMatchObject({
    ...{ message: 'Not a film', statusCode: 422, providerError: { detail: 'Not a film' } },
  });
  expect(await sandbox.requests(UPLOAD)).toHaveLength(1);
});

test('a large video is uploaded in parts', async () => {
  const size = 91 * 1024 * 1024;
  await sandbox.misbehave(SUBMIT, { status: 422, message: 'Too long' });
  const extension = generateFalVideo({
    ...{ modelId: 'fal-flux-3-video', prompt: 'Go on', apiKey },
    motionReferenceBase64: dataUrl('video/mp4', Buffer.alloc(size, 7)),
  });
  await expect(extension).rejects.toThrow('Too long');
  const [upload] = await sandbox.requests('POST /files/:name/complete');
  expect(upload?.notes.size).toBe(size);
});

test('a draft is enhanced without any upload', async () => {
  const draft = await generateFalVideo({
    ...{ modelId: 'fal-flux-3-video-draft', prompt: 'A fox', duration: 5, apiKey },
  });
  expect(draft.draftId).toContain('/files/draft-');
  await sandbox.misbehave(STATUS, { answer: { status: 'COMPLETED' } });
  await sandbox.misbehave(RESULT, { answer: { video: { url: 'film' } } });
  await generateFalVideo({
    ...{ modelId: 'fal-flux-3-video', prompt: 'A fox', apiKey, draftId: draft.draftId },
    imageBase64: dataUrl('image/png', await drawPng(8, 8)),
  });
  expect(await sandbox.requests(UPLOAD)).toHaveLength(0);
  const [, enhanced] = await sandbox.requests(SUBMIT);
  expect(enhanced?.notes).toEqual({
    endpoint: 'blackforestlabs/flux-3/draft-enhance',
    input: { draft_cache_url: draft.draftId },
  });
});

test.each([
  [{ drop: true }, ANSWER_LOST],
  [{ cut: true }, ANSWER_LOST],
  [
    { status: 503, message: 'Busy' },
    { message: 'Busy', statusCode: 503 },
  ],
  [
    { status: 500, nonsense: true },
    { message: 'Fal queue submit failed: HTTP 500', statusCode: 500, providerError: {} },
  ],
  [
    { answer: { ok: true } },
    { message: expect.stringContaining('without returning a request id') },
  ],
])('a submission that meets %o is not repeated', async (fault, error) => {
  await sandbox.misbehave(SUBMIT, fault);
  await expect(generateFalImage(image)).rejects.toMatchObject(error);
  expect(await sandbox.requests(SUBMIT)).toHaveLength(1);
});

test('a slow submission, a dropped status read and the page of a proxy are waited out', async () => {
  await sandbox.misbehave(SUBMIT, { delayMs: 1500 });
  await sandbox.misbehave(STATUS, { drop: true });
  await sandbox.misbehave(RESULT, { nonsense: true });
  expect((await generateFalImage(image)).resultUrls).toHaveLength(1);
  expect(await sandbox.requests(SUBMIT)).toHaveLength(1);
});

test.each([
  [RESULT, { answer: { seed: 1 } }, { message: /^Fal .+ completed without a result URL$/ }],
  [
    RESULT,
    { status: 500, answer: { detail: [{ type: 'downstream_service_error', msg: 'No GPU' }] } },
    { message: /^Fal task failed: No GPU$/, statusCode: 500, cause: { status: 500 } },
  ],
  [
    RESULT,
    { status: 422, answer: { detail: [{ loc: ['body'], msg: 'Flagged by a content checker' }] } },
    { message: /^Fal task failed: Flagged by a content checker$/, statusCode: 422 },
  ],
  [STATUS, { status: 404, message: 'Gone' }, { message: /^Not Found$/, status: 404 }],
])('%s answering %o ends the wait', async (route, fault, { message, ...fields }) => {
  await sandbox.misbehave(route, fault);
  const failure = await generateFalImage(image).catch((error) => error);
  expect(failure.message).toMatch(message);
  expect(failure).toMatchObject(fields);
  expect(await sandbox.requests(SUBMIT)).toHaveLength(1);
});

test('a wait that takes too long ends, and the task goes on', async () => {
  breakOffAfter(800);
  await sandbox.misbehave(STATUS, { stall: true });
  const events: ProviderStatusEvent[] = [];
  const generation = generateFalImage({ ...image, onStatus: (event) => events.push(event) });
  await expect(generation).rejects.toThrow('Waiting for Fal timed out');
  const { providerTaskId = '', providerTaskKind = '' } = events[0]!;
  const task = { requestId: providerTaskId, modelId: providerTaskKind, apiKey };
  await vi.waitFor(
    async () => expect(await getFalTaskRecord(task)).toMatchObject({ status: 'success' }),
    { timeout: 10_000 },
  );
  expect(await sandbox.requests('PUT /fal/queue/:owner/:app/requests/:id/cancel')).toHaveLength(0);
});

test('a request that breaks off is paid once, and its picture comes to the library', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { call, jobs, files } = createGenerationBench();
  const { generateImageHandler, generationStatusHandler } = createGenerationService({ jobs });
  breakOffAfter(800);
  await sandbox.misbehave(STATUS, { stall: true });
  const node = { workflowId: 'w', nodeId: 'n' };
  const request = {
    body: { ...node, jobId: 'job', imageModel: 'fal-muse-image', prompt: 'A fox' },
  };
  expect(await call(generateImageHandler, request)).toMatchObject({
    ...{ status: 202, body: { status: 'pending', phase: 'reconnecting' } },
  });
  const [submission] = await sandbox.requests(SUBMIT);
  expect(jobs.getGenerationJob('job')).toMatchObject({
    ...{ status: 'running', providerTaskKind: submission?.notes.endpoint },
  });
  await vi.waitFor(
    async () =>
      expect(
        await call(generationStatusHandler, {
          params: { nodeId: 'n' },
          query: { workflowId: 'w' },
        }),
      ).toMatchObject({ body: { status: 'success' } }),
    { timeout: 10_000, interval: 200 },
  );
  expect(await call(generateImageHandler, request)).toMatchObject({ status: 200 });
  expect(files('images').filter((name) => name.endsWith('.png'))).toHaveLength(1);
  expect(await sandbox.requests(SUBMIT)).toHaveLength(1);
});

const task = { modelId: 'fal-ai/nano-banana-2/edit', requestId: 'task', apiKey };

test.each([
  [{ status: 'in_progress' }, { status: 'pending', providerState: 'IN_PROGRESS' }],
  [{ request_id: 'task' }, { status: 'pending', providerState: 'RUNNING' }],
  [{ status: 'CANCELED' }, { status: 'error', errorMessage: 'Fal task failed' }],
  [
    { status: 'FAILED', error: 'No GPU' },
    { status: 'error', errorMessage: 'No GPU' },
  ],
])('a task whose state is %o', async (answer, record) => {
  await sandbox.misbehave(STATUS, { answer });
  expect(await getFalTaskRecord(task)).toMatchObject(record);
});

test.each([
  [
    { answer: { video: { url: 'a' }, videos: ['a', { url: 'b' }], draft_cache: 'd' } },
    { status: 'success', providerState: 'COMPLETED', resultUrls: ['a', 'b'], draftId: 'd' },
  ],
  [
    { status: 422, answer: { detail: 'Flagged by a content checker' } },
    { status: 'error', providerState: 'FAILED', errorMessage: 'Flagged by a content checker' },
  ],
])('a finished task whose result is %o', async (fault, record) => {
  await sandbox.misbehave(STATUS, { answer: { status: 'COMPLETED' } });
  await sandbox.misbehave(RESULT, fault);
  expect(await getFalTaskRecord(task)).toMatchObject(record);
});

test('a task that cannot be read is no failed task', async () => {
  await sandbox.misbehave(STATUS, { answer: { status: 'COMPLETED' } });
  await sandbox.misbehave(RESULT, { answer: { images: [] } });
  await expect(getFalTaskRecord(task)).rejects.toThrow('Fal task completed without a result URL');
  await expect(getFalTaskRecord(task)).rejects.toMatchObject({ status: 404 });
  await expect(getFalTaskRecord({ ...task, modelId: '' })).rejects.toThrow(
    'Fal task recovery requires modelId and requestId',
  );
});

test('what cannot work is refused before anything is sent', async () => {
  const refusals = [
    [{ ...image, apiKey: '' }, 'Fal API key not configured. Add FAL_API_KEY to .env'],
    [{ ...image, modelId: 'fal-dall-e' }, 'Unsupported Fal image model: fal-dall-e'],
    [{ ...image, modelId: ' ' }, 'Unsupported Fal image model: (empty)'],
  ] as const;
  const imageBase64Array = [dataUrl('image/png', await drawPng(8, 8))];
  for (const [request, message] of refusals) {
    await expect(generateFalImage({ ...request, imageBase64Array })).rejects.toThrow(message);
  }
  expect(await sandbox.requests()).toEqual([]);
});

test('a key is checked with the service', async () => {
  await fal.checkKeys({ FAL_API_KEY: apiKey });
  await sandbox.misbehave('GET /fal/api/v1/models', { status: 401 });
  await expect(fal.checkKeys({ FAL_API_KEY: apiKey })).rejects.toThrow('Invalid Fal AI key');
  await sandbox.misbehave('GET /fal/api/v1/models', { status: 500, message: 'Out of order' });
  await expect(fal.checkKeys({ FAL_API_KEY: apiKey })).rejects.toThrow('Out of order');
  await expect(fal.checkKeys({ FAL_API_KEY: ' ' })).rejects.toThrow('Missing Fal AI key');
});
