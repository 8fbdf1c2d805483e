/*
 * Runs the OpenRouter image, video and balance functions against a sandbox that records the
 * requests of each route. A test that needs an unusual answer queues it with addFault before the
 * call that is to meet it; otherwise the sandbox gives its usual one. Checked are the returned
 * value or error and, through sent, the fields that arrived. Tests that take the first recorded
 * order count on a record without the orders of earlier tests.
 */
import { expect, test, vi } from 'vitest';
import { readOpenRouterBalance } from '../server/services/openrouter/balance.ts';
import { generateOpenRouterImage } from '../server/services/openrouter/images.ts';
import { openrouter } from '../server/services/openrouter/provider.ts';
import {
  generateOpenRouterVideo,
  getOpenRouterVideoTaskRecord,
} from '../server/services/openrouter/videos.ts';
import type { ProviderStatusEvent } from '../server/services/providers/provider-adapter.ts';
import { drawPhoto } from '../server/testing/media-samples.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/** Nobody has to wait between two looks at a task. */
vi.mock('../shared/pause.ts', () => import('./kit/short-pause.ts'));

const IMAGES = 'POST /openrouter/v1/images';
const VIDEOS = 'POST /openrouter/v1/videos';
const STATUS = 'GET /openrouter/v1/videos/:id';
const apiKey = 'sandbox-key-12345';

const sandbox = await shareProviderSandbox();
const picture = await drawPhoto();

const sent = async (route: string) => (await sandbox.requests(route)).map(({ notes }) => notes);

// A row holds the model, what is asked for, what has to arrive and how many pictures come back.
// "Auto" differs by model: the first two rows leave the field out, the third sends "auto". The
// second row asks for 4 variations, yet orders n: 1, and its "2k" goes out as "2K".
test.each([
  ['openrouter-gpt-image-2', { variations: 4, resolution: 'Auto' }, { n: 4 }, 4],
  [
    'openrouter-gemini-3-pro-image',
    { variations: 4, resolution: '2k', aspectRatio: 'Auto' },
    { n: 1, resolution: '2K' },
    1,
  ],
  [
    'openrouter-grok-imagine-image-2-0',
    { aspectRatio: 'Auto', imageQuality: 'low' },
    { n: 1, aspect_ratio: 'auto', quality: 'low' },
    1,
  ],
] as const)('%s draws with %o', async (modelId, request, fields, count) => {
  const order = { ...request, modelId, apiKey, prompt: 'A boat', imageBase64Array: [picture] };
  const { media, cost } = await generateOpenRouterImage(order);
  // Four pictures cost 0.04 just as one does: the cost is that of the whole request and isn't
  // multiplied by the count.
  expect([media.length, cost]).toEqual([count, 0.04]);
  const [notes] = await sent(IMAGES);
  const common = { model: expect.any(String), prompt: 'A boat', frames: [], references: 1 };
  // toEqual fails on an additional field too, so a resolution of "Auto" that was passed on would
  // be noticed here.
  expect(notes?.fields).toEqual({ ...common, ...fields });
});

test('a picture remembers who made it', async () => {
  const request = { modelId: 'openrouter-muse-image', apiKey, prompt: 'A boat' };
  const own = { ...request, imageBase64Array: [], variations: 1, onStatus() {} };
  expect(await openrouter.images!.generate(own)).toMatchObject({
    providerGeneration: {
      providerId: 'openrouter',
      modelId: request.modelId,
      apiModelId: 'meta/muse-image',
    },
  });
});

test('a clip is ordered once, followed, and fetched without the key from other hosts', async () => {
  const events: ProviderStatusEvent[] = [];
  const clip = await generateOpenRouterVideo({
    modelId: 'openrouter-veo-3-1',
    apiKey,
    prompt: 'A boat',
    duration: 7,
    imageBase64: picture,
    lastFrameBase64: picture,
    generateAudio: true,
    onStatus: (event) => events.push(event),
  });
  expect(clip).toMatchObject({ providerTaskKind: 'openrouter-videos', cost: 0.4 });
  const [notes] = await sent(VIDEOS);
  // The 7 seconds asked for go out as 4. Resolution and aspect ratio, which the order leaves open,
  // are filled in.
  expect(notes?.fields).toMatchObject({
    duration: 4,
    resolution: '720p',
    aspect_ratio: '16:9',
    generate_audio: true,
    frames: ['first_frame', 'last_frame'],
  });
  // The first event already carries the id that is returned at the end, so a listener can know the
  // task before the clip is there.
  expect(events[0]).toMatchObject({ phase: 'submitting', providerTaskId: clip.providerTaskId });

  const elsewhere = 'https://storage.example/clip.mp4';
  await sandbox.addFault(STATUS, {
    answer: { status: 'completed', unsigned_urls: [elsewhere], usage: { cost: 'abc' } },
  });
  const record = await getOpenRouterVideoTaskRecord({ taskId: clip.providerTaskId, apiKey });
  expect(record).toMatchObject({ status: 'success', resultUrls: [elsewhere] });
  // The clip lies on another host, so the record must not offer headers for fetching it. A cost of
  // "abc" becomes undefined, not NaN.
  expect([record.resultHeaders, record.cost]).toEqual([undefined, undefined]);
});

test('a job is read where OpenRouter keeps it, and nowhere else', async () => {
  const order = { modelId: 'openrouter-wan-3', apiKey, prompt: 'A boat' };
  const { providerTaskId: id } = await generateOpenRouterVideo(order);
  // The path uses the id of a real task, so the sandbox can answer it, while the order's own id
  // will be "regional".
  const polling_url = `/openrouter/v1/videos/${id}?region=eu`;
  await sandbox.addFault(VIDEOS, { answer: { id: 'regional', polling_url } });
  const clip = await generateOpenRouterVideo(order);
  // The whole address serves as the task id, query included. That lets the later lookup read the
  // same place without knowing the region.
  expect(clip.providerTaskId).toBe(sandbox.url + polling_url);
  const record = await getOpenRouterVideoTaskRecord({ taskId: clip.providerTaskId, apiKey });
  expect(record.status).toBe('success');

  // Queued before the order, because generateOpenRouterVideo orders and follows in one call. The
  // error can only come from the sandbox's status route, so seeing it proves that the foreign
  // address was passed over and the id used.
  await sandbox.addFault(STATUS, { answer: { status: 'failed', error: 'Found by its id' } });
  const answer = { id: 'foreign', polling_url: 'https://example.com/videos/foreign' };
  await sandbox.addFault(VIDEOS, { answer });
  await expect(generateOpenRouterVideo(order)).rejects.toThrow('Found by its id');
});

test.each([
  ['openrouter-wan-3', { lastFrameBase64: 'x' }, 'does not support last-frame'],
  ['openrouter-veo-3-1', { referenceImages: ['x'] }, 'does not support reference-image'],
  ['openrouter-seedance-2', { referenceVideos: ['x'] }, 'video or audio references'],
  ['openrouter-seedance-2', { referenceImages: ['x', 'x', 'x', 'x'] }, 'at most 3'],
  ['openrouter-seedance-2', { referenceImages: ['x'], imageBase64: 'x' }, 'not both'],
])('%s with %o costs nothing', async (modelId, request, message) => {
  const order = generateOpenRouterVideo({ ...request, modelId, apiKey, prompt: 'A boat' });
  await expect(order).rejects.toThrow(message);
  // The message alone wouldn't show when the refusal came. The empty record does: nothing was
  // ordered.
  expect(await sent(VIDEOS)).toEqual([]);
});

test('a refusal and a failed task are told in the service’s words, without the key', async () => {
  const image = { modelId: 'openrouter-muse-image', apiKey, prompt: 'A boat' };
  // The service repeats the key in its message; only that part is replaced, and the status 402 is
  // kept.
  await sandbox.addFault(IMAGES, { status: 402, message: `Add credits for ${apiKey}` });
  await expect(generateOpenRouterImage(image)).rejects.toMatchObject({
    statusCode: 402,
    message: 'OpenRouter image generation failed: Add credits for [redacted]',
  });
  await sandbox.addFault(STATUS, { answer: { status: 'failed', error: 'Too dark' } });
  const video = generateOpenRouterVideo({ modelId: 'openrouter-wan-3', apiKey, prompt: 'A boat' });
  await expect(video).rejects.toMatchObject({
    taskEnded: true,
    message: 'OpenRouter video generation failed: Too dark',
  });
});

test('a picture without data leaves the others, and an answer that is none is told as such', async () => {
  const image = { modelId: 'openrouter-muse-image', apiKey, prompt: 'A boat', variations: 2 };
  await sandbox.addFault(IMAGES, { answer: { data: [{ b64_json: btoa('picture') }, {}] } });
  const { media } = await generateOpenRouterImage(image);
  // The entry without data keeps its place as a withheld one. toMatchObject compares the length of
  // arrays, so two have to come back.
  expect(media).toMatchObject([{ extension: 'png' }, { withheld: expect.any(String) }]);
  await sandbox.addFault(IMAGES, { nonsense: true });
  await expect(generateOpenRouterImage(image)).rejects.toMatchObject({
    code: 'SERVICE_ANSWER_LOST',
  });
});

test('a clip of which only the model is chosen comes in its usual form', async () => {
  const order = { modelId: 'openrouter-minimax-h3-max', apiKey, prompt: 'A boat' };
  await generateOpenRouterVideo(order);
  const [notes] = await sent(VIDEOS);
  expect(notes?.fields).toMatchObject({ duration: 5, resolution: '768p', aspect_ratio: '16:9' });
});

test('an ordinary key tells its own limit, a management key what the account has left', async () => {
  expect(await readOpenRouterBalance(apiKey)).toEqual({
    amount: null,
    currency: 'USD',
    scope: 'key',
    unlimited: true,
    usage: 3.5,
  });
  // What is left is credits minus usage: 20 - 12.5 = 7.5. Without this answer, the same key is
  // described by its own limit, as above.
  const data = { total_credits: 20, total_usage: 12.5 };
  await sandbox.addFault('GET /openrouter/v1/credits', { answer: { data } });
  expect(await readOpenRouterBalance(apiKey)).toMatchObject({ amount: 7.5, scope: 'account' });
});
