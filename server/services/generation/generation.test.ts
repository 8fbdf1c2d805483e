/*
 * Sends orders, cancellations and status questions through the generation handlers, with mocks in
 * the provider's place, and checks both the answers and how often a picture was really ordered.
 * Each test builds its own bench, which holds the stored jobs, the library folder and the mocks.
 * Starting a second service on the same bench plays a restart, or another application at work
 * beside the first, so whatever that service knows comes from what the first one stored. The mock
 * images stands for the order that costs money, readTask for a later look at a task that exists
 * already.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../../shared/failure.ts';
import { followTask } from '../../../shared/services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED, paidRequest } from '../../../shared/services/paid-request.ts';
import { startLocalService } from '../../../shared/testing/local-service.ts';
import { createGenerationBench, FAL_KEY, picture } from '../../testing/generation-bench.ts';
import { PNG } from '../../testing/media-samples.ts';
import { readDataUrl } from '../../utils/data-url.ts';
import type { HandlerRequest } from './parts.ts';

const node = { workflowId: 'w', nodeId: 'n' };
/**
 * Tests spread this body and change one field at a time. The jobId says whether a request repeats
 * an order or is a new one, while node, model and prompt stay equal unless a test needs them to
 * differ.
 */
const request = { ...node, jobId: 'job', imageModel: 'fal-known', prompt: 'a fox' };
const ago = (minutes: number) => new Date(Date.now() - minutes * 60_000).toISOString();

/**
 * Gathers what the code under test prints, so that the last test can search it for a key. An error
 * is kept with its stack, which holds its message too.
 */
let logged: string;
beforeEach(() => {
  logged = '';
  for (const level of ['log', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation((...parts) => {
      logged += `${parts.map((part) => String(part?.stack ?? part)).join(' ')}\n`;
    });
  }
});
afterEach(() => vi.restoreAllMocks());

/**
 * The handlers come from the first service unless a test passes another one as the last argument.
 * That is how the same question reaches a restarted service without a second set of helpers.
 */
function setUp() {
  const bench = createGenerationBench();
  const service = bench.start();
  return {
    bench,
    service,
    generate: (body: object, { generateImageHandler } = service) =>
      bench.call(generateImageHandler, { body }),
    status: (request: Omit<HandlerRequest, 'settings'>, { generationStatusHandler } = service) =>
      bench.call(generationStatusHandler, request),
    nodeStatus: ({ generationStatusHandler } = service) =>
      bench.call(generationStatusHandler, {
        params: { nodeId: 'n' },
        query: { workflowId: 'w' },
      }),
  };
}

/**
 * The stored form of a task that a provider has accepted. Tests that begin after the order write
 * it straight into the job store and never call the generate handler.
 */
const TASK = { type: 'image', status: 'running', providerId: 'fal', providerTaskId: 'task' };

/** A provider that accepts the task and never finishes it. */
function startEndlessTask({ images }: ReturnType<typeof createGenerationBench>, taskId?: string) {
  const started = Promise.withResolvers<void>();
  // Only the next order hangs. Later ones get the bench's usual answer, which lets a test place a
  // second order beside the endless one.
  images.mockImplementationOnce(({ onStatus }) => {
    // Without a taskId the task counts as running but has no id by which it could be found again.
    // That is the difference between a job that a restart can finish and one that it must report
    // as failed.
    onStatus({ phase: 'running', providerTaskId: taskId, providerTaskKind: 'fal/endpoint' });
    started.resolve();
    // This promise never settles, so a test must not await the request that led here. It awaits
    // the returned promise instead, which resolves once the status has been reported.
    return new Promise(() => {});
  });
  return started.promise;
}

test('a job that has finished is answered again, also after a restart, and not paid for again', async () => {
  const { bench, generate } = setUp();
  const first = await generate(request);
  expect(first).toMatchObject({
    status: 200,
    body: { resultUrl: expect.stringMatching(/^\/library\/images\/img_/) },
  });
  // The second service has never seen the order in its own memory, so the equal resultUrl must
  // come from the stored job.
  const second = await generate(request, bench.start());
  expect(second).toMatchObject({ status: 200, body: { ...first.body, status: 'success' } });
  // An id stands for one request only. With another model under the same id, answering with the
  // old picture would be wrong and ordering a new one would break the promise of the id, hence the
  // 409.
  expect(await generate({ ...request, imageModel: 'fal-known-too' })).toEqual({
    status: 409,
    body: { error: 'Generation job ID is already bound to a different request.' },
  });
  expect(bench.images).toHaveBeenCalledOnce();
});

test('what a full disk could not remember is not ordered, and the answer says so', async () => {
  const { bench, generate } = setUp();
  // The claim is the step that writes the job down before any order. When it throws, the provider
  // must not be called, since a paid task would then exist that no record mentions.
  vi.spyOn(bench.jobs, 'claimGenerationJob').mockImplementation(() => {
    throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
  });
  expect(await generate(request)).toMatchObject({
    status: 507,
    body: { error: 'The disk is full. Nothing was ordered.' },
  });
  expect(bench.images).not.toHaveBeenCalled();
});

test('a job that is under way is told as such, however long it takes', async () => {
  const { bench, service, generate, nodeStatus } = setUp();
  const started = startEndlessTask(bench);
  void generate(request);
  // Nothing has been reported by the provider yet, so a stop at this moment would lose nothing.
  // After the status without a task id the count is 1, because a restart could not find that task
  // again.
  expect(service.countUnrecoverable()).toBe(0);
  await started;
  expect(service.countUnrecoverable()).toBe(1);
  // Makes the record look ten minutes old without waiting. Age alone must not turn a job into a
  // failed one while its request is still open in this process.
  bench.jobs.saveGenerationJob({ jobId: 'job', updatedAt: ago(10) });
  const pending = { status: 'pending', phase: 'running', generationStartedAt: expect.any(String) };
  expect(await generate(request)).toMatchObject({ status: 202, body: pending });
  // After the second request has ended, the first one must still count as active.
  bench.jobs.saveGenerationJob({ jobId: 'job', updatedAt: ago(10) });
  expect(await generate(request)).toMatchObject({ status: 202, body: pending });
  expect((await nodeStatus()).body).toMatchObject({ status: 'pending', phase: 'running' });
  expect(bench.images).toHaveBeenCalledOnce();
});

test('the same picture ordered twice at once is paid once, unless the first order was given up', async () => {
  const { bench, service, generate } = setUp();
  const started = startEndlessTask(bench, 'task');
  void generate(request);
  await started;
  // Another jobId with the same node and content: the id alone would let it pass, so the refusal
  // has to come from comparing what is ordered. A different aspectRatio makes it another picture,
  // and that order goes through.
  const again = { ...request, jobId: 'again' };
  expect(await generate(again)).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('already running for this node') },
  });
  expect(await generate({ ...again, aspectRatio: '1:1' })).toMatchObject({ status: 200 });
  // Giving up the first order frees its place, and the same content can be ordered again under a
  // new id.
  await bench.call(service.cancelGenerationHandler, { body: { ...node, jobId: 'job' } });
  expect(await generate({ ...again, jobId: 'new' })).toMatchObject({ status: 200 });
  // The three calls are the endless order, the one with the ratio 1:1 and the one after the
  // cancellation. The refused order added none.
  expect(bench.images).toHaveBeenCalledTimes(3);
});

test('the same picture ordered twice at once is paid once, also when each tab has an input of its own address', async () => {
  const { bench, generate } = setUp();
  // The picture has to exist, because an input that can't be read is refused with 400 before the
  // comparison matters. The two addresses differ only in their query, ?t=1 against ?t=2, and name
  // the same file.
  writeFileSync(join(bench.libraryDir, 'images', 'lake.png'), readDataUrl(PNG)!);
  const started = startEndlessTask(bench, 'task');
  const input = '/library/images/lake.png?t=';
  void generate({ ...request, imageBase64: [`${input}1`] });
  await started;
  expect(await generate({ ...request, jobId: 'again', imageBase64: [`${input}2`] })).toMatchObject({
    status: 409,
  });
  expect(bench.images).toHaveBeenCalledOnce();
});

test('the same picture ordered in two applications at once is paid once', async () => {
  const { bench, generate } = setUp();
  // Two services share one bench, and isRunning tells each that the other is alive. The refusal in
  // the second one can therefore rest only on the shared store, as the endless request lives in
  // the first.
  const [desktop, browser] = ['desktop', 'browser'].map((own) =>
    bench.start({ own, isRunning: () => true }),
  );
  const started = startEndlessTask(bench, 'task');
  void generate(request, desktop);
  await started;
  expect(await generate({ ...request, jobId: 'again' }, browser)).toMatchObject({
    status: 409,
    body: { error: expect.stringContaining('already running for this node') },
  });
  const other = { ...request, jobId: 'other', prompt: 'an owl' };
  expect(await generate(other, browser)).toMatchObject({ status: 200 });
  expect(bench.images).toHaveBeenCalledTimes(2);
});

test('a task that outlives the backend is finished at the next start', async () => {
  const { bench, service, generate, nodeStatus } = setUp();
  const started = startEndlessTask(bench, 'task');
  void generate(request);
  await started;
  // The provider's id is stored by now, so a stop of this process costs nothing: the count is 0
  // here, against 1 for a task without an id.
  expect(service.countUnrecoverable()).toBe(0);

  const restarted = bench.start();
  // The repeated request looks at the stored task instead of ordering again, and passes on what
  // the provider says about it: queued there becomes the phase provider_queued.
  bench.readTask.mockResolvedValueOnce({ status: 'pending', providerState: 'queued' });
  expect(await generate(request, restarted)).toMatchObject({
    status: 202,
    body: { phase: 'provider_queued', label: 'Queued at Fal', providerTaskId: 'task' },
  });
  bench.readTask.mockResolvedValueOnce({ status: 'success', imageBuffer: Buffer.from('late') });
  // The sweep and a question about the node arrive together, and both want to finish the same
  // task. They must share one attempt: the success is mocked for a single read, and two savings
  // would leave the picture in the library twice.
  const [sweep, asked] = await Promise.all([
    restarted.reconcileRecoverableGenerationJobs(bench.settings),
    nodeStatus(restarted),
  ]);
  expect(sweep).toEqual({ inspected: 1, attempted: 1, failed: 0 });
  expect(asked.body).toMatchObject({ status: 'success', label: 'Generation recovered' });
  // One read found the task pending, the other found it finished. A third would mean that the
  // sweep and the question had each asked for themselves.
  expect(bench.readTask).toHaveBeenCalledTimes(2);
  // One picture and its sidecar.
  expect(bench.files('images')).toHaveLength(2);
  expect(bench.sidecar('n')).toMatchObject({
    prompt: 'a fox',
    providerTaskId: 'task',
    providerGeneration: { providerId: 'fal', modelId: 'fal-known' },
  });
  expect(await generate(request, restarted)).toMatchObject({
    status: 200,
    body: { status: 'success', resultUrl: asked.body.resultUrl },
  });
  expect(bench.images).toHaveBeenCalledOnce();
});

test('a picture whose task nobody knows after a crash has failed, and is not paid for again', async () => {
  const { bench, generate, nodeStatus } = setUp();
  const started = startEndlessTask(bench);
  void generate(request);
  await started;

  const restarted = bench.start();
  // The status is settled only after this first pass over the stored jobs, so the test waits for
  // ready before it asks.
  await restarted.startGenerationRecoveryReconciliation(bench.settings).ready;
  const errorMessage = expect.stringContaining('stopped before Fal answered');
  expect((await nodeStatus(restarted)).body).toMatchObject({ status: 'error', errorMessage });
  // The provider may have made and charged the picture although its id was never learnt. Repeating
  // the request under the same jobId therefore returns the stored error and places no new order.
  expect(await generate(request, restarted)).toMatchObject({
    status: 409,
    body: { error: errorMessage },
  });
  expect(bench.images).toHaveBeenCalledOnce();
});

test('a job that failed before it reached the provider may run again', async () => {
  const { bench, generate } = setUp();
  const { FAL_API_KEY, ...noKey } = bench.settings;
  // The settings object is changed in place, because the helpers pass this same object with their
  // requests. The key is put back below in the same way.
  Object.assign(bench.settings, { FAL_API_KEY: '' });
  expect(await generate(request)).toEqual({
    status: 500,
    body: {
      error: 'Fal API key not configured. Add FAL_API_KEY to .env',
      code: 'CREDENTIAL_MISSING',
    },
  });
  Object.assign(bench.settings, { FAL_API_KEY });
  expect(Object.keys(noKey)).not.toContain('FAL_API_KEY');
  // The failure happened before anything was sent, so nothing can have been charged and the same
  // jobId may be used again, unlike after a crash with a running task.
  expect(await generate(request)).toMatchObject({ status: 200 });
  expect(bench.jobs.getGenerationJob('job')).toMatchObject({ status: 'succeeded', attempt: 1 });
});

test('a paid result is not lost when its host is out of order', async () => {
  const { bench, service, generate, nodeStatus } = setUp();
  // The host answers 502 until this is switched, which plays a provider that has finished the task
  // while its file server is out of order.
  let isBusy = true;
  await using host = await startLocalService(() =>
    isBusy ? { status: 502, body: 'busy' } : { type: 'image/webp', body: 'picture' },
  );
  vi.stubEnv('MORLAVEX_FAL_QUEUE_URL', host.url);
  const url = `${host.url}/result`;
  bench.images.mockImplementationOnce(async ({ onStatus }) => {
    onStatus({ phase: 'running', providerTaskId: 'task' });
    return { media: [{ url }] };
  });
  bench.readTask.mockResolvedValue({ status: 'success', resultUrls: [url] });
  // A failed download after a known task id is not a failed generation. The answer is 202, and the
  // job stays open for a later attempt instead of being ordered anew.
  expect(await generate(request)).toMatchObject({
    status: 202,
    body: { status: 'pending', phase: 'reconnecting' },
  });
  expect((await nodeStatus()).body).toMatchObject({
    status: 'pending',
    label: 'Provider result awaiting attachment',
    detail: 'Failed to download image 1 from Fal',
  });
  isBusy = false;
  // Only Date is replaced, so real timers and the connection to the local host go on working while
  // the clock stands 30 seconds later. The finally block is needed because restoring the mocks
  // does not bring back the real clock.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 30_000 });
  try {
    await service.reconcileRecoverableGenerationJobs(bench.settings);
  } finally {
    vi.useRealTimers();
  }
  // The address ends in /result and tells no extension, so .webp can come only from the content
  // type that the host sent.
  expect((await nodeStatus()).body).toMatchObject({
    status: 'success',
    resultUrl: expect.stringMatching(/^\/library\/images\/img_\w+\.webp$/),
  });
});

test('a dead link takes no other picture of the order with it', async () => {
  const { bench, service, nodeStatus } = setUp();
  await using host = await startLocalService(({ path }) =>
    path === '/2' ? { status: 404, body: '' } : { type: 'image/png', body: path },
  );
  vi.stubEnv('MORLAVEX_FAL_QUEUE_URL', host.url);
  // Three results of one task, the second of which answers 404. The other two must still reach the
  // library, and the caller must learn which one is missing.
  bench.readTask.mockResolvedValue({
    status: 'success',
    resultUrls: ['/1', '/2', '/3'].map((path) => host.url + path),
  });
  const task = { type: 'image', status: 'running', providerId: 'fal', providerTaskId: 'task' };
  bench.jobs.createGenerationJob({ ...node, ...task, jobId: 'job' } as object);
  await service.reconcileRecoverableGenerationJobs(bench.settings);
  const missingResults = expect.stringMatching(/^Image 2 was made/);
  // The freshly started service is asked as well, to prove that the note about the missing picture
  // is stored with the job and not just remembered.
  for (const asked of [service, bench.start()]) {
    const { body } = await nodeStatus(asked);
    expect(body).toMatchObject({ status: 'success', missingResults });
    expect(body.resultUrls).toHaveLength(2);
  }
  // The pictures keep their places in the order: the third one has index 2 and does not move up
  // into the gap.
  expect([bench.sidecar('n_0').index, bench.sidecar('n_2').index]).toEqual([0, 2]);
});

test('a result that ends the process again and again rests for a while, and is not given up', async () => {
  const { bench, service, nodeStatus } = setUp();
  // The process seems to have run for 30 seconds only. Together with three recorded deliveries
  // this makes the service hold the result back, so that it does not end the process once more
  // right after the start.
  const uptime = vi.spyOn(process, 'uptime').mockReturnValue(30);
  bench.readTask.mockResolvedValue({ status: 'success', imageBuffer: Buffer.from('a') });
  const metadata = { deliveries: 3 };
  bench.jobs.createGenerationJob({ ...node, ...TASK, jobId: 'job', metadata } as object);
  await service.reconcileRecoverableGenerationJobs(bench.settings);
  expect((await nodeStatus()).body).toMatchObject({
    status: 'pending',
    detail: expect.stringContaining('stopped 3 times'),
  });
  expect(bench.readTask).not.toHaveBeenCalled();
  // With ten minutes of uptime the same job is taken up again, and the question itself is enough
  // to finish it.
  uptime.mockReturnValue(600);
  expect((await nodeStatus()).body).toMatchObject({ status: 'success' });
});

test('nobody who asks waits for a download, and no other task either', async () => {
  const { bench, service, nodeStatus } = setUp();
  // This host accepts the connection and never answers, so a download from it stays open for as
  // long as the test runs.
  await using host = await startLocalService(() => new Promise(() => {}));
  vi.stubEnv('MORLAVEX_FAL_QUEUE_URL', host.url);
  bench.readTask.mockImplementation(async (taskId) =>
    taskId === 'slow'
      ? { status: 'success', resultUrls: [host.url] }
      : { status: 'success', imageBuffer: Buffer.from('a') },
  );
  const add = (providerTaskId: string, nodeId = 'n') => {
    const job = { ...TASK, workflowId: 'w', nodeId, jobId: providerTaskId, providerTaskId };
    bench.jobs.createGenerationJob(job as object);
  };
  add('slow');
  // Not awaited, as the slow download has no end here. The question below must be answered all the
  // same, with the stage that the job has reached.
  void service.reconcileRecoverableGenerationJobs(bench.settings);
  expect((await nodeStatus()).body).toMatchObject({ status: 'pending', label: 'Saving image' });
  add('quick', 'other');
  // Just the quick task is attempted. The slow one is still in the hands of the first sweep and
  // must not be fetched a second time.
  expect(await service.reconcileRecoverableGenerationJobs(bench.settings)).toMatchObject({
    attempted: 1,
  });
  expect(bench.jobs.getGenerationJob('quick')).toMatchObject({ status: 'succeeded' });
});

test('who does not wait for an order learns its outcome later, with all that the service said', async () => {
  const { bench, service, status } = setUp();
  // Lets the test choose the moment of the refusal: after the caller has been sent away with 202.
  const refused = Promise.withResolvers<never>();
  bench.images.mockReturnValueOnce(refused.promise);
  const query = { answerWithinMs: '1' };
  const ordered = bench.call(service.generateImageHandler, { body: request, query });
  await expect.poll(() => bench.images).toHaveBeenCalledOnce();
  const asked = { params: { nodeId: 'n' }, query: { workflowId: 'w', jobId: 'job' } };
  expect((await status(asked)).body).toMatchObject({ status: 'pending' });
  const providerError = { message: 'Not this one', code: 'content_moderation' };
  // The provider's status and its own error object must survive in the stored job, since the
  // caller who ordered has already left and can learn them only by asking.
  refused.reject(new Failure('Refused', { httpStatus: 422, providerError }));
  expect(await ordered).toMatchObject({ status: 202, body: { status: 'pending' } });
  expect((await status(asked)).body).toMatchObject({
    status: 'error',
    errorMessage: expect.stringContaining('Not this one'),
    failure: { statusCode: 422, providerError },
  });
});

test('an order that is given up stops at the provider, or ends in the media history', async () => {
  const { bench, service, generate, status } = setUp();
  // Follows the task as a real provider would, with a pause of 10 ms between looks, and passes the
  // signal on so that a cancellation can end the waiting.
  bench.images.mockImplementation(({ onStatus, signal }) => {
    onStatus({ phase: 'running', providerTaskId: 'task' });
    return followTask(() => bench.readTask('task') as Promise<never>, {
      service: 'Fal',
      limitMs: 60_000,
      pauseMs: 10,
      signal,
    }).then(() => picture('late'));
  });
  // The project may have been saved as a copy meanwhile, so that the node now belongs to the copy.
  const order = { ...node, workflowId: 'copy', jobId: 'job' };
  const cancel = () => bench.call(service.cancelGenerationHandler, { body: order });
  const part = { ...request, runId: 'run' };
  const stopped = generate({ ...part, jobId: 'job:variation:1' });
  await expect.poll(() => bench.images).toHaveBeenCalledTimes(1);
  // The cancellation names job, and it reaches job:variation:1 as a part of that order, although
  // the workflowId differs.
  expect((await cancel()).body).toMatchObject({ stopped: 1 });
  expect(await stopped).toMatchObject({ body: { error: 'Generation cancelled' } });

  // The provider refuses to stop this one. It will be charged, so the count of stopped tasks is 0
  // and the request goes on until its picture is saved.
  bench.cancelTask.mockRejectedValueOnce(new Error('It has begun'));
  const begun = generate({ ...part, jobId: 'job:variation:2' });
  await expect.poll(() => bench.images).toHaveBeenCalledTimes(2);
  expect((await cancel()).body).toMatchObject({ stopped: 0 });
  bench.readTask.mockResolvedValue({ status: 'success' });
  const { body } = await begun;
  // The picture and sidecar of the second variation. The first one was stopped and left no file.
  expect(bench.files('images')).toHaveLength(2);
  const late = await status({ params: { nodeId: 'n' }, query: { workflowId: 'w', jobId: 'job' } });
  expect(late.body).toMatchObject({
    status: 'success',
    resultUrls: [(body as { resultUrl: string }).resultUrl],
  });
});

test('an order that is given up before it went out stays here', async () => {
  const { bench, service, generate } = setUp();
  // A refusal with 429 is tried again after retryAfterMs, here 60 seconds. The cancellation falls
  // into that pause, when the service holds no order.
  const busy = new Failure('Too many requests', { statusCode: 429, retryAfterMs: 60_000 });
  const send = vi.fn().mockRejectedValue(busy);
  bench.images.mockImplementation((order) =>
    paidRequest('Fal', send, order).then(() => picture('a')),
  );
  const waiting = generate({ ...request, jobId: 'job:variation:1' });
  await expect.poll(() => send).toHaveBeenCalledOnce();
  await bench.call(service.cancelGenerationHandler, { body: { ...node, jobId: 'job' } });
  expect(await waiting).toMatchObject({ body: { error: 'Generation cancelled' } });
  // A second call would mean that the order went out after it had been given up.
  expect(send).toHaveBeenCalledOnce();
});

test('only what is not at its service can be withdrawn', async () => {
  const { bench, service, generate } = setUp();
  const busy = new Failure('Too many requests', { statusCode: 429, retryAfterMs: 60_000 });
  // One answer is taken for each request sent, so the length of this list tells how many are out.
  // The first variation is refused and waits for its next try, the second is at the service
  // without an answer.
  const answers = [() => Promise.reject(busy), () => new Promise<never>(() => {})];
  bench.images.mockImplementation((order) => {
    // Some services take the id that we choose.
    order.onStatus?.({ providerTaskId: 'task' });
    return paidRequest('Runware', answers.shift()!, order);
  });
  const part = { ...request, runId: 'run' };
  const refused = generate({ ...part, jobId: 'job:variation:1' });
  await expect.poll(() => answers).toHaveLength(1);
  void generate({ ...part, jobId: 'job:variation:2' });
  await expect.poll(() => answers).toHaveLength(0);
  const withdraw = async (jobId: string) =>
    (await bench.call(service.withdrawGenerationHandler, { body: { ...node, jobId } })).body;
  // Both variations have a task id already, so the id can't decide. The whole job and variation 2
  // are refused because one request is at its service, and these refusals leave variation 1
  // waiting, as its own withdrawal still succeeds afterwards.
  expect(await withdraw('job')).toEqual({ isWithdrawn: false });
  expect(await withdraw('job:variation:2')).toEqual({ isWithdrawn: false });
  expect(await withdraw('job:variation:1')).toEqual({ isWithdrawn: true });
  expect(await refused).toMatchObject({ body: { error: 'Generation cancelled' } });
});

test('an order that waits after a refusal cost nothing, whatever becomes of Morlavex', async () => {
  const { bench, generate, nodeStatus } = setUp();
  const busy = new Failure('Too many requests', { statusCode: 429, retryAfterMs: 60_000 });
  bench.images.mockImplementation((order) => paidRequest('Kie', () => Promise.reject(busy), order));
  void generate(request);
  // Waits until the pause itself is stored. The restarted service needs that record to know that
  // the order had been turned away, and that no paid task can be behind it.
  await expect
    .poll(() => bench.jobs.getGenerationJob('job'))
    .toMatchObject({ label: 'Kie is busy', detail: 'Trying again in 60 s' });
  const restarted = bench.start();
  await restarted.startGenerationRecoveryReconciliation(bench.settings).ready;
  // This message asks for a new run, whereas a task that was running without an id is reported as
  // stopped before the provider answered.
  expect((await nodeStatus(restarted)).body).toMatchObject({
    status: 'error',
    errorMessage: 'Generation was interrupted. Run it again.',
  });
});

test('an order that is given up on its way is never placed', async () => {
  const { bench, service, generate } = setUp();
  // No job of this id exists yet: the cancellation has overtaken its order. It must be remembered,
  // so that the order is refused on arrival, together with its variations.
  await bench.call(service.cancelGenerationHandler, { body: { ...node, jobId: 'late' } });
  for (const jobId of ['late', 'late:variation:2']) {
    expect(await generate({ ...request, jobId })).toMatchObject({ status: 409 });
  }
  expect(bench.images).not.toHaveBeenCalled();
  expect(await generate({ ...request, jobId: 'next' })).toMatchObject({ status: 200 });
});

test('an order that is given up while its inputs are read stays here', async () => {
  const { bench, service, generate } = setUp();
  const send = vi.fn(async () => picture('a'));
  bench.images.mockImplementation((order) => paidRequest('Fal', send, order));
  // Taken before the spy replaces it, so that the mock below can still do the real saving.
  const { saveGenerationJob } = bench.jobs;
  const isSaved = Promise.withResolvers<void>();
  // The first save marks the moment when the job is on record but its input is still to be read.
  // Cancelling right then hits the gap before the order, and the check is on send, the step that
  // would cost money.
  vi.spyOn(bench.jobs, 'saveGenerationJob').mockImplementationOnce((job) => {
    isSaved.resolve();
    return saveGenerationJob(job);
  });
  const ordered = generate({ ...request, imageBase64: [PNG] });
  await isSaved.promise;
  await bench.call(service.cancelGenerationHandler, { body: { ...node, jobId: 'job' } });
  expect(await ordered).toMatchObject({ body: { error: 'Generation cancelled' } });
  expect(send).not.toHaveBeenCalled();
});

test('a hundred tasks that cannot be read keep no other from its turn', async () => {
  const { bench, service } = setUp();
  const open = { type: 'image', status: 'running', providerId: 'fal', startedAt: ago(3000) };
  // Exactly as many dead tasks as one sweep attempts, all last touched 50 hours ago, so they can
  // fill a whole turn by themselves.
  for (let index = 0; index < 100; index += 1) {
    bench.jobs.createGenerationJob({
      ...open,
      workflowId: 'w',
      nodeId: `dead-${index}`,
      jobId: `dead-${index}`,
      providerTaskId: `dead-${index}`,
      updatedAt: ago(3000),
    } as object);
  }
  bench.jobs.createGenerationJob({ ...node, ...open, jobId: 'job', providerTaskId: 'a' } as object);
  bench.readTask.mockImplementation(async (taskId) => {
    if (taskId.startsWith('dead')) throw new Failure('No such task', { statusCode: 404 });
    return { status: 'success', imageBuffer: Buffer.from('a') };
  });
  // The date stands still between the first two sweeps. The second one reaches the good task only
  // because those that have just failed are not tried again at once.
  vi.useFakeTimers({ toFake: ['Date'] });
  const sweep = () => service.reconcileRecoverableGenerationJobs(bench.settings);
  try {
    expect(await sweep()).toMatchObject({ attempted: 100, failed: 100 });
    expect(await sweep()).toMatchObject({ attempted: 1, failed: 0 });
    // Five more rounds, an hour apart, give the dead tasks their later attempts, until they are
    // given up and no longer inspected.
    for (let hour = 0; hour < 5; hour += 1) {
      vi.advanceTimersByTime(60 * 60_000);
      await sweep();
    }
  } finally {
    vi.useRealTimers();
  }
  expect(await sweep()).toMatchObject({ inspected: 0 });
  expect(bench.jobs.getGenerationJob('dead-1')).toMatchObject({
    status: 'failed',
    errorMessage: `The result could not be fetched from the provider: No such task. ${MAY_HAVE_BEEN_CHARGED}`,
  });
});

// Names that would climb out of the folder, name a drive or stream, or mean a device on Windows if
// they were used as a file name.
test.each(['../../config/api-keys', '..', 'C:\\keys', 'a:b', 'nul'])(
  'a node called %s names no file',
  async (nodeId) => {
    const { bench, generate, status } = setUp();
    await generate({ ...request, nodeId });
    // Sorted backwards, .png comes before .json. The sidecar then has to bear the picture's name,
    // which shows that the node's id went into neither.
    const [picture, sidecar] = bench.files('images').sort().reverse();
    expect(sidecar).toBe(picture?.replace('.png', '.json'));
    expect((await status({ params: { nodeId: '../images/n' } })).body).toEqual({ status: 'none' });
  },
);

test('earlier results of a node stay in the media history', async () => {
  const { bench, generate, nodeStatus } = setUp();
  const urls = [];
  for (const jobId of ['one', 'two']) {
    bench.images.mockResolvedValueOnce(picture(jobId));
    // The newest address is put first, because that is the order in which the status lists the
    // results of separate runs.
    urls.unshift((await generate({ ...request, jobId, prompt: jobId })).body.resultUrl);
  }
  expect(bench.sidecar('n').prompt).toBe('two');
  // The sidecar found through the node belongs to the latest result. The earlier one is reached by
  // the id in its own file name, and must still hold its own prompt.
  const [, first] = /images\/(.*)\.png/.exec(String(urls[1])) ?? [];
  expect(bench.sidecar(first ?? '')).toMatchObject({ id: first, prompt: 'one' });
  expect((await nodeStatus()).body).toMatchObject({ resultUrl: urls[0], resultUrls: urls });
});

test('the parallel variations of one run count as one generation', async () => {
  const { bench, generate, nodeStatus } = setUp();
  // Equal content at the same node would be refused as a double order. The common runId marks
  // these three as parts of one generation.
  const run = [1, 2, 3].map((number) => ({
    ...request,
    runId: 'run',
    jobId: `job:variation:${number}`,
  }));
  bench.images.mockImplementation(async ({ onStatus }) => {
    onStatus({});
    // The mock counts a call before it runs, so the second order is the one that fails.
    if (bench.images.mock.calls.length === 2) throw new Error('refused');
    return picture('v');
  });
  const answers = await Promise.all(run.map((body) => generate(body)));
  expect(answers.map(({ status }) => status)).toEqual([200, 500, 200]);
  // One failure does not spoil the run: the node reports success with the two pictures that exist,
  // in the order of the variations.
  const { status, resultUrls } = (await nodeStatus()).body;
  expect([status, resultUrls]).toEqual([
    'success',
    [answers[0]?.body.resultUrl, answers[2]?.body.resultUrl],
  ]);
});

test('without a workflow, a new run answers before the stored result of an earlier one', async () => {
  const { bench, generate, status } = setUp();
  // Neither a workflowId nor a jobId is given, so the node's id is all that connects the question
  // with a result.
  const body = { nodeId: 'n', imageModel: 'fal-known' };
  const params = { nodeId: 'n' };
  await generate(body);
  const restarted = bench.start();
  expect((await status({ params }, restarted)).body).toMatchObject({ status: 'success' });
  bench.images.mockRejectedValueOnce(new Error('refused'));
  await generate(body, restarted);
  // The stored picture of the first run is still there, but showing it would hide that the latest
  // run has failed.
  expect((await status({ params }, restarted)).body).toMatchObject({
    status: 'error',
    errorMessage: 'refused',
  });
});

test('a copied project, whose nodes have the same ids, gets no results of the original', async () => {
  const { generate, status, nodeStatus } = setUp();
  await generate(request);
  expect((await nodeStatus()).body).toMatchObject({ status: 'success' });
  const copy = { params: { nodeId: 'n' }, query: { workflowId: 'copy' } };
  expect((await status(copy)).body).toEqual({ status: 'none' });
});

test('an edit with a picture that is gone is refused, not made up', async () => {
  const { bench, generate } = setUp();
  const gone = '/library/images/gone.png';
  // A single input is named without a number, while in a list the message counts from one: the
  // missing picture at index 1 is Connected picture 2.
  for (const [imageBase64, name] of [
    [gone, 'The connected picture'],
    [[PNG, gone], 'Connected picture 2'],
  ]) {
    expect(await generate({ ...request, imageBase64 })).toMatchObject({
      status: 400,
      body: { error: expect.stringContaining(`${name} can't be read`) },
    });
  }
  expect(bench.images).not.toHaveBeenCalled();
  await generate({ ...request, imageBase64: [PNG], variations: '4' });
  // A readable input is passed on in a list, and the variations, sent as the text 4, arrive as a
  // number.
  expect(bench.images).toHaveBeenCalledWith(
    expect.objectContaining({ imageBase64Array: [PNG], variations: 4, apiKey: FAL_KEY }),
  );
});

test('keys reach the provider and nobody else', async () => {
  const { bench, generate, nodeStatus } = setUp();
  // The key is hidden in three places: the error's message, the provider's own message and a
  // nested field of its error object.
  const providerError = { error: { message: `Bad key ${FAL_KEY}` }, config: { auth: FAL_KEY } };
  bench.images.mockRejectedValueOnce(
    Object.assign(new Error(`GET /?key=${FAL_KEY}`), { statusCode: 403, providerError }),
  );
  const answer = await generate(request);
  expect(answer).toMatchObject({ status: 403, body: { error: 'GET /?key=[redacted]' } });
  // This order succeeds, so that a sidecar exists and can be searched too. The record of the
  // failed job is added separately below.
  await generate({ ...request, jobId: 'next' });
  const seen = [logged, answer, await nodeStatus(), bench.sidecar('n')];
  seen.push(bench.jobs.getGenerationJob('job'));
  expect(JSON.stringify(seen)).not.toContain(FAL_KEY);
});
