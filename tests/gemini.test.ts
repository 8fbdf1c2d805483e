import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import {
  generateGeminiImageWithMetadata,
  generateGeminiOmniVideo,
  generateVeoVideo,
  getGeminiOmniInteractionRecord,
  getGoogleVeoOperationRecord,
} from '../server/services/gemini/index.ts';
import { isPassingFailure } from '../server/services/generation/failures.ts';
import { createGenerationService } from '../server/services/generation/index.ts';
import type { ProviderStatusEvent } from '../server/services/provider-adapter.ts';
import { google } from '../server/services/providers/google.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { type ProviderSandbox, startProviderSandbox } from './provider-sandbox.ts';

/** Nobody has to wait between two looks at a task. */
vi.mock('node:timers/promises', async (importOriginal) => {
  const timers = await importOriginal<typeof import('node:timers/promises')>();
  const setTimeout: typeof timers.setTimeout = (ms, ...rest) =>
    timers.setTimeout(Math.min(ms ?? 0, 20), ...rest);
  return { ...timers, setTimeout };
});

const ANSWER_LOST = { code: 'SERVICE_ANSWER_LOST' };
const INTERACT = 'POST /gemini/v1beta/interactions';
const INTERACTION = 'GET /gemini/v1beta/interactions/:id';
const FILE = 'GET /gemini/v1beta/files/:name';
const UPLOAD = 'POST /gemini/uploads/:id';
const PREDICT = 'POST /gemini/v1beta/models/:method';
const OPERATION = 'GET /gemini/v1beta/models/:model/operations/:id';
const apiKey = 'sandbox-key-12345';

let sandbox: ProviderSandbox;
let logged: string;
let events: ProviderStatusEvent[];
const onStatus = (event: ProviderStatusEvent) => events.push(event);

beforeAll(async () => {
  sandbox = await startProviderSandbox();
});
afterAll(() => sandbox.close());

beforeEach(async () => {
  for (const [name, value] of Object.entries(sandbox.settings)) vi.stubEnv(name, value);
  await sandbox.reset();
  [logged, events] = ['', []];
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((...parts) => {
      logged += `${parts.map((part) => part?.stack ?? JSON.stringify(part)).join(' ')}\n`;
    });
  }
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  expect(logged).not.toContain(apiKey);
});

const dataUrl = (type: string, bytes: Buffer) => `data:${type};base64,${bytes.toString('base64')}`;
const picture = async (width = 64, height = 36) => {
  const create = { width, height, channels: 3 as const, background: 'teal' };
  return dataUrl('image/png', await sharp({ create }).png().toBuffer());
};
const isClip = (bytes: Buffer) => bytes.subarray(4, 8).toString() === 'ftyp';

test('a picture is drawn, and drawn on from its interaction', async () => {
  const image = { prompt: 'A fox', apiKey, modelId: 'gemini-flash', resolution: '512' };
  const first = await generateGeminiImageWithMetadata({ ...image, aspectRatio: '16:9' });
  expect(await sharp(first.imageBuffer).metadata()).toMatchObject({ format: 'jpeg', width: 682 });
  const previousInteractionId = first.interactionId;
  await generateGeminiImageWithMetadata({ ...image, previousInteractionId });
  const [, second] = await sandbox.requests(INTERACT);
  expect(second?.notes.body).toMatchObject({ previous_interaction_id: previousInteractionId });
});

test('a video is made, extended as an uploaded file and edited without one', async () => {
  const request = { prompt: 'A fox', apiKey, resolution: '360p', duration: 3, onStatus };
  const made = await generateGeminiOmniVideo({ ...request, imageBase64: await picture() });
  expect(isClip(made.videoBuffer)).toBe(true);
  expect(made.providerGeneration).toMatchObject({
    ...{ providerId: 'google', apiModelId: 'gemini-omni-1.1-flash', statefulEditable: true },
    ...{ interactionId: made.interactionId, providerTaskKind: 'interactions' },
  });
  expect(events.map(({ phase, detail }) => [phase, detail])).toEqual([
    ['submitting', 'Creating image to video interaction'],
    ['downloading', 'Gemini Omni interaction created. Fetching video file'],
    ['running', 'File state: PROCESSING'],
    ['downloading', 'Gemini Omni finished. Fetching video file'],
  ]);
  expect(events[1]).toMatchObject({ providerTaskId: made.interactionId });

  events = [];
  const motionReferenceUrl = dataUrl('video/mp4', made.videoBuffer);
  await generateGeminiOmniVideo({ ...request, motionReferenceUrl });
  expect(events.slice(0, 2)).toMatchObject([
    { phase: 'uploading', label: 'Uploading source video' },
    { phase: 'submitting', detail: 'Creating extend interaction' },
  ]);
  expect((await sandbox.requests(UPLOAD)).map(({ notes }) => notes.size)).toEqual([
    made.videoBuffer.length,
  ]);

  await generateGeminiOmniVideo({
    ...{ ...request, prompt: 'Rain', videoMode: 'video-edit' },
    motionReferenceUrl: '/library/videos/fox.mp4',
    sourceVideoProviderGeneration: made.providerGeneration,
  });
  expect(await sandbox.requests(UPLOAD)).toHaveLength(1);
  const bodies = (await sandbox.requests(INTERACT)).map(({ notes }) => notes.body);
  const uri = expect.stringContaining(`${sandbox.url}/gemini/v1beta/files/`);
  expect(bodies[1]).toMatchObject({
    input: [{ type: 'video', mime_type: 'video/mp4', uri }, { type: 'text' }],
    generation_config: { video_config: { task: 'extend' } },
  });
  expect(bodies[2]).toEqual({
    ...{ model: 'gemini-omni-1.1-flash', previous_interaction_id: made.interactionId },
    input: [{ type: 'text', text: 'Rain' }],
    response_format: { type: 'video', delivery: 'uri', resolution: '360p' },
  });
}, 60_000);

test('Veo makes a video, whose operation is known before the first wait', async () => {
  const { settings } = createGenerationBench();
  const video = { prompt: 'A fox', apiKey, resolution: '512p', duration: 4, onStatus };
  const debug = { debugImagesDir: settings.IMAGES_DIR, debugNodeId: '../n' };
  const { videoBuffer, operationName } = await generateVeoVideo({
    ...{ ...video, ...debug, modelId: 'veo-3.1-lite', imageBase64: await picture(50, 50) },
  });
  expect(isClip(videoBuffer)).toBe(true);
  const sent = readFileSync(join(settings.IMAGES_DIR, 'veo_debug____n_first.jpg'));
  expect(await sharp(sent).metadata()).toMatchObject({ width: 910, height: 512 });
  expect(events.slice(0, 4)).toEqual([
    {
      ...{ phase: 'submitting', label: 'Submitting to Google Veo' },
      detail: 'Creating provider task',
    },
    ...[
      'Veo operation accepted by provider',
      'Provider task is running',
      'Still running after 10s',
    ].map((detail) => ({
      ...{ phase: 'running', label: 'Waiting on Google Veo', detail },
      ...{ providerTaskId: operationName, providerState: 'running' },
    })),
  ]);
  expect((await sandbox.requests(PREDICT)).map(({ notes }) => notes)).toMatchObject([
    {
      ...{ model: 'veo-3.1-lite-generate-preview', pictures: 1 },
      parameters: { sampleCount: 1, durationSeconds: 4, resolution: '512p', aspectRatio: '16:9' },
    },
  ]);
});

test.each([
  [
    { duration: 4, frames: 2, references: 0 },
    { pictures: 2, parameters: { durationSeconds: 8 } },
  ],
  [
    { duration: 4, frames: 2, references: 5 },
    { pictures: 3, parameters: { durationSeconds: 8 } },
  ],
  [
    { duration: 6, frames: 0, references: 0 },
    { pictures: 0, parameters: { durationSeconds: 6 } },
  ],
])('Veo is sent %o as %o', async ({ duration, frames, references }, notes) => {
  const [imageBase64] = Array(frames).fill(await picture());
  await sandbox.misbehave(OPERATION, { answer: { done: true, response: {} } });
  const answer = generateVeoVideo({
    ...{ prompt: 'A fox', apiKey, duration, resolution: '1080P', aspectRatio: '1:1', imageBase64 },
    lastFrameBase64: await picture(),
    referenceImages: Array(references).fill(await picture()),
  });
  await expect(answer).rejects.toThrow('No video generated by Veo');
  const [submission] = await sandbox.requests(PREDICT);
  expect(submission?.notes).toMatchObject({
    ...notes,
    parameters: { ...notes.parameters, resolution: '720p', aspectRatio: '16:9' },
  });
});

const video = { prompt: 'A fox', apiKey, onStatus };
const submissions = {
  image: () => generateGeminiImageWithMetadata({ prompt: 'A fox', apiKey }),
  omni: () => generateGeminiOmniVideo({ ...video, resolution: '360p', duration: 3 }),
  veo: () => generateVeoVideo({ ...video, resolution: '512p', duration: 4 }),
};
const refused = { error: { code: 503, message: 'Overloaded', status: 'UNAVAILABLE' } };

test.each([
  ['image', INTERACT, { drop: true }, ANSWER_LOST],
  [
    'image',
    INTERACT,
    { status: 503, message: 'Overloaded' },
    {
      message: 'Gemini Interactions request failed: 503',
      ...{ providerError: refused, requestSummary: { modelId: 'gemini-pro' } },
    },
  ],
  ['omni', INTERACT, { cut: true }, ANSWER_LOST],
  [
    'omni',
    INTERACT,
    { status: 500, nonsense: true },
    { providerError: { text: expect.stringContaining('Bad gateway') } },
  ],
  ['veo', PREDICT, { drop: true }, { message: expect.stringContaining('may have been charged') }],
  [
    'veo',
    PREDICT,
    { status: 503, message: 'Overloaded' },
    {
      message: 'Veo generation request failed: Overloaded',
      ...{ providerError: refused.error, requestSummary: { mappedDuration: 4 } },
    },
  ],
] as const)(
  'a submission (%s, %s) that meets %o is not repeated',
  async (kind, route, fault, error) => {
    await sandbox.misbehave(route, fault);
    await expect(submissions[kind]()).rejects.toMatchObject(error);
    expect(await sandbox.requests(route)).toHaveLength(1);
  },
);

test('an answer before its video is left to recovery, a refusal is not', async () => {
  const message = 'Gemini Omni response did not include video data or a video URI';
  await sandbox.misbehave(INTERACT, { answer: { id: 'v1_a', status: 'in_progress' } });
  const early = await submissions.omni().catch((error) => error);
  expect([early.message, isPassingFailure(early)]).toEqual([message, true]);
  expect(events.at(-1)).toMatchObject({ providerTaskId: 'v1_a', providerState: 'in_progress' });
  const error = { message: 'Unsafe prompt' };
  await sandbox.misbehave(INTERACT, { answer: { id: 'v1_b', status: 'failed', error } });
  const failed = await submissions.omni().catch((error) => error);
  expect([failed.providerError, isPassingFailure(failed)]).toEqual([error, false]);
});

test.each([
  [
    { error: { message: 'Bad prompt', status: 'INVALID_ARGUMENT' } },
    'Veo generation failed: Bad prompt',
  ],
  [
    { response: { generateVideoResponse: { raiMediaFilteredCount: 1 } } },
    'Veo output filtered by safety policy: Unknown safety filtering reason',
  ],
  [
    { response: { raiMediaFilteredCount: 1, raiMediaFilteredReasons: ['Faces', 'Names'] } },
    'Veo output filtered by safety policy: Faces, Names',
  ],
  [{ response: { generatedVideos: [{ video: {} }] } }, 'No video data in response'],
])('an operation that ends with %o fails', async (end, message) => {
  await sandbox.misbehave(PREDICT, { answer: { name: 'operations/a', done: true, ...end } });
  await expect(submissions.veo()).rejects.toMatchObject({ message, requestSummary: {} });
});

const bytes = Buffer.from('film');
const data = bytes.toString('base64');

test.each([
  [{ status: 'queued' }, { status: 'pending', providerState: 'queued' }],
  [{ status: 'cancelled' }, { status: 'error', errorMessage: 'Gemini Omni interaction cancelled' }],
  [
    { status: 'failed', error: 'Too long' },
    { status: 'error', errorMessage: 'Too long' },
  ],
  [
    { id: 'v1_a' },
    {
      ...{ status: 'error', providerState: 'completed' },
      errorMessage: 'Gemini Omni interaction completed without video media',
    },
  ],
  [{ status: 'incomplete' }, { status: 'pending', providerState: 'incomplete' }],
  [{ outputVideo: { data } }, { status: 'success', videoBuffer: bytes }],
  [{ steps: [{}, { content: [{ mimeType: 'video/mp4', data }] }] }, { status: 'success' }],
])('an interaction %o is read as %o', async (answer, record) => {
  await sandbox.misbehave(INTERACTION, { answer });
  const read = await getGeminiOmniInteractionRecord({ interactionId: 'v1_a', apiKey });
  expect(read).toMatchObject({ ...record, raw: answer });
});

test('the picture of an interaction is read as well', async () => {
  const content = [{ type: 'image', mime_type: 'image/jpeg', data }];
  await sandbox.misbehave(INTERACTION, { answer: { steps: [{ content }] } });
  const interaction = { interactionId: 'v1_a', apiKey, mediaType: 'image' } as const;
  expect(await getGeminiOmniInteractionRecord(interaction)).toMatchObject({
    status: 'success',
    imageBuffer: bytes,
  });
});

test.each([
  [{ name: 'a' }, { status: 'pending', providerState: 'running' }],
  [
    { done: true, error: { status: 'INVALID_ARGUMENT' } },
    {
      ...{ status: 'error', providerState: 'INVALID_ARGUMENT' },
      errorMessage: 'INVALID_ARGUMENT',
    },
  ],
  [
    { done: true, response: { raiMediaFilteredCount: 1 } },
    { errorMessage: 'Google Veo operation completed without generated video media' },
  ],
  [
    { done: true, response: { generated_videos: [{ video_bytes: data }] } },
    { status: 'success', providerState: 'completed', videoBuffer: bytes },
  ],
  [
    {
      done: true,
      response: {
        generateVideoResponse: { generated_samples: [{ video: { encodedVideo: data } }] },
      },
    },
    { status: 'success', videoBuffer: bytes },
  ],
])('an operation %o is read as %o', async (answer, record) => {
  await sandbox.misbehave(OPERATION, { answer });
  const operationName = '/models/veo/operations/a';
  const read = await getGoogleVeoOperationRecord({ operationName, apiKey });
  expect(read).toMatchObject({ ...record, raw: answer });
});

test('what cannot be asked or is refused says nothing about a task', async () => {
  const interaction = { interactionId: 'v1_unknown', apiKey };
  await expect(getGeminiOmniInteractionRecord(interaction)).rejects.toMatchObject({
    message: 'Gemini interaction retrieval failed: 404',
    requestSummary: { interactionId: 'v1_unknown' },
  });
  await expect(getGoogleVeoOperationRecord({ operationName: 'a', apiKey: '' })).rejects.toThrow(
    'Google Veo recovery requires GEMINI_API_KEY',
  );
});

test('an upload is waited for, and a file that stays in preparation ends the wait', async () => {
  const motionReferenceUrl = dataUrl('video/mp4', bytes);
  const extend = { prompt: '', apiKey, motionReferenceUrl, onStatus };
  const file = { name: 'files/a', state: { name: 'PROCESSING' } };
  await sandbox.misbehave(UPLOAD, { answer: { file } });
  await sandbox.misbehave(FILE, { answer: { name: 'files/a' }, times: 121 });
  await expect(generateGeminiOmniVideo(extend)).rejects.toThrow(
    'Timed out waiting for Google video upload to become ACTIVE',
  );
  expect(await sandbox.requests(FILE)).toHaveLength(121);
  expect(events.at(-1)).toMatchObject({ detail: 'File processing poll 121' });

  await sandbox.misbehave(UPLOAD, { answer: { file } });
  await sandbox.misbehave(FILE, { answer: { ...file, state: 'FAILED' } });
  await expect(generateGeminiOmniVideo(extend)).rejects.toMatchObject({
    message: 'Gemini Files API processing failed for Google video upload',
    requestSummary: { fileName: 'files/a', label: 'Google video upload' },
  });
  expect(await sandbox.requests(INTERACT)).toHaveLength(0);
});

test('a video whose request breaks off is paid once, and comes to the library', async () => {
  const { call, jobs, settings, files } = createGenerationBench();
  const service = createGenerationService({ jobs, providers: [google] });
  settings.GEMINI_API_KEY = apiKey;
  await sandbox.misbehave(OPERATION, { status: 503 });
  const node = { workflowId: 'w', nodeId: 'n', jobId: 'job' };
  const body = { ...node, videoModel: 'veo-3.1', prompt: 'A fox', resolution: '512p', duration: 4 };
  expect(await call(service.generateVideoHandler, { body })).toMatchObject({
    ...{ status: 202, body: { status: 'pending', phase: 'reconnecting' } },
  });
  await vi.waitFor(
    async () => {
      const request = { params: { nodeId: 'n' }, query: { workflowId: 'w' } };
      const { body } = await call(service.generationStatusHandler, request);
      expect(body).toMatchObject({ status: 'success' });
    },
    { timeout: 15_000, interval: 200 },
  );
  expect(files('videos').filter((name) => name.endsWith('.mp4'))).toHaveLength(1);
  expect(await call(service.generateVideoHandler, { body })).toMatchObject({ status: 200 });
  expect(await sandbox.requests(PREDICT)).toHaveLength(1);
});

test('"Auto" follows the input picture, and the answer tells how to go on', async () => {
  const { call, jobs, settings } = createGenerationBench();
  const { generateImageHandler } = createGenerationService({ jobs, providers: [google] });
  settings.GEMINI_API_KEY = apiKey;
  const image = { prompt: 'A fox', imageBase64: await picture(400, 100), aspectRatio: 'Auto' };
  for (const imageModel of ['gemini-flash', 'gemini-pro']) {
    const answer = await call(generateImageHandler, { body: { ...image, imageModel } });
    expect(answer.body).toMatchObject({
      resultUrl: expect.stringMatching(/\.jpg$/),
      providerGeneration: {
        ...{ providerId: 'google', modelId: imageModel, statefulEditable: true },
        interactionId: expect.stringMatching(/^v1_/),
      },
    });
  }
  const formats = (await sandbox.requests(INTERACT)).map(
    ({ notes }) => notes.body?.response_format,
  );
  expect(formats).toMatchObject([{ aspect_ratio: '4:1' }, { aspect_ratio: '21:9' }]);
  const refusal = { prompt: 'A fox', imageModel: 'gemini-flash-lite', webSearch: true };
  expect(await call(generateImageHandler, { body: refusal })).toMatchObject({ status: 400 });
});

test('a key is checked with Google', async () => {
  const models = 'GET /gemini/v1/models';
  await google.checkKeys({ GEMINI_API_KEY: apiKey });
  await sandbox.misbehave(models, { status: 400, message: 'API key not valid.' });
  await expect(google.checkKeys({ GEMINI_API_KEY: apiKey })).rejects.toThrow('API key not valid.');
  await sandbox.misbehave(models, { nonsense: true, status: 502 });
  await expect(google.checkKeys({ GEMINI_API_KEY: apiKey })).rejects.toThrow(
    'Google API error: HTTP 502',
  );
  await expect(google.checkKeys({ GEMINI_API_KEY: ' ' })).rejects.toThrow('Missing Google API key');
});
