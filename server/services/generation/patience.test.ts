/*
 * Checks how long the service keeps trying to fetch results, and when it gives up. Each test
 * creates a job that already has a provider task, sets what the provider answers, and moves a fake
 * clock while a window and the regular checks ask for the status. A local server plays the host of
 * the pictures where downloads matter. The switch isBroken decides whether that host delivers its
 * second picture.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { Failure } from '../../../shared/failure.ts';
import { finishedWithoutResult } from '../../../shared/services/follow-task.ts';
import { MAY_HAVE_BEEN_CHARGED } from '../../../shared/services/paid-request.ts';
import { startLocalService } from '../../../shared/testing/local-service.ts';
import { createGenerationBench } from '../../testing/generation-bench.ts';
import { PNG } from '../../testing/media-samples.ts';

/** Skips the pauses between download attempts. */
vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }));

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const picture = Buffer.from(PNG.split(',')[1]!, 'base64');

beforeEach(() => {
  // Only the date is faked. Real timers keep running, so requests to the local server can still
  // complete.
  vi.useFakeTimers({ toFake: ['Date'] });
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Creates a task at a provider and a window that asks for its status every ten seconds. */
function waitForTask(fields: object = {}) {
  // The fields override the defaults below, for example to make the job a variation of an order.
  const bench = createGenerationBench();
  let service = bench.start();
  bench.jobs.createGenerationJob({
    workflowId: 'w',
    nodeId: 'n',
    jobId: 'job',
    type: 'image',
    status: 'running',
    providerId: 'fal',
    provider: 'Fal',
    providerTaskId: 'task',
    startedAt: new Date().toISOString(),
    ...fields,
  });
  const ask = async () => {
    const request = { params: { nodeId: 'n' }, query: { workflowId: 'w', jobId: 'job' } };
    return (await bench.call(service.generationStatusHandler, request)).body;
  };
  return {
    bench,
    ask,
    // Replaces the service but keeps the bench, so what the old one held only in memory is gone.
    // The other functions read the variable at each call and so use the new service.
    restart() {
      service = bench.start();
    },
    // Moves the clock in whole pauses and, after each, lets both the window and the regular checks
    // ask. Four minutes make 24 rounds, 5000 ms still make one full round of ten seconds, and 0
    // makes none, only the final question.
    async waitFor(ms: number, pause = 10_000) {
      for (let waited = 0; waited < ms; waited += pause) {
        vi.advanceTimersByTime(pause);
        await ask();
        await service.reconcileRecoverableGenerationJobs(bench.settings);
      }
      return ask();
    },
    cancel: async () => {
      const body = { workflowId: 'w', nodeId: 'n', jobId: 'job' };
      return (await bench.call(service.cancelGenerationHandler, { body })).body;
    },
  };
}

/** Starts a host for four pictures that fails to deliver the second one. */
async function startHost() {
  // The path is appended to the picture's bytes, so that the four files differ in content.
  const host = await startLocalService(({ path }) =>
    path === '/2' && isBroken
      ? { status: 502, body: '' }
      : { type: 'image/png', body: Buffer.concat([picture, Buffer.from(path)]) },
  );
  vi.stubEnv('MORLAVEX_FAL_QUEUE_URL', host.url);
  return host;
}
/**
 * Read at each request, so a test can repair the host while it is running.
 */
let isBroken = true;
beforeEach(() => {
  isBroken = true;
});
const addressesAt = (url: string) => ['/1', '/2', '/3', '/4'].map((path) => url + path);

const missingResults =
  'Image 2 was made, but could not be downloaded from Fal. It may still be in your account there. What can be downloaded within a day waits in your media history.';

test('after a few tries an order ends without the picture whose link is dead', async () => {
  await using host = await startHost();
  const { bench, ask, waitFor } = waitForTask();
  bench.readTask.mockResolvedValue({ status: 'success', resultUrls: addressesAt(host.url) });
  expect(await ask()).toMatchObject({ status: 'pending' });
  const found = await waitFor(4 * MINUTE);
  expect(found).toMatchObject({ status: 'success', missingResults });
  expect(found.resultUrls).toHaveLength(3);
  // Each attempt requests the missing picture three times, and the others not at all.
  const { length } = host.requests.filter(({ path }) => path === '/2');
  // Tries come in threes, and at most 18 requests mean at most six attempts. The remaining 3
  // requests are the other pictures, each fetched once.
  expect([length % 3, length <= 18, host.requests.length - length]).toEqual([0, true, 3]);
});

test('a dead link ends also where each picture is an order of its own, unless it is the only one', async () => {
  await using host = await startHost();
  // The first round has a sibling that succeeded, so the order can end with a notice. In the
  // second the broken picture is all there is, and the order goes on waiting.
  for (const others of [['succeeded'], []]) {
    const { bench, ask, waitFor } = waitForTask({ jobId: 'job:variation:2', runId: 'run' });
    bench.readTask.mockResolvedValue({ status: 'success', resultUrls: [`${host.url}/2`] });
    for (const status of others) {
      const made = { resultUrl: '/library/images/1.png', type: 'image', status, runId: 'run' };
      const jobId = 'job:variation:1';
      bench.jobs.createGenerationJob({ workflowId: 'w', nodeId: 'n', jobId, ...made } as object);
    }
    expect(await ask()).toMatchObject({ status: 'pending' });
    const found = others.length > 0 ? { status: 'success', missingResults } : { status: 'pending' };
    expect(await waitFor(5 * MINUTE)).toMatchObject(found);
  }
});

test('a picture that was given up comes into the media history once its host works again', async () => {
  await using host = await startHost();
  // The first round is one job with four pictures, the second an order of two jobs with one
  // picture each.
  for (const jobId of ['job', 'job:variation:2']) {
    // The previous round repaired the host, so it has to be broken again.
    isBroken = true;
    const { bench, waitFor, restart, ask } = waitForTask({ jobId, runId: 'run' });
    const made = { resultUrl: '/library/images/1.png', type: 'image', status: 'succeeded' };
    const other = { workflowId: 'w', nodeId: 'n', jobId: 'job:variation:1', runId: 'run', ...made };
    const isOneOfTwo = jobId !== 'job';
    if (isOneOfTwo) bench.jobs.createGenerationJob(other as object);
    const resultUrls = isOneOfTwo ? [`${host.url}/2`] : addressesAt(host.url);
    bench.readTask.mockResolvedValue({ status: 'success', resultUrls });
    expect(await waitFor(5 * MINUTE)).toMatchObject({ status: 'success', missingResults });
    const before = bench.files('images').length;

    isBroken = false;
    // The new service can know of the missing picture only from what was stored with the job.
    restart();
    await waitFor(MINUTE);
    // The picture and its description.
    expect(bench.files('images')).toHaveLength(before + 2);
    const found = await ask();
    expect(found).not.toHaveProperty('missingResults');
    expect(found.resultUrls).toHaveLength(isOneOfTwo ? 2 : 4);
    // Once everything has arrived, ten more minutes must not bring another question to the
    // provider.
    const asked = bench.readTask.mock.calls.length;
    await waitFor(10 * MINUTE, MINUTE);
    expect(bench.readTask).toHaveBeenCalledTimes(asked);
  }
});

test('whoever stops waiting for the last picture keeps the others', async () => {
  await using host = await startHost();
  const { bench, ask, cancel, waitFor } = waitForTask();
  bench.readTask.mockResolvedValue({ status: 'success', resultUrls: addressesAt(host.url) });
  expect(await ask()).toMatchObject({ status: 'pending' });
  // Cancelling answers with what was already saved, here three of the four pictures.
  const { kept } = (await cancel()) as { kept: { resultUrls: string[] } };
  expect(kept).toMatchObject({ status: 'success', missingResults });
  expect(kept.resultUrls).toHaveLength(3);
  expect(await ask()).toMatchObject({ status: 'success', resultUrls: kept.resultUrls });

  // The missing one comes into the media history, without those that were deleted there meanwhile.
  const folder = bench.settings.IMAGES_DIR;
  // Empties the folder, so the two files expected at the end can only be the late picture and its
  // description. Fetching the three deleted ones again would leave more.
  for (const name of bench.files('images')) rmSync(join(folder, name));
  isBroken = false;
  await waitFor(10 * MINUTE, MINUTE);
  expect(bench.files('images')).toHaveLength(2);
});

test('a result whose address has expired is no longer fetched after a day', async () => {
  await using host = await startLocalService(() => ({ status: 403, body: 'Request has expired' }));
  vi.stubEnv('MORLAVEX_FAL_QUEUE_URL', host.url);
  const { bench, waitFor } = waitForTask();
  bench.readTask.mockResolvedValue({ status: 'success', resultUrls: [`${host.url}/1`] });
  // 24 hourly rounds, after which the order is still waiting. It ends within the five hours that
  // follow.
  expect(await waitFor(DAY, 60 * MINUTE)).toMatchObject({ status: 'pending' });
  expect(await waitFor(5 * 60 * MINUTE, 60 * MINUTE)).toMatchObject({
    status: 'error',
    errorMessage: expect.stringContaining('could not be fetched from Fal'),
  });
});

test('the window and the regular checks together try as rarely as one of them', async () => {
  const { bench, waitFor } = waitForTask();
  bench.readTask.mockResolvedValue({ status: 'success' });
  await waitFor(10 * MINUTE);
  // Ten minutes make 60 rounds with two chances each, plus the last question, so about 120
  // occasions may lead to six reads at most.
  expect(bench.readTask.mock.calls.length).toBeLessThan(7);
});

test('a day of sleep, or of a broken connection, ends no task; the service does', async () => {
  const { bench, ask, waitFor } = waitForTask();
  expect(await ask()).toMatchObject({ status: 'pending' });
  // Nobody asks during these two days, so they must not count as time in which the provider failed
  // to deliver.
  vi.advanceTimersByTime(2 * DAY);
  expect(await ask()).toMatchObject({ status: 'pending' });
  // A 503 says nothing about the task itself, so even 48 hourly rounds of it leave the order
  // pending.
  bench.readTask.mockRejectedValue(new Failure('Busy', { statusCode: 503 }));
  expect(await waitFor(2 * DAY, 60 * MINUTE)).toMatchObject({ status: 'pending' });
  bench.readTask.mockRejectedValue(new Failure('No such task', { statusCode: 404 }));
  // A 404 is about the task, but it must last: four hourly rounds are not enough, and the fifth
  // ends the order.
  expect(await waitFor(4 * 60 * MINUTE, 60 * MINUTE)).toMatchObject({ status: 'pending' });
  expect(await waitFor(60 * MINUTE, 60 * MINUTE)).toMatchObject({
    status: 'error',
    errorMessage: `The result could not be fetched from Fal: No such task. ${MAY_HAVE_BEEN_CHARGED}`,
  });
});

test('a task that is finished without a result ends after a few looks', async () => {
  const { bench, waitFor } = waitForTask();
  bench.readTask.mockRejectedValue(finishedWithoutResult('Fal made nothing'));
  // One round is too early to give up, even though the provider calls the task finished. The two
  // minutes after it add twelve more.
  expect(await waitFor(5000)).toMatchObject({ status: 'pending' });
  expect(await waitFor(2 * MINUTE)).toMatchObject({
    status: 'error',
    errorMessage: `The result could not be fetched from Fal: Fal made nothing. ${MAY_HAVE_BEEN_CHARGED}`,
  });
});

test('a clock that is set back by hours holds no result back', async () => {
  const { bench, waitFor } = waitForTask();
  bench.readTask.mockRejectedValueOnce(new Failure('No connection', { statusCode: 503 }));
  expect(await waitFor(0)).toMatchObject({ status: 'pending' });
  // The failed try happened at a time that now lies two hours ahead. A wait measured from it
  // without regard to the clock would hold the result back for those hours.
  vi.setSystemTime(Date.now() - 2 * 60 * MINUTE);
  bench.readTask.mockResolvedValue({ status: 'success', imageBuffer: picture });
  expect(await waitFor(MINUTE)).toMatchObject({ status: 'success' });
});

test('a service that says "not yet" for a day is no longer asked, whatever restarts meanwhile', async () => {
  const { waitFor, restart } = waitForTask();
  expect(await waitFor(DAY / 2, 5 * MINUTE)).toMatchObject({ status: 'pending' });
  restart();
  // This day passes without a question and doesn't count. The half day before it and the 11 hours
  // 50 minutes after it make 23 hours 50 minutes of asking, so the order is still pending, and the
  // next 30 minutes pass the limit.
  vi.advanceTimersByTime(DAY);
  expect(await waitFor(DAY / 2 - 10 * MINUTE, 5 * MINUTE)).toMatchObject({ status: 'pending' });
  expect(await waitFor(30 * MINUTE, 5 * MINUTE)).toMatchObject({
    status: 'error',
    errorMessage: 'Fal did not finish this in a day.',
  });
});

test('an order whose key was deleted says what it waits for, and comes with the key', async () => {
  const { bench, ask, waitFor } = waitForTask({ phase: 'running', label: 'Waiting on Fal' });
  const { FAL_API_KEY } = bench.settings;
  delete bench.settings.FAL_API_KEY;
  // The provider would deliver at once, so only the missing key can keep the order pending.
  bench.readTask.mockResolvedValue({ status: 'success', imageBuffer: picture });
  // The answer to this first question is not checked; the label is expected from the second one
  // on.
  await ask();
  expect(await ask()).toMatchObject({
    status: 'pending',
    label: 'Waiting for access to Fal',
    detail: expect.stringContaining('API Providers'),
  });
  // Put back into the same settings object that every call passes along, so no restart is needed.
  bench.settings.FAL_API_KEY = FAL_API_KEY;
  expect(await waitFor(MINUTE)).toMatchObject({ status: 'success' });
});
