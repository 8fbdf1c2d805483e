/*
 * Sends requests to the video handler on a bench whose provider is mocked, and checks both the
 * answer to the caller and the order that reaches the provider. Each test calls setUp for its own
 * bench: `generate` gives the handler's answer, while `sent` goes one step further and returns
 * what the provider was called with. Where runs have to overlap, a test holds the provider with
 * promises and resolves them itself, so the order of its lines decides which run ends first. The
 * clips are real files in the bench's video folder, because the code under test measures and reads
 * them.
 */
import { randomBytes } from 'node:crypto';
import { appendFileSync, readFileSync, statSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { pause } from '../../../shared/pause.ts';
import { clip, createGenerationBench } from '../../testing/generation-bench.ts';
import { film, PNG, record } from '../../testing/media-samples.ts';
import { makeOpaqueDataUrl } from '../../utils/opaque-picture.ts';
import { prepareVideoInput } from '../providers/prepare-video-input.ts';
import type { GeneratedResult } from '../providers/provider.ts';
import type { VideoAdapterRequest } from '../providers/provider-adapter.ts';

const node = { workflowId: 'w', nodeId: 'n' };
/**
 * The body that `generate` starts from. Fields of a test replace these, so another workflowId or
 * nodeId makes it a request of another node.
 */
const request = { ...node, videoModel: 'fal-known', prompt: 'a fox runs' };

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
});
afterEach(() => vi.restoreAllMocks());

function setUp() {
  const bench = createGenerationBench();
  const service = bench.start();
  const generate = (body: object) =>
    bench.call(service.generateVideoHandler, { body: { ...request, ...body } });
  return {
    bench,
    service,
    generate,
    /** The request that the provider receives. */
    async sent(body: object) {
      // The status is checked first: after a refused order, the last call would be missing or
      // belong to an earlier order.
      expect(await generate(body)).toMatchObject({ status: 200 });
      return bench.videos.mock.lastCall?.[0] as VideoAdapterRequest;
    },
  };
}

test('a node makes one video at a time', async () => {
  const { bench, generate } = setUp();
  // The first video stays unfinished until `resolve` is called, so the next request meets a
  // running one.
  const { promise, resolve } = Promise.withResolvers<GeneratedResult>();
  // It holds for one call only. The request from the other workflow further down gets the bench's
  // usual answer and can finish.
  bench.videos.mockReturnValueOnce(promise);
  // Not awaited here, since it can't end before `resolve` is called.
  const first = generate({ jobId: 'first' });
  expect(await generate({ jobId: 'second' })).toEqual({
    status: 409,
    body: {
      error:
        'A video generation is already running for this node. Wait for it to finish before starting another run.',
      status: 'pending',
    },
  });
  // A busy node refuses before a job is written, so the second id leaves no trace in the database.
  expect(bench.jobs.getGenerationJob('second')).toBeUndefined();
  // The same node id in another workflow counts as another node, even while the first video is
  // still being made.
  expect(await generate({ workflowId: 'other' })).toMatchObject({ status: 200 });
  resolve(clip('one'));
  expect(await first).toMatchObject({
    status: 200,
    body: {
      resultUrl: expect.stringMatching(/^\/library\/videos\/vid_\w+\.mp4$/),
      providerGeneration: { providerId: 'fal', modelId: 'fal-known', statefulEditable: false },
    },
  });
  // The request named neither shape nor resolution, so both are recorded as 'Auto'.
  expect(bench.sidecar('n', 'videos')).toMatchObject({
    model: 'fal-known',
    type: 'videos',
    aspectRatio: 'Auto',
    resolution: 'Auto',
  });
});

test('a node whose video hangs can make another one once the first is given up', async () => {
  const { bench, service, generate } = setUp();
  const hanging = Promise.withResolvers<GeneratedResult>();
  // The task is reported before the provider hangs, so the run is one that has already been
  // ordered when it is cancelled.
  bench.videos.mockImplementationOnce(({ onStatus }) => {
    onStatus({ providerTaskId: 'task' });
    return hanging.promise;
  });
  // The provider refuses to cancel. The first run is given up here but goes on there, and its
  // video can still arrive.
  bench.cancelTask.mockRejectedValue(new Error('It has begun'));
  const first = generate({ jobId: 'first' });
  // Without this wait, the cancellation could come while the run is still being prepared and has
  // no task.
  await expect.poll(() => bench.videos).toHaveBeenCalledOnce();
  await bench.call(service.cancelGenerationHandler, { body: { ...node, jobId: 'first' } });
  const next = Promise.withResolvers<GeneratedResult>();
  bench.videos.mockReturnValueOnce(next.promise);
  const second = generate({ jobId: 'second' });
  // The late video arrives while the second run holds the node.
  hanging.resolve(clip('late'));
  expect(await first).toMatchObject({ status: 200 });
  // The end of the first run must not free the node that now belongs to the second. If it did,
  // this third request would be accepted.
  expect(await generate({ jobId: 'third' })).toMatchObject({ status: 409 });
  next.resolve(clip('new'));
  expect(await second).toMatchObject({ status: 200 });
});

test('whatever goes wrong, the node can run again', async () => {
  const { bench, generate } = setUp();
  const gone = '/library/images/gone.png';
  const unreadable = (name: string) => ({
    error: expect.stringContaining(`${name} can't be read`),
    code: 'INPUT_UNREADABLE',
  });
  const motionControl = { videoModel: 'fal-known-motion-control', videoMode: 'reference' };
  // Pairs of a body and the exact error that it gets. The model's name is repeated as it was sent,
  // so the space before Kling-3 gives two spaces in the message.
  for (const [body, answer] of [
    [{ videoModel: ' Kling-3' }, { error: 'Model  Kling-3 has been removed from Morlavex.' }],
    [{ videoModel: 'fal-new' }, { error: 'Unsupported Fal video model: fal-new' }],
    [{ videoModel: 'new' }, { error: 'Unsupported video model: new' }],
    [
      motionControl,
      {
        error:
          'fal-known-motion-control is only available in Motion Control mode with a source video and character image.',
      },
    ],
    // Without the source video, the user would pay for an unrelated video.
    [{ imageBase64: gone }, unreadable('The start frame')],
    [{ imageBase64: PNG, lastFrameBase64: gone }, unreadable('The end frame')],
    [{ motionReferenceUrl: gone }, unreadable('The source video')],
    [{ referenceImages: [PNG, gone] }, unreadable('Reference image 2')],
  ]) {
    // All rounds use the same node. If a refusal left it occupied, the next round would get 409
    // instead of its own error.
    expect(await generate(body!)).toEqual({ status: 400, body: answer });
  }
  expect(bench.videos).not.toHaveBeenCalled();
  // An error of the provider comes after the order has begun, so it gives 500 with the provider's
  // own message. The node has to be free after that, too.
  bench.videos.mockRejectedValueOnce(new Error('refused'));
  expect(await generate({})).toEqual({ status: 500, body: { error: 'refused' } });
  expect(await generate({})).toMatchObject({ status: 200 });
});

test('a paid video is not lost when the library cannot take it', async () => {
  const { bench, service, generate } = setUp();
  const { VIDEOS_DIR } = bench.settings;
  bench.videos.mockImplementationOnce(async ({ onStatus }) => {
    onStatus({ providerTaskId: 'task' });
    return clip('film');
  });
  // A file is put where the folder should be, so the finished video can't be saved.
  bench.settings.VIDEOS_DIR = join(VIDEOS_DIR, 'no folder');
  writeFileSync(bench.settings.VIDEOS_DIR, '');
  const pending = { status: 202, body: { status: 'pending' } };
  // As the provider's task is known, the answer is 202 and the job stays pending rather than
  // failed.
  expect(await generate({ jobId: 'job' })).toMatchObject(pending);
  bench.settings.VIDEOS_DIR = VIDEOS_DIR;
  // With the folder back, reconciling asks for the task by its id and saves the video that it
  // gets.
  bench.readTask.mockResolvedValue({ status: 'success', videoBuffer: Buffer.from('film') });
  await service.reconcileRecoverableGenerationJobs(bench.settings);
  expect(bench.jobs.getGenerationJob('job')).toMatchObject({ status: 'succeeded' });
  // Still one call: the video was fetched from the existing task, not ordered and paid for a
  // second time.
  expect(bench.videos).toHaveBeenCalledOnce();
});

test('of too many references, images go before videos and videos before audios', async () => {
  const { sent } = setUp();
  const list = (kind: string, count: number) =>
    Array.from({ length: count }, (_, index) => `https://example.com/${kind}/${index}`);
  const references = {
    referenceImages: list('image', 30),
    referenceVideos: list('video', 30),
    referenceAudios: list('audio', 10),
  };
  const counts = (request: VideoAdapterRequest) =>
    [request.referenceImages, request.referenceVideos, request.referenceAudios].map(
      ({ length }) => length,
    );
  // Of 50 places, the 30 images take 30 and the videos the other 20 of their 30, which leaves none
  // for the 10 audios.
  expect(counts(await sent(references))).toEqual([30, 20, 0]);

  const motionReferenceUrl = 'https://example.com/film.mp4';
  const edit = { ...references, videoMode: 'video-edit', motionReferenceUrl };
  const { referenceVideos, ...other } = await sent(edit);
  expect(other).toMatchObject({ motionReferenceUrl });
  // The edited video goes to the front: 1 + 20 videos are cut to the 20 places beside 30 images,
  // so the last reference drops out.
  expect([referenceVideos.length, referenceVideos[0]]).toEqual([20, motionReferenceUrl]);
});

test('a recording from a Mac reaches the provider as a video', async () => {
  const { bench, sent } = setUp();
  const take = join(bench.settings.VIDEOS_DIR, 'take.mov');
  record(...film('red'), '-pix_fmt', 'yuv420p', take);
  const mov = `data:video/quicktime;base64,${readFileSync(take, 'base64')}`;
  const motionReferenceUrl = '/library/videos/take.mov';
  const motion = { videoModel: 'fal-known-motion-control', videoMode: 'motion-control' };
  // Motion control gets the recording as its source only, not as a reference too. Sound is on
  // because the request doesn't turn it off.
  expect(await sent({ ...motion, motionReferenceUrl, imageBase64: PNG })).toMatchObject({
    motionReferenceUrl: mov,
    imageBase64: await makeOpaqueDataUrl(PNG),
    referenceVideos: [],
    generateAudio: true,
  });
  const edit = { videoMode: 'video-edit', motionReferenceUrl, generateAudio: false };
  // The clip is both the edited video and a reference here. Both are read to the same data URL, so
  // it is sent once in the list.
  expect(await sent({ ...edit, referenceVideos: [motionReferenceUrl] })).toMatchObject({
    motionReferenceUrl: mov,
    referenceVideos: [mov],
    generateAudio: false,
  });
});

test.each(['video-edit', 'motion-control'])(
  'without FFmpeg, an order for %s needs the measures that the window has taken',
  async (videoMode) => {
    const { bench, generate, sent } = setUp();
    record(...film('red'), join(bench.settings.VIDEOS_DIR, 'film.mp4'));
    // No program is at this path, so FFmpeg counts as not installed and the server can't measure
    // the clip itself.
    vi.stubEnv('FFMPEG_PATH', '/no/such/ffmpeg');
    const order = { videoMode, motionReferenceUrl: '/library/videos/film.mp4' };
    expect(await generate(order)).toMatchObject({
      status: 400,
      body: { error: expect.stringMatching(/nothing was ordered.*FFmpeg is not installed/) },
    });
    // The refusal has to come before the order, since the provider would charge for it.
    expect(bench.videos).not.toHaveBeenCalled();
    // Measures that come with the request take the place of the server's own and reach the
    // provider unchanged.
    const measures = { seconds: 1, width: 64, height: 64 };
    expect(await sent({ ...order, motionReferenceMeasures: measures })).toMatchObject({
      sourceMeasures: measures,
    });
  },
);

/** Records a clip and fills it up with free space, which takes no room on the disk. */
function recordLarge(path: string, megabytes: number) {
  record(...film('red'), '-pix_fmt', 'yuv420p', path);
  // An MP4 file is a row of boxes, each with a length of four bytes and a type of four letters.
  // Players skip a box of the type `free`, so the clip stays playable.
  const free = Buffer.from('\0\0\0\0free');
  // The length includes the box's own eight bytes. For 51 megabytes it is 53,477,376, which is
  // also what the file grows by. Four bytes hold less than 4096 megabytes.
  free.writeUInt32BE(megabytes * 1024 ** 2);
  const { size } = statSync(path);
  appendFileSync(path, free);
  // Makes the file longer, not shorter: the end moves to where the box says that it ends.
  truncateSync(path, size + megabytes * 1024 ** 2);
}

test('large clips are sent one after the other, and those that are too large not at all', async () => {
  const { bench, generate } = setUp();
  const edit = { videoMode: 'video-edit', motionReferenceUrl: '/library/videos/film.mp4' };
  const path = join(bench.settings.VIDEOS_DIR, 'film.mp4');
  recordLarge(path, 381);
  expect(await generate(edit)).toMatchObject({
    status: 413,
    body: { error: expect.stringContaining('Trim it first') },
  });
  recordLarge(path, 51);
  // Counts the orders that have reached the provider but have no task yet; `together` keeps that
  // count at the start of each order.
  let unaccepted = 0;
  const together: number[] = [];
  bench.videos.mockImplementation(async ({ onStatus }) => {
    unaccepted += 1;
    together.push(unaccepted);
    // Long enough for other orders to come in if they were let through. Then `together` would
    // contain a 2 or a 3.
    await pause(300);
    // Lowered before the task is reported, since the next order may start as soon as that is
    // known.
    unaccepted -= 1;
    onStatus({ providerTaskId: `task-${together.length}` });
    return clip('one');
  });
  // Three different nodes, because a single node would refuse the second and third order with 409.
  await Promise.all(['a', 'b', 'c'].map((nodeId) => generate({ ...edit, nodeId, jobId: nodeId })));
  expect(together).toEqual([1, 1, 1]);
});

test('an order with a large clip waits only while another one is sent, and can be cancelled', async () => {
  const { bench, service, generate } = setUp();
  const edit = { videoMode: 'video-edit', motionReferenceUrl: '/library/videos/film.mp4' };
  recordLarge(join(bench.settings.VIDEOS_DIR, 'film.mp4'), 51);
  // Two gates for the two parts of a run: `isSent` ends the sending of the clip, `isMade` the
  // making of the video.
  const isSent = Promise.withResolvers<void>();
  const isMade = Promise.withResolvers<void>();
  bench.videos.mockImplementation(async ({ onStatus }) => {
    await isSent.promise;
    onStatus({ hasClips: true });
    await isMade.promise;
    return clip('one');
  });
  const order = (id: string) => generate({ ...edit, workflowId: 'w', nodeId: id, jobId: id });
  const [first, second, third] = [order('a'), order('b'), order('c')];
  // Waits until the third order is in the queue, so that the cancellation meets it there and not
  // during its preparation.
  await expect.poll(() => bench.jobs.getGenerationJob('c')?.label).toBe('Waiting to send');
  const cancelled = { workflowId: 'w', nodeId: 'c', jobId: 'c' };
  const cancelling = bench.call(service.cancelGenerationHandler, { body: cancelled });
  expect(await third).toMatchObject({ body: { error: 'Generation cancelled' } });
  await cancelling;
  // One order is being sent and another still waits for it.
  await expect.poll(() => bench.videos).toHaveBeenCalledTimes(1);
  isSent.resolve();
  // The report that the provider has the clips lets the next order start, although the first video
  // isn't made yet. The cancelled order never gets there, so the count ends at two.
  await expect.poll(() => bench.videos).toHaveBeenCalledTimes(2);
  isMade.resolve();
  expect(await Promise.all([first, second])).toMatchObject([{ status: 200 }, { status: 200 }]);
});

test('of a picture with more bytes than Kling takes, a lighter copy of the same size is sent', async () => {
  const { sent } = setUp();
  const [width, height] = [2400, 1600];
  // Random pixels can hardly be compressed: 2400 × 1600 × 3 gives 11,520,000 bytes, and the PNG
  // stays above ten million.
  const noise = sharp(randomBytes(width * height * 3), { raw: { width, height, channels: 3 } });
  const png = await noise.png().toBuffer();
  expect(png.length).toBeGreaterThan(10_000_000);
  const picture = `data:image/png;base64,${png.toString('base64')}`;
  const order = { imageBase64: picture, referenceImages: [picture] };
  const { imageBase64, referenceImages } = await sent(order);
  const lighter = Buffer.from(imageBase64!.replace('data:image/jpeg;base64,', ''), 'base64');
  expect(lighter.length).toBeLessThan(10_000_000);
  expect(await sharp(lighter).metadata()).toMatchObject({ format: 'jpeg', width, height });
  // Compared outside of `expect`, so that a failure doesn't print megabytes of base64.
  expect(referenceImages?.[0] === imageBase64).toBe(true);
  // The Morlavex account gets the same.
  const managed = await prepareVideoInput({ type: 'image', dataUrl: picture });
  expect(managed.dataUrl === imageBase64).toBe(true);
});

test('only the draft that the same service made with the matching model is enhanced', async () => {
  const { bench, generate, sent } = setUp();
  const draft = { providerId: 'fal', modelId: 'fal-known-draft', draftId: 'draft' };
  const enhance = (motionReferenceProviderGeneration: object) => ({
    videoMode: 'draft-enhance',
    motionReferenceProviderGeneration,
    motionReferenceUrl: '/library/videos/gone.mp4',
  });
  // Each of these differs from the matching draft in one field, which is enough to refuse it.
  for (const foreign of [
    { ...draft, providerId: 'runware' },
    { ...draft, modelId: 'fal-known-other-draft' },
    { ...draft, draftId: '' },
  ]) {
    expect(await generate({ ...enhance(foreign), jobId: 'job' })).toEqual({
      status: 400,
      body: { error: 'Draft Enhance requires the matching completed FLUX 3 Draft generation.' },
    });
    // Unlike the refusal of a busy node, this one leaves a failed job behind.
    expect(bench.jobs.getGenerationJob('job')).toMatchObject({ status: 'failed' });
  }
  expect(bench.videos).not.toHaveBeenCalled();
  // The clip at this address doesn't exist, yet the order succeeds: the provider keeps the draft,
  // so its id is sent and the file isn't read.
  expect(await sent(enhance(draft))).toMatchObject({ draftId: 'draft' });

  // The library keeps the provider's details of each video of a node.
  const addresses: string[] = [];
  // The same node makes both drafts, so its details must be kept for each video and not just for
  // the latest.
  for (const draftId of ['first', 'second']) {
    const providerGeneration = { ...draft, draftId, generatedAt: '' };
    bench.videos.mockResolvedValueOnce({ ...clip(draftId), providerGeneration });
    const { body } = await generate({ nodeId: 'draft', videoModel: 'fal-known-draft' });
    // The query must not get in the way of finding the video in the library.
    addresses.push(`${body.resultUrl}?t=1`);
  }
  // No details are sent this time, so they have to come from the library. The first address must
  // still lead to the first draft after the second was made.
  for (const [index, draftId] of ['first', 'second'].entries()) {
    const fromLibrary = { videoMode: 'draft-enhance', motionReferenceUrl: addresses[index] };
    expect(await sent(fromLibrary)).toMatchObject({ draftId });
  }
});
