/*
 * Runs the image, video, task lookup, cancel and key check calls for Fal against a sandbox that
 * plays the service over HTTP. A test usually queues a misbehaviour for a route with `addFault`,
 * makes a call, then reads from `sandbox.requests` what really reached the service. The module
 * shares one sandbox, so the exact counts hold only if each test begins with an empty log and no
 * leftover faults. The rule behind most counts is that a submission costs money and goes out once,
 * while status and result reads may be repeated.
 */
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import {
  cancelFalTask,
  generateFalImage,
  generateFalVideo,
  getFalTaskRecord,
} from '../server/services/fal/index.ts';
import { fal } from '../server/services/fal/provider.ts';
import { createGenerationService } from '../server/services/generation/index.ts';
import type { ProviderStatusEvent } from '../server/services/providers/provider-adapter.ts';
import { createGenerationBench } from '../server/testing/generation-bench.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../shared/services/paid-request.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

const ANSWER_LOST = { code: 'SERVICE_ANSWER_LOST' };
/**
 * These patterns serve both to place faults and to filter the recorded requests. The wildcard
 * spans several path segments, since an endpoint such as fal-ai/nano-banana-2/edit contains
 * slashes.
 */
const SUBMIT = 'POST /fal/queue/*endpoint';
/**
 * Status and result are addressed by owner and app alone: a task of fal-ai/nano-banana-2/edit is
 * read under fal-ai/nano-banana-2.
 */
const STATUS = 'GET /fal/queue/:owner/:app/requests/:id/status';
const RESULT = 'GET /fal/queue/:owner/:app/requests/:id';
const UPLOAD = 'PUT /files/:name';
const apiKey = 'sandbox-key-12345';

const sandbox = await shareProviderSandbox();

/** Fal wants to be asked again only after the wait has ended. */
const tooLate = { status: 503, retryAfter: 3600 };

const dataUrl = (type: string, bytes: string | Buffer) =>
  `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;
const drawPng = (width: number, height: number) =>
  sharp({ create: { width, height, channels: 3, background: 'teal' } })
    .png()
    .toBuffer();
const image = { modelId: 'fal-nano-banana-2', prompt: 'A fox', apiKey };

test('pictures are uploaded, edited and answered, and the task is known before the wait', async () => {
  const events: ProviderStatusEvent[] = [];
  const small = await drawPng(40, 30);
  const onStatus = (event: ProviderStatusEvent) => events.push(event);
  const result = await generateFalImage({
    ...image,
    onStatus,
    variations: 2,
    imageBase64Array: [dataUrl('image/png', small), '', 'https://example.com/hill.png'],
  });

  const endpoint = 'fal-ai/nano-banana-2/edit';
  const task = { providerTaskId: result.taskId, providerTaskKind: endpoint };
  // The first event that carries a task id must already name the endpoint too, because both are
  // needed to find the task again if the wait breaks off.
  expect(events.find(({ providerTaskId }) => providerTaskId)).toEqual({
    ...task,
    phase: 'running',
    label: 'Waiting on Fal',
    providerState: 'IN_QUEUE',
    detail: 'Fal task accepted by provider',
  });
  expect(events.at(-1)).toMatchObject({
    ...task,
    phase: 'downloading',
    providerState: 'COMPLETED',
    detail: 'Fal task finished. Fetching result',
  });
  expect(result).toMatchObject({ providerTaskKind: endpoint, videoUrl: result.resultUrls[0] });
  expect(result.resultUrls).toHaveLength(2);

  const [upload] = await sandbox.requests(UPLOAD);
  expect(upload?.notes).toMatchObject({
    type: 'image/jpeg',
    size: small.length,
    authorization: '',
  });
  const submissions = await sandbox.requests(SUBMIT);
  // One submission carries both pictures in their given order: the data URL became an uploaded
  // file, the blank entry was dropped and the web address went through untouched.
  expect(submissions.map(({ notes }) => notes.input.image_urls)).toEqual([
    [expect.stringContaining(`${sandbox.url}/files/`), 'https://example.com/hill.png'],
  ]);
});

test('an automatic shape is that of the picture, also where a size is ordered', async () => {
  // 320 by 180 is 16:9, hence landscape_16_9 below, though the request itself names no shape.
  const wide = dataUrl('image/png', await drawPng(320, 180));
  await generateFalImage({ ...image, modelId: 'fal-gpt-image-2', imageBase64Array: [wide] });
  // The default keeps the destructuring from throwing when nothing was submitted, so the assertion
  // below reports the failure instead.
  const [{ notes } = {}] = await sandbox.requests(SUBMIT);
  expect(notes?.input).toMatchObject({ image_size: 'landscape_16_9' });
});

test('where no shape is ordered, the answer has that of the picture', async () => {
  const upright = dataUrl('image/png', await drawPng(180, 320));
  const order = { ...image, modelId: 'fal-seedream-5-pro', imageBase64Array: [upright] };
  const { resultUrls } = await generateFalImage(order);
  const answer = await (await fetch(resultUrls[0]!)).arrayBuffer();
  const { width, height } = await sharp(answer).metadata();
  // With one digit of precision the ratio may differ from 0.5625 by less than 0.05, which leaves
  // room for rounded pixel sizes but not for a square or a landscape picture.
  expect(width / height).toBeCloseTo(9 / 16, 1);
});

test('a video to edit is uploaded once, though it is named twice', async () => {
  const clip = dataUrl('video/mp4', 'not a film');
  // Refusing the submission ends the run right after the upload, which is the only step of
  // interest, so no film has to be made.
  await sandbox.addFault(SUBMIT, { status: 422, message: 'Not a film' });
  const edit = generateFalVideo({
    modelId: 'fal-gemini-omni-video',
    prompt: 'Make it rain',
    apiKey,
    motionReferenceBase64: clip,
    referenceVideos: [clip],
  });
  await expect(edit).rejects.toMatchObject({
    message: 'Not a film',
    statusCode: 422,
    providerError: { detail: 'Not a film' },
  });
  expect(await sandbox.requests(UPLOAD)).toHaveLength(1);
});

test('a large video is uploaded in parts', async () => {
  // 91 MiB is 95,420,416 bytes, enough to make the upload go in parts. As base64 it is a string of
  // about 127 million characters, so this test needs noticeable memory.
  const size = 91 * 1024 * 1024;
  await sandbox.addFault(SUBMIT, { status: 422, message: 'Too long' });
  const extension = generateFalVideo({
    modelId: 'fal-flux-3-video',
    prompt: 'Go on',
    apiKey,
    motionReferenceBase64: dataUrl('video/mp4', Buffer.alloc(size, 7)),
  });
  await expect(extension).rejects.toThrow('Too long');
  // The closing request of a multipart upload exists only on this route, so finding it proves that
  // the parts were used, and its size shows that they add up to the whole film.
  const [upload] = await sandbox.requests('POST /files/:name/complete');
  expect(upload?.notes.size).toBe(size);
});

test('a draft is enhanced without any upload', async () => {
  const draft = await generateFalVideo({
    modelId: 'fal-flux-3-video-draft',
    prompt: 'A fox',
    duration: 5,
    apiKey,
  });
  expect(draft.draftId).toContain('/files/draft-');
  // These two faults must be queued after the draft has finished, otherwise the draft's own wait
  // would use them up.
  await sandbox.addFault(STATUS, { answer: { status: 'COMPLETED' } });
  await sandbox.addFault(RESULT, { answer: { video: { url: 'film' } } });
  await generateFalVideo({
    modelId: 'fal-flux-3-video',
    prompt: 'A fox',
    apiKey,
    draftId: draft.draftId,
    imageBase64: dataUrl('image/png', await drawPng(8, 8)),
  });
  expect(await sandbox.requests(UPLOAD)).toHaveLength(0);
  // The first submission is the draft itself, so it is skipped.
  const [, enhanced] = await sandbox.requests(SUBMIT);
  // `toEqual` rather than a partial match: the prompt and the picture given above must not travel
  // along, as the enhancement takes nothing but the cached draft.
  expect(enhanced?.notes).toEqual({
    endpoint: 'blackforestlabs/flux-3/draft-enhance',
    input: { draft_cache_url: draft.draftId },
  });
});

// In each of these cases the service may have accepted the order although no usable answer came
// back. Even a 503, which would normally invite another try, therefore ends the call, and the
// messages for 503 and 500 warn of a possible charge. An unreadable body falls back to the bare
// HTTP status.
test.each([
  [{ drop: true }, ANSWER_LOST],
  [{ cut: true }, ANSWER_LOST],
  [
    { status: 503, message: 'Busy' },
    { message: `Fal failed: Busy. ${MAY_HAVE_BEEN_CHARGED}`, statusCode: 503 },
  ],
  [
    { status: 500, nonsense: true },
    {
      message: `Fal queue submit failed: HTTP 500. ${MAY_HAVE_BEEN_CHARGED}`,
      providerError: {},
    },
  ],
  [
    { answer: { ok: true } },
    { message: expect.stringContaining('without returning a request id') },
  ],
])('a submission that meets %o is not repeated', async (fault, error) => {
  await sandbox.addFault(SUBMIT, fault);
  await expect(generateFalImage(image)).rejects.toMatchObject(error);
  // A second submission could start, and charge for, a second task.
  expect(await sandbox.requests(SUBMIT)).toHaveLength(1);
});

test('a long upload is told as such, since nothing is ordered before its end', async () => {
  await sandbox.addFault(UPLOAD, { delayMs: 900 });
  const told: string[] = [];
  const onStatus = async ({ phase = '', label }: ProviderStatusEvent) => {
    // Noted before the await, so the list keeps the order in which the events came in.
    told.push(`${phase}: ${label}`);
    if (phase === 'uploading') expect(await sandbox.requests(SUBMIT)).toEqual([]);
  };
  const imageBase64Array = [dataUrl('image/png', await drawPng(40, 30))];
  await generateFalImage({ ...image, imageBase64Array, onStatus });
  expect(told.slice(0, 2)).toEqual(['uploading: Uploading', 'running: Waiting on Fal']);
});

test('a slow submission, a dropped status read and the page of a proxy are waited out', async () => {
  // Each fault hits a different step. The submission is merely slow and must not be sent again,
  // whereas the dropped status read and the unreadable result can be asked for once more at no
  // cost.
  await sandbox.addFault(SUBMIT, { delayMs: 1500 });
  await sandbox.addFault(STATUS, { drop: true });
  await sandbox.addFault(RESULT, { nonsense: true });
  expect((await generateFalImage(image)).resultUrls).toHaveLength(1);
  expect(await sandbox.requests(SUBMIT)).toHaveLength(1);
});

// A readable error from the service is final, unlike the dropped or garbled reads above. The
// reason may be a plain string, a list whose `msg` is taken, or an `error` beside the status
// COMPLETED, which alone would look like success. The anchored patterns also rule out any text
// added after the reason.
test.each([
  [
    RESULT,
    { status: 500, answer: { error_type: 'runner_error', detail: 'No GPU' } },
    { message: /^Fal task failed: No GPU$/, statusCode: 500 },
  ],
  [
    RESULT,
    { status: 422, answer: { detail: [{ loc: ['body'], msg: 'Flagged by a content checker' }] } },
    { message: /^Fal task failed: Flagged by a content checker$/, statusCode: 422 },
  ],
  [
    STATUS,
    { answer: { status: 'COMPLETED', error: 'Runner died', error_type: 'runner_error' } },
    { message: /^Fal task failed: Runner died$/ },
  ],
])('%s answering %o ends the wait', async (route, fault, { message, ...fields }) => {
  await sandbox.addFault(route, fault);
  // Turns the rejection into a value. Should the call succeed after all, there is no message and
  // the next line fails.
  const failure = await generateFalImage(image).catch((error) => error);
  expect(failure.message).toMatch(message);
  expect(failure).toMatchObject(fields);
  expect(await sandbox.requests(SUBMIT)).toHaveLength(1);
});

test('a wait that takes too long ends, and the task goes on', async () => {
  // The requested pause of 3600 seconds outlasts the wait, so the call gives up instead of asking
  // again. The fault is used up by that one read, and the lookup below gets a true answer.
  await sandbox.addFault(STATUS, tooLate);
  const events: ProviderStatusEvent[] = [];
  const generation = generateFalImage({ ...image, onStatus: (event) => events.push(event) });
  await expect(generation).rejects.toThrow('Waiting for Fal timed out');
  const { providerTaskId = '', providerTaskKind = '' } = events[0]!;
  const task = { requestId: providerTaskId, modelId: providerTaskKind, apiKey };
  await expect.poll(() => getFalTaskRecord(task)).toMatchObject({ status: 'success' });
  // Giving up the wait must not cancel the task, since its result can still be collected.
  expect(await sandbox.requests('PUT /fal/queue/:owner/:app/requests/:id/cancel')).toHaveLength(0);
});

test('a request that breaks off is paid once, and its picture comes to the library', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { call, jobs, files } = createGenerationBench();
  const { generateImageHandler, generationStatusHandler } = createGenerationService({ jobs });
  await sandbox.addFault(STATUS, tooLate);
  const node = { workflowId: 'w', nodeId: 'n' };
  const request = {
    body: { ...node, jobId: 'job', imageModel: 'fal-muse-image', prompt: 'A fox' },
  };
  // The broken wait is reported as pending, not as an error, so that the caller goes on asking for
  // the job.
  expect(await call(generateImageHandler, request)).toMatchObject({
    status: 202,
    body: { status: 'pending', phase: 'reconnecting' },
  });
  const [submission] = await sandbox.requests(SUBMIT);
  // The stored endpoint is what lets a later status call find the task at the service.
  expect(jobs.getGenerationJob('job')).toMatchObject({
    status: 'running',
    providerTaskKind: submission?.notes.endpoint,
  });
  const asked = { params: { nodeId: 'n' }, query: { workflowId: 'w' } };
  await expect
    .poll(() => call(generationStatusHandler, asked))
    .toMatchObject({ body: { status: 'success' } });
  // The same job id again yields the finished picture: 200 instead of 202, still one PNG on disk
  // and one submission.
  expect(await call(generateImageHandler, request)).toMatchObject({ status: 200 });
  expect(files('images').filter((name) => name.endsWith('.png'))).toHaveLength(1);
  expect(await sandbox.requests(SUBMIT)).toHaveLength(1);
});

test('a request that waits for its turn is taken back, one that has begun is not', async () => {
  // Repeated so that the task still appears queued for both the running wait and the check made by
  // the cancellation.
  await sandbox.addFault(STATUS, { answer: { status: 'IN_QUEUE' }, times: 9 });
  let task = { requestId: '', modelId: '', apiKey };
  const accepted = Promise.withResolvers<void>();
  const stop = new AbortController();
  const film = generateFalVideo({
    modelId: 'fal-wan-3',
    prompt: 'A fox',
    duration: 5,
    apiKey,
    signal: stop.signal,
    onStatus({ providerTaskId = '', providerTaskKind = '' }) {
      task = { ...task, requestId: providerTaskId, modelId: providerTaskKind };
      accepted.resolve();
    },
  });
  // The film may reject while the cancellation is still being awaited. This handler keeps that
  // from counting as unhandled, and `film` itself still rejects for the assertion below.
  film.catch(() => {});
  await accepted.promise;
  await cancelFalTask(task);
  stop.abort();
  await expect(film).rejects.toThrow('Generation cancelled');
  // Clears what is left of the nine queued answers, which would otherwise be served before
  // IN_PROGRESS.
  await sandbox.reset();
  await sandbox.addFault(STATUS, { answer: { status: 'IN_PROGRESS' } });
  await expect(cancelFalTask(task)).rejects.toThrow('Fal has begun this task already');
});

/**
 * This task was never submitted, so whatever is known of it comes from the faults queued in each
 * test.
 */
const task = { modelId: 'fal-ai/nano-banana-2/edit', requestId: 'task', apiKey };

// States are compared without regard to case, and an answer without a state counts as still
// running. A failed task without a reason gets a general message.
test.each([
  [{ status: 'in_progress' }, { status: 'pending', providerState: 'IN_PROGRESS' }],
  [{ request_id: 'task' }, { status: 'pending', providerState: 'RUNNING' }],
  [{ status: 'CANCELED' }, { status: 'error', errorMessage: 'Fal task failed' }],
  [
    { status: 'FAILED', error: 'No GPU' },
    { status: 'error', errorMessage: 'No GPU' },
  ],
])('a task whose state is %o', async (answer, record) => {
  await sandbox.addFault(STATUS, { answer });
  expect(await getFalTaskRecord(task)).toMatchObject(record);
});

// Addresses are gathered from `video` and `videos`, as strings or objects, and duplicates are
// dropped: a, a, b becomes a, b. A 422 on the result is the task's own failure, so it is returned
// as a record and not thrown.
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
  await sandbox.addFault(STATUS, { answer: { status: 'COMPLETED' } });
  await sandbox.addFault(RESULT, fault);
  expect(await getFalTaskRecord(task)).toMatchObject(record);
});

test('a task that cannot be read is no failed task', async () => {
  await sandbox.addFault(STATUS, { answer: { status: 'COMPLETED' } });
  await sandbox.addFault(RESULT, { answer: { images: [] } });
  await expect(getFalTaskRecord(task)).rejects.toThrow('Fal task completed without a result URL');
  // Both faults are spent by now, so the sandbox answers that it has no such task. That is thrown,
  // because an error record would declare a task failed that merely could not be read.
  await expect(getFalTaskRecord(task)).rejects.toMatchObject({ statusCode: 404 });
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
  // A picture is included because its upload would be the first thing to go out if the checks came
  // too late.
  const imageBase64Array = [dataUrl('image/png', await drawPng(8, 8))];
  for (const [request, message] of refusals) {
    await expect(generateFalImage({ ...request, imageBase64Array })).rejects.toThrow(message);
  }
  // Without a route the whole log is returned, uploads included.
  expect(await sandbox.requests()).toEqual([]);
});

test('a key is checked with the service', async () => {
  await fal.checkKeys({ FAL_API_KEY: apiKey });
  // Only a 401 is blamed on the key. A 500 passes on the service's own message, so that an outage
  // does not make a good key look wrong.
  await sandbox.addFault('GET /fal/api/v1/models', { status: 401 });
  await expect(fal.checkKeys({ FAL_API_KEY: apiKey })).rejects.toThrow('Invalid Fal AI key');
  await sandbox.addFault('GET /fal/api/v1/models', { status: 500, message: 'Out of order' });
  await expect(fal.checkKeys({ FAL_API_KEY: apiKey })).rejects.toThrow('Out of order');
  await expect(fal.checkKeys({ FAL_API_KEY: ' ' })).rejects.toThrow('Missing Fal AI key');
});
