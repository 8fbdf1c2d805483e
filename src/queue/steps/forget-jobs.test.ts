/*
 * Checks that `forgetOldest` applies its limit separately to finished jobs with `mayStillCome`.
 */
import { expect, test } from 'vitest';
import type { QueueJob } from '../queue-job.ts';
import { forgetOldest } from './forget-jobs.ts';

test('what was given up and may still bring a paid result stays in the list, however many follow', () => {
  const jobs = Array.from({ length: 150 }, (_, order) => ({
    jobId: `${order}`,
    runId: `${order}`,
    status: order === 0 ? 'cancelled' : 'done',
    mayStillCome: order === 0 || undefined,
    order,
  })) as unknown as QueueJob[];
  const kept = forgetOldest(jobs).map(({ order }) => order);
  // Of the 149 settled jobs, the oldest 49 go (1 to 49), and job 0 is counted apart.
  expect(kept).toHaveLength(101);
  expect(kept.slice(0, 2)).toEqual([0, 50]);
});
