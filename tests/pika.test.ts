/*
 * Runs the Pika services against a sandbox that plays the remote service, and checks both what
 * they send and what they make of the answers. Tests that talk to the sandbox queue a fault for a
 * route with addFault, call a service function, then read the recorded requests back with
 * sandbox.requests. The two tables at the end need no sandbox traffic: they call buildPikaRequest
 * directly and look at the operation path, the input or the error. The sandbox is shared by the
 * whole file, so a fault has to be added before the call that should meet it.
 */
import { expect, test, vi } from 'vitest';
import { generatePikaImage, generatePikaVideo } from '../server/services/pika/generate.ts';
import { getPikaJobRecord } from '../server/services/pika/jobs.ts';
import { pika } from '../server/services/pika/provider.ts';
import { buildPikaRequest } from '../server/services/pika/request.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../shared/services/paid-request.ts';
import { shareProviderSandbox } from './kit/provider-sandbox.ts';

/** Nobody has to wait between two looks at a job. */
vi.mock('../shared/pause.ts', () => import('./kit/short-pause.ts'));

/**
 * These patterns serve twice: they pick the route a fault applies to and filter the recorded
 * requests. The star takes in slashes as well, so one pattern covers paths such as
 * openai/gpt-image-2/image-to-image.
 */
const ORDER = 'POST /pika/v1/media/*operation';
const LOOK = 'GET /pika/v1/media/jobs/:id';
const PIXEL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==';
/**
 * One of the failure cases below puts this key into the service's answer and expects it to come
 * back as [redacted], so the value has to be recognisable as a key inside a longer message.
 */
const apiKey = 'sandbox-key-12345';
const sandbox = await shareProviderSandbox();

test('a picture is uploaded once, ordered once, and its results are fetched with the key', async () => {
  // Holds undefined for a status that came without a job id, and the phase for one that had it.
  // The expected start, undefined and then 'running', therefore says that a status is reported
  // before the job has an id.
  const phases: (string | undefined)[] = [];
  // The same picture is given twice, and it is the prompt too. The expected order has two
  // addresses in image_urls but leaves the prompt as it was, so only the image fields may be
  // exchanged for uploads.
  const result = await generatePikaImage({
    modelId: 'pika-gpt-image-2',
    prompt: PIXEL,
    variations: 2,
    apiKey,
    imageBase64Array: [PIXEL, PIXEL],
    imageQuality: 'high',
    transparentBackground: true,
    onStatus: ({ phase, providerTaskId }) => phases.push(providerTaskId && phase),
  });
  const [order, ...others] = await sandbox.requests(ORDER);
  const address = expect.stringMatching(/^http:.*\/files\//);
  expect(others).toEqual([]);
  expect(order?.notes).toEqual({
    operation: 'openai/gpt-image-2/image-to-image',
    name: expect.stringMatching(/^[\da-f-]{36}$/),
    input: {
      prompt: PIXEL,
      num_images: 2,
      quality: 'high',
      image_urls: [address, address],
      background: 'transparent',
      output_format: 'png',
    },
  });
  // Two equal pictures lead to a single upload of 70 bytes, the decoded size of PIXEL. The blank
  // authorization shows that the key does not travel with the file itself.
  const uploads = await sandbox.requests('PUT /files/:name');
  expect(uploads.map(({ notes }) => notes)).toEqual([
    { type: 'image/png', size: 70, authorization: '' },
  ]);
  expect(phases.slice(0, 2)).toEqual([undefined, 'running']);
  expect(result).toMatchObject({ providerTaskKind: order?.notes.operation });
  // The results lie on the sandbox's own host, so the headers carry the key. A result on another
  // host has to come without them, as the test with cdn.test checks.
  expect(result.media).toEqual(
    Array.from({ length: 2 }, () => ({ url: address, headers: { 'X-API-Key': apiKey } })),
  );
});

const CLIP = { modelId: 'pika-wan-3', prompt: 'A boat', duration: 2, apiKey };

// Each row pairs a fault with the fields the error must have; other fields are not compared. A 502
// without a readable reason or a cut answer leaves open whether the order arrived, hence
// SERVICE_ANSWER_LOST, while a 502 with a known code gets its own message. A text of 400
// characters gives way to a general one, though its code is kept. A 500 that names a failed job
// counts as the end of that job, and timed_out turns its status into 504.
test.each([
  [{ status: 502 }, { code: 'SERVICE_ANSWER_LOST' }],
  [{ cut: true }, { code: 'SERVICE_ANSWER_LOST' }],
  [
    { status: 502, answer: { error: { code: 'Admission_Suspended', message: 'x' } } },
    { statusCode: 502, message: 'Pika is not accepting new jobs right now. Try again shortly.' },
  ],
  [
    { status: 400, answer: { code: 'odd', message: 'x'.repeat(400) } },
    { statusCode: 400, code: 'odd', message: 'Pika submit failed: HTTP 400' },
  ],
  [{ status: 400, answer: { message: `No ${apiKey}` } }, { message: 'No [redacted]' }],
  [
    { status: 500, answer: { id: 'j', status: 'failed', error: { code: 'timed_out' } } },
    { taskEnded: true, statusCode: 504, message: 'Pika timed out while generating. Try again.' },
  ],
])('an order that meets %o goes out once and says why', async (fault, failure) => {
  await sandbox.addFault(ORDER, fault);
  await expect(generatePikaVideo(CLIP)).rejects.toMatchObject(failure);
  // Sending the order again could start a second paid job, so one request is the limit even where
  // the answer was lost.
  expect(await sandbox.requests(ORDER)).toHaveLength(1);
});

test('only the word of Pika ends a job, and foreign hosts never see the key', async () => {
  // A 503 to a look says nothing about the job itself. The loop has to go on looking until the
  // video is there.
  await sandbox.addFault(LOOK, { status: 503, message: 'Busy' });
  expect(await generatePikaVideo(CLIP)).toMatchObject({
    media: { url: expect.stringMatching(/mp4$/) },
  });
  // Both addresses are plausible results, but once the videos list has an entry, the single url
  // beside it must not be added as a second one.
  const output = { videos: [{ url: 'https://cdn.test/a.mp4' }], url: 'https://cdn.test/b.mp4' };
  await sandbox.addFault(LOOK, { answer: { id: 'j', status: 'completed', output } });
  expect((await getPikaJobRecord({ taskId: 'j', apiKey })).media).toEqual([
    { url: 'https://cdn.test/a.mp4' },
  ]);
  // The fault was used up by the look before, so this one reaches the sandbox itself, which has no
  // job j and answers 404.
  await expect(getPikaJobRecord({ taskId: 'j', apiKey })).rejects.toMatchObject({
    statusCode: 404,
  });
});

test('a job that is finished without a result ends after a few looks', async () => {
  // Five empty answers are the most this job gets. A sixth look would meet the sandbox's ordinary
  // answer and could find a video, so the loop must give up by then.
  await sandbox.addFault(LOOK, { answer: { id: 'j', status: 'completed', output: {} }, times: 5 });
  await expect(generatePikaVideo(CLIP)).rejects.toMatchObject({
    taskEnded: true,
    message: `Pika completed without a video URL. ${MAY_HAVE_BEEN_CHARGED}`,
  });
});

test('an address that only this network can read is never passed on', async () => {
  const referenceImages = ['http://192.168.1.5/secret.png'];
  await expect(
    generatePikaVideo({ ...CLIP, referenceImages, videoMode: 'reference' }),
  ).rejects.toMatchObject({
    statusCode: 400,
    message: expect.stringMatching(/^Pika could not read a connected/),
  });
  // Without a route, requests returns whatever arrived. An empty list means that the address was
  // refused before an upload or an order left.
  expect(await sandbox.requests()).toEqual([]);
});

test('whoever loses the connection while a picture goes up hears that nothing was ordered', async () => {
  await sandbox.addFault('POST /pika/v1/media/uploads', { drop: true });
  const order = { ...CLIP, imageBase64: PIXEL };
  await expect(generatePikaVideo(order)).rejects.toThrow('nothing was ordered');
  // The real function is taken out first, because the mock calls it; going through
  // AbortSignal.timeout there would call the mock again without end.
  const { timeout } = AbortSignal;
  // Time limits shrink to a hundredth, so 30000 ms become 300 ms and the stalled upload fails
  // quickly. Rounding up keeps a small limit at 1 ms or more.
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(Math.ceil(ms / 100)));
  await sandbox.addFault('POST /pika/v1/media/uploads', { stall: true });
  await expect(generatePikaVideo(order)).rejects.toThrow('nothing was ordered');
  expect(await sandbox.requests(ORDER)).toEqual([]);
});

test('a key is good when Pika looks for the job, and the service is offered where it has an address', async () => {
  // No fault is set here, so the look gets the sandbox's plain answer about a job, and that has to
  // count as proof of the key. A 403 means a bad key, and an answer with status 200 that makes no
  // sense must not pass as a good one.
  await pika.checkKeys({ PIKA_API_KEY: apiKey });
  await sandbox.addFault(LOOK, { status: 403 });
  await expect(pika.checkKeys({ PIKA_API_KEY: apiKey })).rejects.toThrow('Invalid Pika API key');
  await sandbox.addFault(LOOK, { nonsense: true });
  await expect(pika.checkKeys({ PIKA_API_KEY: apiKey })).rejects.toThrow('HTTP 200');
  for (const [address, isOffered] of [
    ['', false],
    ['https://pika.test', true],
  ] as const) {
    vi.stubEnv('MORLAVEX_PIKA_API_URL', address);
    // Without the reset, the second import would return the module loaded in the first round, with
    // the provider list made for the other address.
    vi.resetModules();
    const table = await import('../server/services/generation/provider-table.ts');
    expect(table.GENERATION_PROVIDERS.some(({ id }) => id === 'pika')).toBe(isOffered);
  }
});

/**
 * buildPikaRequest puts these strings into the input unchanged, so a short word shows which field
 * an input ends up in. EDIT names the same clip in two places, and the expected video_urls has it
 * once.
 */
const FRAMES = { imageBase64: 'first', lastFrameBase64: 'last' };
const EDIT = {
  motionReferenceUrl: 'clip',
  referenceVideos: ['clip'],
  videoMode: 'video-edit',
} as const;

// The path follows from the inputs as well as from the model: flux-3-video goes to video-to-video
// with a clip and to image-to-video with frames. Wishes are translated per model: 16:9 becomes
// 16x9 for one, 4K becomes 4k for Veo, while 3K stays 3K for Seedream. Some are overruled: an edit
// with Seedance turns a duration of 7 into auto, and frames turn 1:1 into adaptive.
test.each([
  [
    'pika-seedream-5-pro',
    { resolution: '3K' },
    'bytedance/seedream-5.0-pro/text-to-image',
    { size: '3K' },
  ],
  [
    'pika-muse-image',
    { aspectRatio: '16:9' },
    'meta/muse-image-1.0/text-to-image',
    { size: '16x9' },
  ],
  [
    'pika-wan-3-prime',
    { referenceImages: ['a'], aspectRatio: 'Adaptive' },
    'alibaba/wan3.0-video-prime/omni-video',
    { reference_image_urls: ['a'], audio: true, ratio: 'adaptive', resolution: '1080p' },
  ],
  [
    'pika-flux-3-video',
    { motionReferenceUrl: 'clip', videoMode: 'extend' },
    'black-forest-labs/flux-3-video/video-to-video',
    { start_video_url: 'clip' },
  ],
  [
    'pika-flux-3-video',
    { ...FRAMES, aspectRatio: 'Auto' },
    'black-forest-labs/flux-3-video/image-to-video',
    { aspect_ratio: 'auto', keyframes: [{ image_url: 'first' }, { image_url: 'last' }] },
  ],
  [
    'pika-seedance-2-5',
    { ...EDIT, duration: 7 },
    'bytedance/seedance-2.5/reference-to-video',
    { duration: 'auto', video_urls: ['clip'] },
  ],
  [
    'pika-seedance-2-5',
    { ...FRAMES, aspectRatio: '1:1' },
    'bytedance/seedance-2.5/image-to-video',
    { ratio: 'adaptive', end_image_url: 'last' },
  ],
  ['pika-minimax-h3', EDIT, 'minimax/h3/reference-to-video', { video_urls: ['clip'] }],
  [
    'pika-gemini-omni-flash',
    EDIT,
    'google/gemini-omni-1.1-flash/video-to-video',
    { video_url: 'clip' },
  ],
  [
    'pika-veo-3-1',
    { referenceImages: ['a'], videoMode: 'reference', duration: 8, resolution: '4K' },
    'google/veo-3.1/text-to-video',
    { reference_image_urls: ['a'], resolution: '4k' },
  ],
  [
    'pika-kling-3-omni',
    { ...FRAMES, videoMode: 'frame-to-frame', generateAudio: false },
    'kling/kling-3.0/omni-video',
    {
      audio: 'off',
      contents: [
        { type: 'prompt', prompt: 'A boat' },
        { type: 'image', url: 'first' },
        { type: 'image', url: 'last' },
      ],
    },
  ],
  [
    'pika-kling-3-motion-control',
    {
      imageBase64: 'a',
      motionReferenceUrl: 'clip',
      videoMode: 'motion-control',
      generateAudio: true,
    },
    'kling/kling-3.0/motion-control',
    { audio: 'original', character_orientation: 'image', image_url: 'a', video_url: 'clip' },
  ],
] as const)('%s with %o', (modelId, order, operationPath, input) => {
  const request = buildPikaRequest({ prompt: 'A boat', ...(order as object), modelId, apiKey });
  expect(request).toMatchObject({ operationPath, input });
});

// The messages are compared as parts of the real ones, so a row may stop in the middle of a
// sentence. Several rows sit right beside an allowed order: Veo with references is accepted above
// with a duration of 8 and refused here with 4. The spread string gives Gemini seven references.
test.each([
  ['pika-veo-3-1-lite', {}, 'pika-veo-3-1-lite does not support text-to-video through Pika.'],
  ['pika-veo-3-1', { referenceImages: ['a'], duration: 4 }, 'Pika Veo reference images require'],
  ['pika-seedance-2-5', { duration: 31 }, 'Pika Seedance 2.5 duration must be auto'],
  [
    'pika-seedance-2-5',
    { ...FRAMES, referenceImages: ['a'], videoMode: 'reference' },
    'Pika Seedance 2.5 first/last frames',
  ],
  ['pika-minimax-h3', { referenceAudios: ['a'] }, 'pika-minimax-h3 cannot use audio as its only'],
  [
    'pika-gemini-omni-flash',
    { referenceImages: [...'abcdefg'] },
    'Pika Gemini Omni 1.1 supports at',
  ],
  ['pika-happyhorse-1-1', FRAMES, 'pika-happyhorse-1-1 image-to-video cannot use all'],
  [
    'pika-minimax-h3',
    { lastFrameBase64: 'a' },
    'pika-minimax-h3 image-to-video requires a first-frame',
  ],
  ['pika-wan-3', { prompt: '' }, 'pika-wan-3 text-to-video requires a prompt.'],
  ['pika-nobody', {}, 'Unsupported Pika model: pika-nobody'],
] as const)('%s refuses %o before it costs anything', (modelId, order, message) => {
  // The order is spread after the default prompt, which lets the pika-wan-3 row replace it. The
  // call is wrapped in a function because buildPikaRequest throws at once, and toThrow has to be
  // the one to catch it.
  const ask = () => buildPikaRequest({ prompt: 'A boat', ...(order as object), modelId, apiKey });
  expect(ask).toThrow(message);
});
