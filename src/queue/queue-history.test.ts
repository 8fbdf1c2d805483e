/*
 * Checks how seen and unseen jobs are sorted and which alert they raise, using jobs cut from a
 * real plan.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../canvas/testing.ts';
import { findAlert, queueEntryReadKey, sortHistory } from './queue-history.ts';
import type { QueueJobStatus } from './queue-job.ts';
import { buildQueuePlan } from './queue-plan.ts';

const nodes = ['a', 'b', 'c', 'd'].map((id) => makeNode(id));
const plan = buildQueuePlan(nodes, ['a', 'b', 'c', 'd'], { mode: 'targets_only' });
/**
 * Statuses go to the jobs in plan order, so the first one belongs to node a with order 0.
 */
const jobsWith = (...statuses: QueueJobStatus[]) =>
  statuses.map((status, index) => ({ ...plan.jobs[index]!, status }));

test('a failure that was seen is no news', () => {
  const jobs = jobsWith('failed', 'done', 'running', 'cancelled');
  // Only the failed job of a is marked as seen, so the done job of b decides the next alert.
  const seen = new Set(jobs.slice(0, 1).map(queueEntryReadKey));
  const wasSeen = (job: (typeof jobs)[number]) => seen.has(queueEntryReadKey(job));
  expect(findAlert(jobs, () => false)).toBe('error');
  expect(findAlert(jobs, wasSeen)).toBe('success');
  // A running and a cancelled job are left, and neither counts as finished.
  expect(findAlert(jobs.slice(2), wasSeen)).toBeUndefined();
  const { current, read } = sortHistory(jobs, wasSeen);
  expect(current.map(({ nodeId }) => nodeId)).toEqual(['d', 'c', 'b']);
  expect(read.map(({ nodeId }) => nodeId)).toEqual(['a']);
});
