/*
 * Checks which changes in the queue count as news, and how they are put into words.
 */
import { expect, test } from 'vitest';
import type { QueueJob } from '../../queue/queue-job.ts';
import { describeNews, findEnded } from './describe-news.ts';

/**
 * The title doubles as the job's id, and the cast allows the other fields to be left out.
 */
const job = (title: string, status: QueueJob['status'], reason?: string) =>
  ({ jobId: title, status, record: { title, reason } }) as QueueJob;

test('only what ended by itself, or came after it was given up, is news', () => {
  const late = job('f', 'cancelled');
  const before = [
    job('a', 'running'),
    job('b', 'queued'),
    job('c', 'done'),
    job('d', 'running'),
    late,
  ];
  // Only a ended by itself and only f came late. b has just started, c was done before, d was
  // cancelled, and e is unknown in the earlier list.
  const jobs = [
    job('a', 'done'),
    job('b', 'running'),
    job('c', 'done'),
    job('d', 'cancelled'),
    job('e', 'done'),
    { ...late, cameLate: true },
  ];
  expect(findEnded(jobs, before).map(({ jobId }) => jobId)).toEqual(['a', 'f']);
  expect(findEnded(jobs, jobs)).toEqual([]);
});

const NO_CREDIT = 'The provider has no credit left.';

// Equal titles can't be told apart, so two Foxes are counted. Four in a group exceed the limit of
// three names, and a shared reason is given once.
test.each([
  [[job('Lake', 'done')], '“Lake” is ready.'],
  [[job('Lake', 'done'), job('Fox', 'done')], '“Lake” and “Fox” are ready.'],
  [[job('Fox', 'done'), job('Fox', 'done')], '2 nodes are ready.'],
  [
    [{ ...job('Fox', 'cancelled'), cameLate: true }],
    'A result for “Fox” came later. The queue can add it.',
  ],
  [[job('Fox', 'failed', NO_CREDIT)], `“Fox” failed: ${NO_CREDIT}`],
  [
    [...'12345678'].map((title) => job(title, Number(title) > 4 ? 'failed' : 'done', NO_CREDIT)),
    `4 nodes are ready. 4 nodes failed: ${NO_CREDIT}`,
  ],
])('several are told in one breath', (ended, words) => {
  expect(describeNews(ended)).toBe(words);
});
