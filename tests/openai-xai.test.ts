/*
 * Runs the OpenAI and xAI services against a sandbox that answers in the providers' place and
 * notes what it was sent. A test first sets a fault on a route if it needs one, then calls the
 * service, and compares the result, the status events or the noted requests. Much of it guards
 * money: an order that may have been charged is sent once, and looking at its task may be
 * repeated. The last test goes through the whole generation service, down to the stored file.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { createGenerationService } from '../server/services/generation/index.ts';
import { generateOpenAIImage } from '../server/services/openai/index.ts';
import type { ProviderStatusEvent } from '../server/services/providers/provider-adapter.ts';
import { mediaOfTask } from '../server/services/providers/task-media.ts';
import {
  generateXAIImage,
  generateXAIVideo,
  getXAIVideoTaskRecord,
} from '../server/services/xai/index.ts';
import { readXaiTask } from '../server/services/xai/tasks.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { drawPhoto } from '../server/testing/media-samples.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../shared/services/paid-request.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/** Nobody has to wait between two looks at a task. */
vi.mock('../shared/pause.ts', () => import('./kit/short-pause.ts'));

const ANSWER_LOST = { code: 'SERVICE_ANSWER_LOST' };
/**
 * Method and path together name a route, both for setting a fault and for reading the notes, so
 * they have to match the sandbox's own spelling.
 */
const OPENAI = 'POST /openai/v1/images/generations';
const OPENAI_EDIT = 'POST /openai/v1/images/edits';
const XAI = 'POST /xai/v1/images/generations';
const XAI_EDIT = 'POST /xai/v1/images/edits';
const XAI_VIDEO = 'POST /xai/v1/videos/generations';
const XAI_STATUS = 'GET /xai/v1/videos/:id';
/**
 * One of the faults below repeats this key in its message, where it must come out as [redacted].
 */
const apiKey = 'sandbox-key-12345';

const sandbox = await shareProviderSandbox();
const picture = await drawPhoto();

/** What the sandbox noted of the running test's requests. */
const sent = async (route: string) => (await sandbox.requests(route)).map(({ notes }) => notes);

const sizeOf = async (image: Buffer | Buffer[]) => {
  // The service returns one buffer or a list of them. Wrapping and flattening gives the first
  // picture in both cases, since a buffer isn't an array and stays whole.
  const { width, height } = await sharp([image].flat()[0]).metadata();
  return `${width}x${height}`;
};

// A ratio of 16:9 at 2K becomes 1536x864, as 1536 / 16 * 9 is 864. A size given outright is
// trimmed and put in small letters, and then the resolution adds no quality. For "Auto", and for
// gpt-image-1.5 with a ratio, no size is sent.
test.each([
  [
    { aspectRatio: '16:9', resolution: '2K' },
    { size: '1536x864', quality: 'medium' },
  ],
  [{ aspectRatio: ' 1536X640 ', resolution: '4k' }, { size: '1536x640' }],
  [{ aspectRatio: 'Auto' }, {}],
  [{ aspectRatio: '16:9', modelId: 'gpt-image-1.5' }, { model: 'gpt-image-1.5' }],
  [
    { transparentBackground: true, modelId: 'gpt-image-1.5' },
    { model: 'gpt-image-1.5', background: 'transparent', output_format: 'png' },
  ],
])('OpenAI draws %o', async (request, fields) => {
  const image = await generateOpenAIImage({ prompt: 'A fox', apiKey, ...request });
  const [notes] = await sent(OPENAI);
  // The comparison is exact, so a field that is sent without being listed fails too. A row's own
  // model replaces the usual one.
  expect(notes?.fields).toEqual({ model: 'gpt-image-2', prompt: 'A fox', n: 1, ...fields });
  if ('size' in fields) expect(await sizeOf(image)).toBe(fields.size);
});

test('OpenAI edits pictures, several at a time', async () => {
  const request = {
    prompt: 'Snow',
    apiKey,
    variations: 2,
    transparentBackground: true,
    modelId: 'gpt-image-1.5',
  };
  const images = await generateOpenAIImage({ ...request, imageBase64Array: [picture, picture] });
  expect(images).toHaveLength(2);
  await generateOpenAIImage({ prompt: 'Snow', apiKey, imageBase64Array: [picture] });
  // An edit is sent as a form, so the number of variations arrives as text. Several pictures go
  // under "image[]", a single one under "image".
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

test('xAI draws and edits, and the task is known before the first look at it', async () => {
  const events: ProviderStatusEvent[] = [];
  const request = { prompt: 'A fox', apiKey, aspectRatio: 'Auto', resolution: '4K' };
  const drawn = await generateXAIImage({
    ...request,
    variations: 4,
    imageQuality: 'High',
    onStatus: (event) => events.push(event),
  });
  expect(drawn.media).toHaveLength(4);
  // The list has to hold exactly this one event. It carries the task's id, by which the pictures
  // can still be fetched if the wait is broken off.
  expect(events).toMatchObject([{ providerTaskId: drawn.taskId, providerTaskKind: 'images' }]);
  const edit = { ...request, modelId: 'grok-imagine-image-quality', imageQuality: ' Low' };
  // Five entries go in, and the request noted below holds three images.
  const inputs = ['', picture, picture, picture, picture];
  expect((await generateXAIImage({ ...edit, imageBase64Array: inputs })).media).toHaveLength(1);
  const common = { model: 'grok-imagine-image-2.0', prompt: 'A fox', deferred: true };
  // A resolution of 4K goes out as 1k, and the quality "High" leaves no field of its own.
  expect((await sent(XAI))[0]?.fields).toEqual({
    ...common,
    aspect_ratio: 'auto',
    resolution: '1k',
    n: 4,
    images: 0,
  });
  // The other model id goes out as grok-imagine-image-2.0 and " Low" as "low". Neither a ratio nor
  // a number of pictures is sent with an edit.
  expect((await sent(XAI_EDIT))[0]?.fields).toEqual({
    ...common,
    resolution: '1k',
    quality: 'low',
    images: 3,
  });
});

test('where xAI takes no task, the pictures come with the answer', async () => {
  // The fault holds for one request, so the order that follows the refusal is answered. It has no
  // task, hence no id, and its picture comes as bytes.
  await sandbox.addFault(XAI_EDIT, { status: 400, message: 'Unknown field "deferred"' });
  const { media, taskId } = await generateXAIImage({
    prompt: 'A fox',
    apiKey,
    imageBase64Array: [picture],
  });
  expect([media.length, taskId]).toEqual([1, undefined]);
  expect(media[0]).toMatchObject({ bytes: expect.any(Buffer) });
});

test('an order that is turned away for a moment comes back, and is paid once', async () => {
  // With status 429 the order was refused and not begun, so it may be sent again. The cases of
  // "sent once" below differ in just this.
  await sandbox.addFault(OPENAI, { status: 429, retryAfter: 1, message: 'Slow down' });
  const events: ProviderStatusEvent[] = [];
  const onStatus = (event: ProviderStatusEvent) => events.push(event);
  expect(await generateOpenAIImage({ prompt: 'A fox', apiKey, onStatus })).toBeInstanceOf(Buffer);
  expect(events).toMatchObject([
    { label: 'OpenAI is busy', detail: 'Trying again in 1 s' },
    { label: 'Waiting on OpenAI' },
  ]);
});

/**
 * These are functions, so that a row of the table sends nothing until its fault has been set.
 */
const openai = () => generateOpenAIImage({ prompt: 'A fox', apiKey });
const xai = () => generateXAIImage({ prompt: 'A fox', apiKey });
const xaiVideo = () => generateXAIVideo({ prompt: 'A fox', apiKey });

// Three kinds of ending are told apart. A dropped, cut or unreadable answer gives the code for a
// lost one. A 503, or an answer without a result, gets the warning that it may have been charged.
// A refusal with 400 or 403 passes on the provider's message and status alone.
test.each([
  [OPENAI, openai, { drop: true }, ANSWER_LOST],
  [OPENAI, openai, { cut: true }, ANSWER_LOST],
  [
    OPENAI,
    openai,
    { status: 503, message: 'Busy' },
    { message: `OpenAI failed: Busy. ${MAY_HAVE_BEEN_CHARGED}` },
  ],
  [
    OPENAI,
    openai,
    { answer: { data: [{}] } },
    { message: `No image data returned from OpenAI generations API. ${MAY_HAVE_BEEN_CHARGED}` },
  ],
  [XAI, xai, { drop: true }, ANSWER_LOST],
  [
    XAI,
    xai,
    { answer: { data: [] } },
    { message: `xAI returned no image results. ${MAY_HAVE_BEEN_CHARGED}` },
  ],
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
    { message: expect.stringContaining('may have been charged') },
  ],
])('%s is sent once, whatever happens to it', async (route, generate, fault, error) => {
  await sandbox.addFault(route, fault);
  await expect(generate()).rejects.toMatchObject(error);
  // The count is taken after the failure: a second request would mean that a silent retry could be
  // paid for twice.
  expect(await sent(route)).toHaveLength(1);
});

test('xAI films, and the task is known before the first look at it', async () => {
  const events: ProviderStatusEvent[] = [];
  const { videoUrl, taskId } = await generateXAIVideo({
    prompt: 'A fox',
    apiKey,
    duration: 1,
    resolution: '480p',
    imageBase64: picture,
    onStatus: (event) => events.push(event),
  });
  expect((await fetch(videoUrl)).headers.get('content-type')).toBe('video/mp4');
  // Only the beginning and the end of the events are fixed, as the number of looks in between may
  // vary. The second event already carries the id that the call returns later.
  expect(events.slice(0, 2)).toEqual([
    { phase: 'submitting', label: 'Submitting to xAI', detail: 'Creating Grok Imagine video task' },
    {
      phase: 'running',
      label: 'Waiting on xAI',
      providerState: 'pending',
      detail: 'Grok Imagine video task accepted by provider',
      providerTaskId: taskId,
    },
  ]);
  expect(events.at(-1)).toMatchObject({ phase: 'downloading', providerState: 'done' });
  const record = { status: 'success', providerState: 'done', resultUrls: [videoUrl] };
  // The id alone is enough to find the finished video again, at the same address.
  expect(await getXAIVideoTaskRecord({ requestId: taskId, apiKey })).toMatchObject(record);
});

test.each([
  [{ status: 'failed', error: { message: 'Too wild' } }, 'xAI video failed: Too wild', 'Too wild'],
  [{ status: 'expired' }, 'xAI video expired', 'xAI video expired'],
])('a video that ends as %o', async (answer, message, errorMessage) => {
  // The answer is needed twice, once for the look made while filming and once for the record that
  // is read afterwards.
  await sandbox.addFault(XAI_STATUS, { answer, times: 2 });
  await expect(xaiVideo()).rejects.toThrow(message);
  // The id contains a slash. It has to be escaped in the address, or it would make two segments
  // and miss the route that holds the fault.
  expect(await getXAIVideoTaskRecord({ requestId: 'a/b', apiKey })).toMatchObject({
    status: 'error',
    providerState: answer.status,
    errorMessage,
  });
});

test('a video done without an address leaves its task to a later look', async () => {
  await sandbox.addFault(XAI_STATUS, { answer: { status: 'done' } });
  // The look fails instead of returning a record with an error, so nobody takes the task for one
  // that has ended badly.
  const look = getXAIVideoTaskRecord({ requestId: 'one', apiKey });
  await expect(look).rejects.toThrow('xAI video completed but returned no video URL');
});

test('what xAI holds back by its rules is told, and takes no other picture with it', async () => {
  // A withheld result has no address and is marked as such, although the task itself counts as
  // done.
  const withheld = { url: null, respect_moderation: false };
  await sandbox.addFault(XAI_STATUS, { answer: { status: 'done', video: withheld } });
  await expect(xaiVideo()).rejects.toThrow('xAI held this video back by its content rules.');

  const status = 'GET /xai/v1/images/:id';
  const order = { prompt: 'A fox', apiKey, variations: 2 };
  const url = 'https://example.com/a.jpg';
  await sandbox.addFault(status, { answer: { status: 'done', data: [withheld, { url }] } });
  // The withheld picture keeps its place in the list with an explanation, and the other one is
  // still delivered.
  expect((await generateXAIImage(order)).media).toEqual([
    { withheld: expect.stringContaining('xAI held this image back') },
    { url },
  ]);
  // The fault before was used up, so the same answer is set again. Reading the task later must
  // give the same two entries as waiting for it did.
  await sandbox.addFault(status, { answer: { status: 'done', data: [withheld, { url }] } });
  const recovered = mediaOfTask('image', await readXaiTask('images', 'task', apiKey));
  expect(recovered).toEqual([{ withheld: expect.any(String) }, { url }]);
  // Only when no picture is left does the whole order fail.
  await sandbox.addFault(status, { answer: { status: 'done', data: [withheld, withheld] } });
  await expect(generateXAIImage(order)).rejects.toThrow('xAI held this image back');
});

test('a picture and a video whose status meets trouble are paid once and come', async () => {
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
  const { call, jobs, settings, files } = createGenerationBench();
  settings.XAI_API_KEY = apiKey;
  const { generateVideoHandler, generateImageHandler } = createGenerationService({ jobs });
  // Each status route first loses the connection and then answers 502. The routes that take the
  // paid orders have no fault, so any repetition there would be the service's own doing.
  for (const route of [XAI_STATUS, 'GET /xai/v1/images/:id']) {
    await sandbox.addFault(route, { drop: true });
    await sandbox.addFault(route, { status: 502, message: 'Bad gateway' });
  }
  const order = { prompt: 'A fox', workflowId: 'w', nodeId: 'n', resolution: '480p' };
  const film = { ...order, videoModel: 'grok-imagine-video-1.5', duration: 1, jobId: 'film' };
  const still = { ...order, imageModel: 'grok-imagine-image-2.0', jobId: 'still' };
  expect(await call(generateVideoHandler, { body: film })).toMatchObject({ status: 200 });
  expect(await call(generateImageHandler, { body: still })).toMatchObject({ status: 200 });
  // The folder may hold other files beside the clip, so it is picked by its ending. Its size then
  // shows that more than an empty file was stored.
  const [clip] = files('videos').filter((name) => name.endsWith('.mp4'));
  expect(statSync(join(settings.VIDEOS_DIR, clip!)).size).toBeGreaterThan(1000);
  // One order for the video and one for the picture make two, so the trouble with the status led
  // to no second payment.
  expect([...(await sent(XAI_VIDEO)), ...(await sent(XAI))]).toHaveLength(2);
});
