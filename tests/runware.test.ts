/*
 * Calls the server's Runware functions directly, without a window, against a sandbox that records
 * each task and can be told to fail. Some tests look at the task that a request turns into, others
 * at how answers become a pending, successful or failed record. Faults are set just before the
 * call that should meet them, so the order of the lines within a test matters.
 */
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import type { ProviderStatusEvent } from '../server/services/providers/provider-adapter.ts';
import { getRunwareAccountDetails } from '../server/services/runware/account.ts';
import { RUNWARE_IMAGE_MODELS } from '../server/services/runware/image-models.ts';
import { generateRunwareImage, stableTaskUUID } from '../server/services/runware/images.ts';
import { getRunwareTaskRecord, taskRecordFromPayload } from '../server/services/runware/tasks.ts';
import { toRunwareVideoTask } from '../server/services/runware/video-request.ts';
import { generateRunwareVideo } from '../server/services/runware/videos.ts';
import { labelOfResolution } from '../shared/catalog/resolution-labels.ts';
import { findImageModel } from '../shared/providers.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/** Nobody has to wait between two looks at a task. */
vi.mock('../shared/pause.ts', () => import('./kit/short-pause.ts'));

const ROUTE = 'POST /runware/v1';
const apiKey = 'sandbox-key-12345';
const sandbox = await shareProviderSandbox();

/**
 * The tasks as the sandbox received them, oldest first, which shows what was really sent and not
 * just what was returned.
 */
const tasks = async () => (await sandbox.requests(ROUTE)).map(({ notes }) => notes.task as object);

test('an order of pictures names the same task each time, and Runware draws it once', async () => {
  const events: ProviderStatusEvent[] = [];
  const order = {
    modelId: 'runware-grok-imagine-image-quality',
    jobId: 'abc',
    variations: 3,
    prompt: 'A boat',
    resolution: '2K',
    aspectRatio: '20:9',
    imageQuality: 'Low',
    apiKey,
    imageBase64Array: ['a', 'b', 'c', 'd'],
    onStatus: (event: ProviderStatusEvent) => events.push(event),
  };
  // Written out in full, so the name must stay the same from one run to the next and not only
  // between the two calls below. A repeated order with the same jobId can then be recognised as
  // one already placed.
  const taskId = 'ba7816bf-8f01-5fea-8141-40de5dae2223';
  expect(await generateRunwareImage(order)).toMatchObject({ taskId, status: 'pending' });
  expect(events[0]).toMatchObject({ phase: 'submitting', providerTaskId: taskId });
  expect(await generateRunwareImage(order)).toMatchObject({ taskId, status: 'pending' });
  // What this model makes of the order: 2K at 20:9 becomes 3200 by 1440, "Low" is sent in lower
  // case, the fourth reference picture is left out, and one result is asked for although three
  // variations were wanted.
  expect((await tasks())[0]).toMatchObject({
    model: 'xai:grok-imagine@image-2.0',
    width: 3200,
    height: 1440,
    numberResults: 1,
    settings: { quality: 'low' },
    inputs: { referenceImages: ['a', 'b', 'c'] },
  });
  const look = () => getRunwareTaskRecord({ taskId, apiKey, type: 'image' });
  await expect.poll(look).toMatchObject({
    status: 'success',
    cost: 0.02,
    media: [{ url: expect.stringMatching(/^http/) }],
  });
  // Without a job there is nothing to derive a name from, so each call has to give a new one.
  // Otherwise unrelated orders would count as the same task.
  expect(stableTaskUUID()).not.toBe(stableTaskUUID());
});

test('an automatic shape is that of the picture', async () => {
  const { data } = await sharp({
    create: { width: 90, height: 160, channels: 3, background: 'teal' },
  })
    .png()
    .toBuffer({ resolveWithObject: true });
  const imageBase64Array = [`data:image/png;base64,${data.toString('base64')}`];
  const order = { modelId: 'runware-gpt-image-2', prompt: 'A boat', apiKey, imageBase64Array };
  await generateRunwareImage({ ...order, aspectRatio: 'Auto' });
  // The defaults give a ratio of 0 when no task was sent, so the check below fails plainly instead
  // of breaking on a missing entry.
  const [{ width = 0, height = 1 } = {}] = (await tasks()) as { width: number; height: number }[];
  // One digit allows a difference of less than 0.05 from 0.5625, since a model's sizes needn't
  // match the shape exactly.
  expect(width / height).toBeCloseTo(9 / 16, 1);
});

test('a square picture is as large as its resolution is called', () => {
  for (const [modelId, { sizes }] of Object.entries(RUNWARE_IMAGE_MODELS)) {
    for (const resolution of findImageModel(modelId)?.resolutions ?? []) {
      // A resolution without a square size yields 0 and so "0K", which makes a gap in the table
      // visible. A side of 2048 yields "2K". The sizes are looked up in lower case.
      const [side = 0] = sizes[resolution.toLowerCase()]?.['1:1'] ?? [];
      expect(`${side / 1024}K`, modelId).toBe(labelOfResolution(modelId, resolution));
    }
  }
});

test('a picture that failed leaves the others, and a trouble with the question is no end', async () => {
  const answer = (...items: object[]) => ({ items: items as never[], errors: [], statusCode: 200 });
  // Two results are expected, so a single one isn't the end yet, whether it was drawn or failed.
  const wanted = { taskId: 't', type: 'image' as const, expectedResults: 2 };
  const drawn = { taskUUID: 't', imageURL: 'https://cdn.test/a.png', cost: 0.01 };
  const failed = { taskUUID: 't', status: 'error', error: { message: 'Too dark' } };
  expect(taskRecordFromPayload(answer(drawn), wanted).status).toBe('pending');
  // A failed picture counts as an answer too. With one drawn and one failed, both have come: the
  // task succeeds, and the failure keeps its place as a withheld entry with its reason.
  expect(taskRecordFromPayload(answer(drawn, failed), wanted)).toMatchObject({
    status: 'success',
    cost: 0.01,
    media: [{ url: drawn.imageURL }, { withheld: 'Too dark' }],
  });
  expect(taskRecordFromPayload(answer(failed, failed), wanted)).toMatchObject({
    status: 'error',
    errorMessage: 'Too dark',
  });
  // Called a success, but with no picture in it. That throws instead of giving a record, even when
  // neither type nor number is known.
  const empty = answer({ taskUUID: 't', status: 'success' });
  expect(() => taskRecordFromPayload(empty, wanted)).toThrow('without a result');
  expect(() => taskRecordFromPayload(empty, { taskId: 't' })).toThrow('without a result');
  // The same failure told beside the items instead of among them must lead to the same record.
  const apart = { ...answer(drawn), errors: [{ taskUUID: 't', message: 'Too dark' }] };
  expect(taskRecordFromPayload(apart, wanted)).toMatchObject({
    status: 'success',
    media: [{ url: drawn.imageURL }, { withheld: 'Too dark' }],
  });
  // By default the order dates from 1970, so a task that Runware doesn't know has long been
  // overdue.
  const ask = (orderedAt = 0) => getRunwareTaskRecord({ taskId: 'unknown', apiKey, orderedAt });
  await sandbox.addFault(ROUTE, { status: 429, message: 'Slow down' });
  // A refused question says nothing about the task, so it rejects and gives no record with an
  // error, which would end the task. The fault holds for one request, and the next question gets a
  // real answer.
  await expect(ask()).rejects.toMatchObject({ statusCode: 429 });
  const { status, errorMessage } = await ask();
  expect([status, errorMessage]).toEqual([
    'error',
    expect.stringContaining('may have been charged'),
  ]);
  // The order may still be on its way.
  expect(await ask(Date.now())).toMatchObject({ status: 'pending' });

  // The others never came.
  await sandbox.addFault(ROUTE, { times: 2, answer: { data: [drawn] } });
  // An hour has passed since this order. The same single picture of two is still pending for a
  // fresh order, but for this one it is taken as all there will be.
  const late = { ...wanted, apiKey, orderedAt: Date.now() - 60 * 60_000 };
  expect((await getRunwareTaskRecord({ ...late, orderedAt: Date.now() })).status).toBe('pending');
  expect((await getRunwareTaskRecord(late)).status).toBe('success');
});

test('a refused clip ends at once, a lost answer leaves it to be asked for', async () => {
  const order = { modelId: 'runware-wan-3', prompt: 'A boat', duration: 2, apiKey };
  // The key is put into the message on purpose, to show that it is redacted before the error is
  // passed on.
  await sandbox.addFault(ROUTE, { status: 402, message: `Add credits for ${apiKey}` });
  await expect(generateRunwareVideo(order)).rejects.toMatchObject({
    taskEnded: true,
    statusCode: 402,
    message: 'Runware video generation failed: Add credits for [redacted]',
  });
  await sandbox.addFault(ROUTE, { cut: true });
  // The rejection is turned into a value so that its code and the absence of taskEnded can be
  // checked together. Without that mark, the clip may still be asked for.
  const lost = await generateRunwareVideo(order).catch((error) => error);
  expect([lost.code, lost.taskEnded]).toEqual(['SERVICE_ANSWER_LOST', undefined]);
  expect(await generateRunwareVideo(order)).toMatchObject({
    videoUrl: expect.stringMatching(/mp4$/),
    cost: 0.02,
  });
});

const FRAME = { imageBase64: 'first', lastFrameBase64: 'last' };
// Each row has a model, a request and the part of the task that matters. Models differ for the
// same wish: a length of 5 seconds becomes 4 for one, and the clip to be edited is sent as the
// video to one model and as a reference video to another. An empty request shows the default
// length.
test.each([
  ['runware-veo-3-1', { duration: 5, aspectRatio: '9:16' }, { duration: 4, width: 720 }],
  ['runware-veo-3-1', { ...FRAME, resolution: '4K' }, { resolution: '4K' }],
  ['runware-seedance-2', { resolution: '4k', aspectRatio: '1:1' }, { width: 2160, height: 2160 }],
  ['runware-seedance-2-5', { aspectRatio: 'Auto' }, { resolution: '720p' }],
  [
    'runware-seedance-2-5',
    { motionReferenceUrl: 'clip', referenceVideos: ['clip'], videoMode: 'video-edit' as const },
    { duration: 'auto', inputs: { video: 'clip' } },
  ],
  [
    'runware-minimax-h3',
    { motionReferenceUrl: 'clip', referenceVideos: ['clip'], videoMode: 'video-edit' as const },
    { width: 2560, inputs: { referenceVideos: ['clip'] } },
  ],
  [
    'runware-flux-3-video-draft',
    { motionReferenceUrl: 'clip', videoMode: 'extend' as const, generateAudio: false },
    { settings: { audio: false, draft: true }, inputs: { video: 'clip' } },
  ],
  ['runware-kling-3-turbo', {}, { duration: 5 }],
  ['runware-flux-3-video', { aspectRatio: '1:1' }, { width: 960, height: 960 }],
  ['runware-flux-3-video', { draftId: 'd', ...FRAME }, { inputs: { draftCache: 'd' } }],
])('%s with %o', (modelId, request, expected) => {
  const task = toRunwareVideoTask({ ...request, modelId, apiKey });
  expect(task).toMatchObject(expected);
  // The size is given either in pixels or by the name of a resolution, and a task must not hold
  // both.
  expect('width' in task && 'resolution' in task).toBe(false);
});

// Each request goes just past one limit, such as 2001 characters where 2000 are allowed or four
// references where three are. The error comes while the task is being built, so nothing has been
// sent.
test.each([
  ['runware-minimax-h3', { prompt: 'x'.repeat(2001) }, 'prompt must be 2000 characters or fewer.'],
  ['runware-veo-3-1', { referenceImages: ['a', 'b', 'c', 'd'] }, 'supports at most 3 reference'],
  ['runware-kling-3-standard', { referenceImages: ['a'] }, 'does not support reference-image'],
  ['runware-wan-3', { ...FRAME, referenceImages: ['a'] }, 'cannot combine frame images'],
  ['runware-minimax-h3', { referenceAudios: ['a'] }, 'requires an image or video'],
  ['runware-kling-3-turbo', { lastFrameBase64: 'a' }, 'does not support first/last-frame'],
])('%s refuses %o before it costs anything', (modelId, request, message) => {
  expect(() => toRunwareVideoTask({ ...request, modelId, apiKey })).toThrow(
    `${modelId} ${message}`,
  );
});

test('the balance is all that leaves the account', async () => {
  const balance = { amount: 12.5, freeBalance: 0, currency: 'USD' };
  // Compared as a whole, so a further field of the account that slipped through would fail the
  // test.
  expect(await getRunwareAccountDetails(apiKey)).toEqual({ balance });
});
