/*
 * Checks which finished jobs count as news and how the list is split once one of them was seen.
 * The jobs come from a real queue plan, and only their statuses are replaced.
 */
import { expect, test } from 'vitest';
import { makeNode } from '../../../tests/kit/make-node.ts';
import type { QueueJobStatus } from '../../queue/queue-job.ts';
import { buildQueuePlan } from '../../queue/queue-plan.ts';
import { findAlert, sortHistory } from './queue-history.ts';

const nodes = ['a', 'b', 'c', 'd'].map((id) => makeNode(id));
const plan = buildQueuePlan(nodes, ['a', 'b', 'c', 'd'], { mode: 'targets_only' });
/**
 * Each status replaces that of the planned job at the same place, so there can be no more statuses
 * than jobs in the plan.
 */
const jobsWith = (...statuses: QueueJobStatus[]) =>
  statuses.map((status, index) => ({ ...plan.jobs[index]!, status }));

test('a failure that was seen is no news', () => {
  const jobs = jobsWith('failed', 'done', 'running', 'cancelled');
  const seen = [{ ...jobs[0]!, isRead: true }, ...jobs.slice(1)];
  expect(findAlert(jobs)).toBe('error');
  expect(findAlert(seen)).toBe('success');
  expect(findAlert(jobs.slice(2))).toBeUndefined();
  // A cancelled job is no news by itself, but becomes so when its result came late.
  expect(findAlert([{ ...jobs[3]!, cameLate: true }])).toBe('success');
  const { current, read } = sortHistory(seen);
  expect(current.map(({ nodeId }) => nodeId)).toEqual(['d', 'c', 'b']);
  expect(read.map(({ nodeId }) => nodeId)).toEqual(['a']);
});
