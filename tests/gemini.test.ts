import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  generateGeminiImageWithMetadata,
  generateGeminiOmniVideo,
  generateVeoVideo,
  getGeminiOmniInteractionRecord,
  getGoogleVeoOperationRecord,
} from '../server/services/gemini/index.ts';
import { google } from '../server/services/gemini/provider.ts';
import { createGenerationService } from '../server/services/generation/index.ts';
import { fetchResult } from '../server/services/providers/fetch-result.ts';
import type {
  GeneratedMedia,
  ProviderStatusEvent,
} from '../server/services/providers/provider-adapter.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { hasTaskEnded } from '../shared/services/follow-task.ts';
import { keepLog } from './kit/kept-log.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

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

const sandbox = await shareProviderSandbox();
const readLog = keepLog();
let events: ProviderStatusEvent[];
const onStatus = (event: ProviderStatusEvent) => events.push(event);

beforeEach(() => {
  events = [];
});
afterEach(() => expect(readLog()).not.toContain(apiKey));

const dataUrl = (type: string, bytes: Buffer) => `data:${type};base64,${bytes.toString('base64')}`;
const picture = async (width = 64, height = 36) => {
  const create = { width, height, channels: 3 as const, background: 'teal' };
  return dataUrl('image/png', await sharp({ create }).png().toBuffer());
};
/** As it lies in the library. */
async function fetched(media: GeneratedMedia) {
  const { settings } = createGenerationBench();
  return readFileSync((await fetchResult('video', settings.VIDEOS_DIR, media, 'Google')).path);
}
const isClip = (bytes: Buffer) => bytes.subarray(4, 8).toString() === 'ftyp';

test('a picture is drawn, and drawn on from its interaction', async () => {
  const image = { prompt: 'A fox', apiKey, modelId: 'gemini-flash', resolution: '512' };
  const { media, interactionId } = await generateGeminiImageWithMetadata({
    ...image,
    aspectRatio: '16:9',
  });
  const bytes = 'bytes' in media ? media.bytes : undefined;
  expect(await sharp(bytes).metadata()).toMatchObject({ format: 'jpeg', width: 682 });
  const parent = { ...image, imageBase64Array: [await picture()] };
  await generateGeminiImageWithMetadata({ ...parent, previousInteractionId: interactionId });
  await generateGeminiImageWithMetadata({ ...parent, previousInteractionId: 'v1_forgotten' });
  const orders = (await sandbox.requests(INTERACT)).map(({ status, notes }) => [
    status,
    notes.body.previous_interaction_id,
  ]);
  expect(orders).toEqual([
    [200, undefined],
    [200, interactionId],
    [404, 'v1_forgotten'],
    [200, undefined],
  ]);

  // Without the parent's picture, this would be another one.
  const alone = { ...image, previousInteractionId: 'v1_forgotten' };
  await expect(generateGeminiImageWithMetadata(alone)).rejects.toThrow('failed: 404');
});

test('a video is made, and extended and edited without sending it again', async () => {
  const request = { prompt: 'A fox', apiKey, resolution: '360p', duration: 3, onStatus };
  const made = await generateGeminiOmniVideo({ ...request, imageBase64: await picture() });
  const clip = await fetched(made.media);
  expect(isClip(clip)).toBe(true);
  expect(made.providerGeneration).toMatchObject({
    providerId: 'google',
    apiModelId: 'gemini-omni-1.1-flash',
    statefulEditable: true,
    interactionId: made.interactionId,
    providerTaskKind: 'interactions',
  });
  expect(events.map(({ phase, detail }) => [phase, detail])).toEqual([
    ['submitting', 'Creating image to video interaction'],
    ['downloading', 'Gemini Omni interaction created. Fetching video file'],
    ['running', 'File state: PROCESSING'],
    ['downloading', 'Gemini Omni finished. Fetching video file'],
  ]);
  expect(events[1]).toMatchObject({ providerTaskId: made.interactionId });

  const source = {
    motionReferenceUrl: dataUrl('video/mp4', clip),
    sourceVideoProviderGeneration: made.providerGeneration,
  };
  await generateGeminiOmniVideo({ ...request, ...source, videoMode: 'extend' });
  const edit = { ...request, ...source, prompt: 'Rain', videoMode: 'video-edit' } as const;
  await generateGeminiOmniVideo(edit);
  expect(await sandbox.requests(UPLOAD)).toHaveLength(0);

  events = [];
  const forgotten = { ...made.providerGeneration, interactionId: 'v1_forgotten' };
  await generateGeminiOmniVideo({ ...edit, sourceVideoProviderGeneration: forgotten });
  expect(events.slice(0, 2)).toMatchObject([
    { phase: 'submitting', detail: 'Creating edit interaction' },
    { phase: 'uploading', label: 'Uploading source video' },
  ]);
  expect((await sandbox.requests(UPLOAD)).map(({ notes }) => notes.size)).toEqual([clip.length]);

  const [, extended, edited, refused, sentAgain] = (await sandbox.requests(INTERACT)).map(
    ({ notes }) => notes.body,
  );
  const model = 'gemini-omni-1.1-flash';
  const format = { type: 'video', delivery: 'uri', resolution: '360p' };
  const told = { model, input: [{ type: 'text', text: 'Rain' }], response_format: format };
  expect(extended).toEqual({
    model,
    input: [{ type: 'text', text: 'Extend the video after its last frame. A fox' }],
    previous_interaction_id: made.interactionId,
    response_format: { ...format, duration: '3s' },
  });
  expect(edited).toEqual({ ...told, previous_interaction_id: made.interactionId });
  expect(refused).toEqual({ ...told, previous_interaction_id: 'v1_forgotten' });
  const uri = expect.stringContaining(`${sandbox.url}/gemini/v1beta/files/`);
  expect(sentAgain).toEqual({
    ...told,
    input: [
      { type: 'video', mime_type: 'video/mp4', uri },
      { type: 'text', text: 'Rain' },
    ],
    generation_config: { video_config: { task: 'edit' } },
  });
});

test('no more of a reference is sent than Google takes, or nothing is ordered', async () => {
  const film = (seconds: number) => {
    const path = join(createGenerationBench().libraryDir, 'film.mp4');
    const source = ['-f', 'lavfi', '-i', `color=teal:size=64x64:duration=${seconds}`];
    execFileSync('ffmpeg', ['-v', 'error', ...source, path]);
    return dataUrl('video/mp4', readFileSync(path));
  };
  const [short, long] = [film(2), film(5)];
  const request = { prompt: 'A fox', apiKey, resolution: '360p', duration: 3 };
  const order = (clip: string) => generateGeminiOmniVideo({ ...request, referenceVideos: [clip] });
  expect(await order(long)).toMatchObject({ media: { url: expect.any(String) } });
  vi.stubEnv('FFMPEG_PATH', '/no/such/ffmpeg');
  await expect(order(long)).rejects.toThrow(/nothing was ordered: FFmpeg is not installed/);
  expect(await sandbox.requests(INTERACT)).toHaveLength(1);
  // It is ordered, but the stand-in needs FFmpeg for the result.
  await expect(order(short)).rejects.toThrow();
  expect(await sandbox.requests(INTERACT)).toHaveLength(2);
});

const operation = { name: 'models/veo/operations/a' };

test('an operation of Veo is known before the first wait, and asked for until it ends', async () => {
  const { settings } = createGenerationBench();
  await sandbox.addFault(PREDICT, { answer: operation });
  await sandbox.addFault(OPERATION, { answer: operation });
  await sandbox.addFault(OPERATION, { status: 503 });
  await sandbox.addFault(OPERATION, { nonsense: true });
  const uri = `${sandbox.url}/gemini/v1beta/files/a:download?alt=media`;
  const response = { generateVideoResponse: { generatedSamples: [{ video: { uri } }] } };
  await sandbox.addFault(OPERATION, { answer: { ...operation, done: true, response } });
  const video = { prompt: 'A fox', apiKey, duration: 4, modelId: 'veo-3.1-lite', onStatus };
  const debug = { debugImagesDir: settings.IMAGES_DIR, debugNodeId: '../n' };
  const imageBase64 = await picture(50, 50);
  expect(await generateVeoVideo({ ...video, ...debug, imageBase64 })).toEqual({
    media: { url: uri, headers: { 'x-goog-api-key': apiKey } },
    operationName: operation.name,
  });
  const sent = readFileSync(join(settings.IMAGES_DIR, 'veo_debug____n_first.jpg'));
  expect(await sharp(sent).metadata()).toMatchObject({ width: 1280, height: 720 });
  expect(events.slice(0, 4)).toEqual([
    { phase: 'submitting', label: 'Submitting to Google Veo', detail: 'Creating provider task' },
    ...[
      'Veo operation accepted by provider',
      'Provider task is running',
      'Still running after 10s',
    ].map((detail) => ({
      phase: 'running',
      label: 'Waiting on Google Veo',
      detail,
      providerTaskId: operation.name,
      providerState: 'running',
    })),
  ]);
});

test.each<[{ frames?: number; references?: number; [size: string]: unknown }, object, number]>([
  [{ duration: 4, frames: 2 }, { durationSeconds: 8, resolution: '720p' }, 2],
  [{ duration: 4, frames: 2, references: 5 }, { durationSeconds: 8, resolution: '720p' }, 3],
  [{ duration: 6, resolution: '1080P' }, { durationSeconds: 6, resolution: '720p' }, 0],
  [{ duration: 6, resolution: '512p' }, { durationSeconds: 6, resolution: '720p' }, 0],
  [{ duration: 4, resolution: '4K' }, { durationSeconds: 8, resolution: '4k' }, 0],
])('Veo is sent %o as %o', async ({ frames = 0, references = 0, ...sizes }, parameters, count) => {
  const [imageBase64] = Array(frames).fill(await picture());
  const order = generateVeoVideo({
    prompt: 'A fox',
    apiKey,
    ...sizes,
    aspectRatio: '1:1',
    imageBase64,
    lastFrameBase64: await picture(),
    referenceImages: Array(references).fill(await picture()),
  });
  await expect(order).rejects.toThrow(
    'Google no longer runs this model. Choose Gemini Omni 1.1 instead.',
  );
  const [submission] = await sandbox.requests(PREDICT);
  const { body } = submission!.notes;
  expect(body.parameters).toEqual({ sampleCount: 1, aspectRatio: '16:9', ...parameters });
  expect(JSON.stringify(body).match(/bytesBase64Encoded/g) ?? []).toHaveLength(count);
});

const bytes = Buffer.from('film');
const data = bytes.toString('base64');
const video = { prompt: 'A fox', apiKey, onStatus };
const submissions = {
  image: () => generateGeminiImageWithMetadata({ prompt: 'A fox', apiKey }),
  omni: () => generateGeminiOmniVideo({ ...video, resolution: '360p', duration: 3 }),
  veo: () => generateVeoVideo({ ...video, duration: 4 }),
};
const refused = { error: { code: 503, message: 'Overloaded', status: 'UNAVAILABLE' } };

test.each([
  ['image', INTERACT, { drop: true }, ANSWER_LOST],
  [
    'image',
    INTERACT,
    { status: 503, message: 'Overloaded' },
    {
      message: 'Google failed: Overloaded. Nothing was charged.',
      providerError: refused,
      requestSummary: { modelId: 'gemini-pro' },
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
      message: 'Google failed: Overloaded. Nothing was charged.',
      providerError: refused.error,
      requestSummary: { mappedDuration: 4 },
    },
  ],
] as const)(
  'a submission (%s, %s) that meets %o is not repeated',
  async (kind, route, fault, error) => {
    await sandbox.addFault(route, fault);
    await expect(submissions[kind]()).rejects.toMatchObject(error);
    expect(await sandbox.requests(route)).toHaveLength(1);
  },
);

test('an order that came too early comes again when Google says', async () => {
  const details = [{ '@type': 'type.googleapis.com/google.rpc.RetryInfo', retryDelay: '0.2s' }];
  const error = { code: 429, message: 'Quota exceeded', status: 'RESOURCE_EXHAUSTED', details };
  await sandbox.addFault(INTERACT, { status: 429, answer: { error } });
  await submissions.omni();
  expect(events[1]).toMatchObject({ phase: 'queued', label: 'Google is busy' });
  expect(await sandbox.requests(INTERACT)).toHaveLength(2);
});

test('an answer before its video is waited for, and only Google ends the wait', async () => {
  const early = { id: 'v1_a', status: 'in_progress' };
  await sandbox.addFault(INTERACT, { answer: early });
  await sandbox.addFault(INTERACTION, { status: 429 });
  await sandbox.addFault(INTERACTION, { answer: early });
  await sandbox.addFault(INTERACTION, { answer: { id: 'v1_a', output_video: { data } } });
  expect(await submissions.omni()).toMatchObject({ media: { bytes }, interactionId: 'v1_a' });

  const error = { message: 'Unsafe prompt' };
  await sandbox.addFault(INTERACT, { answer: { id: 'v1_b', status: 'failed', error } });
  const failed = await submissions.omni().catch((error) => error);
  expect([failed.providerError, hasTaskEnded(failed)]).toEqual([error, true]);
  expect(failed.message).toBe('Gemini Omni response did not include video data or a video URI');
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
  await sandbox.addFault(PREDICT, { answer: { name: 'operations/a', done: true, ...end } });
  await expect(submissions.veo()).rejects.toMatchObject({ message, requestSummary: {} });
});

const clip = (data: string) => ({ content: [{ type: 'video', mime_type: 'video/mp4', data }] });
const sent = { type: 'user_input', ...clip('c2VudA==') };
const made = (data: string) => ({ type: 'model_output', ...clip(data) });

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
      status: 'error',
      providerState: 'completed',
      errorMessage: 'Gemini Omni interaction completed without video media',
    },
  ],
  [
    { status: 'budget_exceeded' },
    { status: 'error', errorMessage: 'Gemini Omni interaction budget_exceeded' },
  ],
  [
    { status: 'incomplete', errors: [{ message: 'Too much' }] },
    { status: 'error', errorMessage: 'Too much' },
  ],
  [{ status: 'dreaming' }, { status: 'pending', providerState: 'dreaming' }],
  [{ outputVideo: { data } }, { status: 'success', videoBuffer: bytes }],
  [{ steps: [sent, made('Zmlyc3Q='), made(data)] }, { status: 'success', videoBuffer: bytes }],
  // What the person sent, and what was made before, is no result.
  [{ steps: [made(data), sent] }, { status: 'error' }],
])('an interaction %o is read as %o', async (answer, record) => {
  await sandbox.addFault(INTERACTION, { answer });
  const read = await getGeminiOmniInteractionRecord({ interactionId: 'v1_a', apiKey });
  expect(read).toMatchObject({ ...record, raw: answer });
});

test('the picture of an interaction is read as well', async () => {
  const content = [{ type: 'image', mime_type: 'image/jpeg', data }];
  const steps = [{ type: 'model_output', content }];
  await sandbox.addFault(INTERACTION, { answer: { steps } });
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
    { status: 'error', providerState: 'INVALID_ARGUMENT', errorMessage: 'INVALID_ARGUMENT' },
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
  await sandbox.addFault(OPERATION, { answer });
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
  await sandbox.addFault(UPLOAD, { answer: { file } });
  await sandbox.addFault(FILE, { answer: { name: 'files/a' }, times: 121 });
  await expect(generateGeminiOmniVideo(extend)).rejects.toThrow(
    'Timed out waiting for Google video upload to become ACTIVE',
  );
  expect(await sandbox.requests(FILE)).toHaveLength(121);
  expect(events.at(-1)).toMatchObject({ detail: 'File processing poll 121' });

  await sandbox.addFault(UPLOAD, { answer: { file } });
  await sandbox.addFault(FILE, { answer: { ...file, state: 'FAILED' } });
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
  await sandbox.addFault('GET /gemini/download/:id', { status: 503, times: 3 });
  const node = { workflowId: 'w', nodeId: 'n', jobId: 'job' };
  const film = { prompt: 'A fox', resolution: '360p', duration: 3 };
  const body = { ...node, ...film, videoModel: 'gemini-omni' };
  expect(await call(service.generateVideoHandler, { body })).toMatchObject({
    status: 202,
    body: { status: 'pending', phase: 'reconnecting' },
  });
  const asked = { params: { nodeId: 'n' }, query: { workflowId: 'w' } };
  await expect
    .poll(() => call(service.generationStatusHandler, asked))
    .toMatchObject({ body: { status: 'success' } });
  expect(files('videos').filter((name) => name.endsWith('.mp4'))).toHaveLength(1);
  expect(await call(service.generateVideoHandler, { body })).toMatchObject({ status: 200 });
  expect(await sandbox.requests(INTERACT)).toHaveLength(1);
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
        providerId: 'google',
        modelId: imageModel,
        statefulEditable: true,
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
  await sandbox.addFault(models, { status: 400, message: 'API key not valid.' });
  await expect(google.checkKeys({ GEMINI_API_KEY: apiKey })).rejects.toThrow('API key not valid.');
  await sandbox.addFault(models, { nonsense: true, status: 502 });
  await expect(google.checkKeys({ GEMINI_API_KEY: apiKey })).rejects.toThrow(
    'Google API error: HTTP 502',
  );
  await expect(google.checkKeys({ GEMINI_API_KEY: ' ' })).rejects.toThrow('Missing Google API key');
});
