import { statSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createGenerationService } from '../server/services/generation/index.ts';
import { generateOpenAIImage } from '../server/services/openai/index.ts';
import type { ProviderStatusEvent } from '../server/services/provider-adapter.ts';
import {
  generateXAIImage,
  generateXAIVideo,
  getXAIVideoTaskRecord,
} from '../server/services/xai/index.ts';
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
const OPENAI = 'POST /openai/v1/images/generations';
const OPENAI_EDIT = 'POST /openai/v1/images/edits';
const XAI = 'POST /xai/v1/images/generations';
const XAI_EDIT = 'POST /xai/v1/images/edits';
const XAI_VIDEO = 'POST /xai/v1/videos/generations';
const XAI_STATUS = 'GET /xai/v1/videos/:id';
const apiKey = 'sandbox-key-12345';

let sandbox: ProviderSandbox;
let picture: string;
beforeAll(async () => {
  sandbox = await startProviderSandbox();
  const create = { width: 60, height: 40, channels: 3 as const, background: 'teal' };
  const bytes = await sharp({ create }).jpeg().toBuffer();
  picture = `data:image/jpeg;base64,${bytes.toString('base64')}`;
});
afterAll(() => sandbox.close());

/** What the sandbox noted of the running test's requests. */
const sent = async (route: string) => (await sandbox.requests(route)).map(({ notes }) => notes);

beforeEach(async () => {
  for (const [name, value] of Object.entries(sandbox.settings)) vi.stubEnv(name, value);
  await sandbox.reset();
});
afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const sizeOf = async (image: Buffer | Buffer[]) => {
  const { width, height } = await sharp([image].flat()[0]).metadata();
  return `${width}x${height}`;
};

test.each([
  [
    { aspectRatio: '16:9', resolution: '2K' },
    { size: '1536x864', quality: 'medium' },
  ],
  [{ aspectRatio: ' 1536X640 ', resolution: '4k' }, { size: '1536x640' }],
  [{ aspectRatio: 'Auto' }, {}],
  [{ aspectRatio: '16:9', modelId: 'gpt-image-1.5' }, { model: 'gpt-image-1.5' }],
  [{ transparentBackground: true }, { background: 'transparent', output_format: 'png' }],
])('OpenAI draws %o', async (request, fields) => {
  const image = await generateOpenAIImage({ prompt: 'A fox', apiKey, ...request });
  const [notes] = await sent(OPENAI);
  expect(notes?.fields).toEqual({ model: 'gpt-image-2', prompt: 'A fox', n: 1, ...fields });
  if ('size' in fields) expect(await sizeOf(image)).toBe(fields.size);
});

test('OpenAI edits pictures, several at a time', async () => {
  const request = { prompt: 'Snow', apiKey, variations: 2, transparentBackground: true };
  const images = await generateOpenAIImage({ ...request, imageBase64Array: [picture, picture] });
  expect(images).toHaveLength(2);
  await generateOpenAIImage({ prompt: 'Snow', apiKey, imageBase64Array: [picture] });
  expect(await sent(OPENAI_EDIT)).toMatchObject([
    {
      fields: { n: '2', background: 'transparent', output_format: 'png' },
      files: [
        ['image[]', 'input_0.png', 'image/jpeg'],
        ['image[]', 'input_1.png', 'image/jpeg'],
      ],
    },
    { files: [['image', 'input_0.png', 'image/jpeg']] },
  ]);
});

test('xAI draws and edits', async () => {
  const request = { prompt: 'A fox', apiKey, aspectRatio: 'Auto', resolution: '4K' };
  const drawn = await generateXAIImage({ ...request, variations: 4, imageQuality: 'High' });
  expect(drawn).toHaveLength(4);
  const edit = { ...request, modelId: 'grok-imagine-image-quality', imageQuality: ' Low' };
  const inputs = ['', picture, picture, picture, picture];
  expect(await generateXAIImage({ ...edit, imageBase64Array: inputs })).toBeInstanceOf(Buffer);
  const common = { model: 'grok-imagine-image-2.0', prompt: 'A fox', response_format: 'b64_json' };
  expect((await sent(XAI))[0]?.fields).toEqual({
    ...{ ...common, aspect_ratio: 'auto', resolution: '1k', n: 4, images: 0 },
  });
  expect((await sent(XAI_EDIT))[0]?.fields).toEqual({
    ...{ ...common, resolution: '1k', quality: 'low', images: 3 },
  });
});

test('xAI may answer with addresses', async () => {
  await sandbox.misbehave(XAI, {
    answer: { data: [{ url: `${sandbox.settings.MORLAVEX_XAI_API_URL}/none` }] },
  });
  const image = generateXAIImage({ prompt: 'A fox', apiKey });
  await expect(image).rejects.toThrow('xAI image download failed: HTTP 404');
});

const openai = () => generateOpenAIImage({ prompt: 'A fox', apiKey });
const xai = () => generateXAIImage({ prompt: 'A fox', apiKey });
const xaiVideo = () => generateXAIVideo({ prompt: 'A fox', apiKey });

test.each([
  [OPENAI, openai, { drop: true }, ANSWER_LOST],
  [OPENAI, openai, { cut: true }, ANSWER_LOST],
  [OPENAI, openai, { status: 503, message: 'Busy' }, { message: 'Busy', statusCode: 503 }],
  [
    OPENAI,
    openai,
    { answer: { data: [{}] } },
    { message: 'No image data returned from OpenAI generations API' },
  ],
  [XAI, xai, { drop: true }, ANSWER_LOST],
  [XAI, xai, { answer: { data: [] } }, { message: 'xAI returned no image results' }],
  [
    XAI,
    xai,
    { status: 400, answer: { error: { message: `No ${apiKey}` } } },
    { message: 'xAI image generation failed: No [redacted]', statusCode: 400 },
  ],
  [
    XAI_VIDEO,
    xaiVideo,
    { status: 403, message: 'No credits' },
    { message: 'xAI video create failed: No credits', statusCode: 403 },
  ],
  [XAI_VIDEO, xaiVideo, { status: 502, nonsense: true }, ANSWER_LOST],
  [XAI_VIDEO, xaiVideo, { cut: true }, ANSWER_LOST],
  [
    XAI_VIDEO,
    xaiVideo,
    { answer: { id: 1 } },
    { message: 'xAI video API did not return request_id' },
  ],
])('%s is sent once, whatever happens to it', async (route, generate, fault, error) => {
  await sandbox.misbehave(route, fault);
  await expect(generate()).rejects.toMatchObject(error);
  expect(await sent(route)).toHaveLength(1);
});

test('xAI films, and the task is known before the first look at it', async () => {
  const events: ProviderStatusEvent[] = [];
  const { videoUrl, taskId } = await generateXAIVideo({
    ...{ prompt: 'A fox', apiKey, duration: 1, resolution: '480p', imageBase64: picture },
    onStatus: (event) => events.push(event),
  });
  expect((await fetch(videoUrl)).headers.get('content-type')).toBe('video/mp4');
  expect(events.slice(0, 2)).toEqual([
    {
      ...{ phase: 'submitting', label: 'Submitting to xAI' },
      detail: 'Creating Grok Imagine video task',
    },
    {
      ...{ phase: 'running', label: 'Waiting on xAI', providerState: 'pending' },
      ...{ detail: 'Grok Imagine video task accepted by provider', providerTaskId: taskId },
    },
  ]);
  expect(events.at(-1)).toMatchObject({ phase: 'downloading', providerState: 'done' });
  const record = { status: 'success', providerState: 'done', resultUrls: [videoUrl] };
  expect(await getXAIVideoTaskRecord({ requestId: taskId, apiKey })).toMatchObject(record);
});

test.each([
  [{ status: 'failed', error: { message: 'Too wild' } }, 'xAI video failed: Too wild', 'Too wild'],
  [{ status: 'expired' }, 'xAI video expired: expired', 'xAI video expired'],
])('a video that ends as %o', async (answer, message, errorMessage) => {
  await sandbox.misbehave(XAI_STATUS, { answer, times: 2 });
  await expect(xaiVideo()).rejects.toThrow(message);
  expect(await getXAIVideoTaskRecord({ requestId: 'a/b', apiKey })).toMatchObject({
    ...{ status: 'error', providerState: answer.status, errorMessage },
  });
});

test('a video done without an address leaves its task to a later look', async () => {
  await sandbox.misbehave(XAI_STATUS, { answer: { status: 'done' } });
  const look = getXAIVideoTaskRecord({ requestId: 'one', apiKey });
  await expect(look).rejects.toThrow('xAI video completed but returned no video URL');
});

test.each([{ drop: true }, { status: 502, message: 'Bad gateway' }])(
  'a video whose status meets %o is paid once and comes to the library',
  async (fault) => {
    for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
    const { call, jobs, settings, files } = createGenerationBench();
    settings.XAI_API_KEY = apiKey;
    const { generateVideoHandler, generationStatusHandler } = createGenerationService({ jobs });
    await sandbox.misbehave(XAI_STATUS, fault);
    const order = { videoModel: 'grok-imagine-video-1.5', prompt: 'A fox', duration: 1 };
    const body = { ...order, workflowId: 'w', nodeId: 'n', jobId: 'job', resolution: '480p' };
    expect(await call(generateVideoHandler, { body })).toMatchObject({
      ...{ status: 202, body: { status: 'pending', phase: 'reconnecting' } },
    });
    const node = { params: { nodeId: 'n' }, query: { workflowId: 'w' } };
    await vi.waitFor(
      async () =>
        expect(await call(generationStatusHandler, node)).toMatchObject({
          body: { status: 'success' },
        }),
      { timeout: 15_000, interval: 200 },
    );
    const [film] = files('videos').filter((name) => name.endsWith('.mp4'));
    expect(statSync(join(settings.VIDEOS_DIR, film!)).size).toBeGreaterThan(1000);
    expect(await sent(XAI_VIDEO)).toHaveLength(1);
  },
  20_000,
);
