/*
 * Checks which failures end a stored generation and which leave it open to be asked for again. In
 * each row the client's resume methods reject with the given error, and the run must then call
 * either `fail` or `resumeLater` once, never both. The job, a finished sibling and the count of
 * waits come from a stub of the records.
 */
import { expect, test, vi } from 'vitest';
import { Failure } from '../failure.ts';
import type { ManagedGeneration } from '../managed-generations.ts';
import { createGenerationRuns } from './generation-runs.ts';
import type { createMorlavexManagedMediaClient } from './morlavex-managed-media.ts';
import { GENERATION_TIMEOUT } from './polling.ts';

const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();
/**
 * With a cause, the last request itself failed; without one, the task was merely unfinished when
 * the time ran out.
 */
const outOfTime = (cause?: unknown) =>
  new Failure('Out of time.', { code: GENERATION_TIMEOUT, cause });
const refused = (statusCode: number) => new Failure('Refused', { statusCode });

test.each([
  { what: 'a connection that breaks', error: outOfTime(new TypeError('fetch failed')) },
  { what: 'an error without any waiting', error: new TypeError('fetch failed') },
  { what: 'a busy service', error: outOfTime(refused(503)) },
  { what: 'an unknown task', error: outOfTime(refused(404)), isOver: true },
  { what: 'an unknown task of today', error: outOfTime(refused(404)), hours: 1 },
  {
    what: 'a dead link beside another picture of its order',
    error: outOfTime(refused(502)),
    type: 'image' as const,
    sibling: { result: {} },
    isOver: true,
  },
  { what: 'a dead link', error: outOfTime(refused(502)), type: 'image' as const },
  { what: '"not yet"', error: outOfTime() },
  { what: '"not yet" for a whole day', error: outOfTime(), waits: 95, isOver: true },
])(
  'a generation of yesterday meets $what',
  async ({ error, hours = 30, waits, type = 'video', sibling, isOver = false }) => {
    vi.spyOn(console, 'warn').mockReturnValue();
    // The `providerTaskId` makes this a known task; without it, every row would end in `fail`.
    const known = {
      jobId: 'job:variation:2',
      type,
      status: 'running',
      startedAt: hoursAgo(hours),
      providerTaskId: 'task',
      waits,
    } as ManagedGeneration;
    const [resumeLater, fail] = [vi.fn(), vi.fn()];
    const runs = createGenerationRuns({
      client: {
        resumeVideo: () => Promise.reject(error),
        resumeImage: () => Promise.reject(error),
      } as unknown as ReturnType<typeof createMorlavexManagedMediaClient>,
      records: {
        find: (jobId) =>
          jobId === known.jobId ? known : (sibling as ManagedGeneration | undefined),
        keepTask() {},
        // 95 stored waits become 96, which reaches the longest time for a task; the plain "not
        // yet" row gets 1 and stays open.
        keepWaits: (_jobId, count) => Object.assign(known, { waits: count }),
        succeed() {},
        fail,
      },
      describeFailure: ({ message }) => ({ message }),
      resumeLater,
    });
    // A run that stays open resolves, so this handler sees only the error of one that is over.
    await runs.resume(known).catch((thrown) => expect(thrown).toBe(error));
    expect([fail.mock.calls.length, resumeLater.mock.calls.length]).toEqual(
      isOver ? [1, 0] : [0, 1],
    );
  },
);
