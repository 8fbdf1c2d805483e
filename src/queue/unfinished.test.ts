/*
 * Checks the sentence that describeUnfinished returns for several mixes of saved job statuses and
 * backend order statuses. Only the shell call is mocked, so reading the snapshot, filtering the
 * jobs and wording the warning run for real.
 */
import { expect, test, vi } from 'vitest';
import { callShell } from '../backend/shell.ts';
import { describeUnfinished } from './unfinished.ts';

// Vitest hoists this call above the imports, so the modules under test already get the mocked
// callShell.
vi.mock('../backend/shell.ts', () => ({ callShell: vi.fn() }));

/** Saves a queue with these job statuses, and lets the backend answer with these order statuses. */
function leave(jobs: readonly string[], orders: readonly string[]) {
  const queue = jobs.map((status, index) => ({ jobId: `${index}`, nodeId: `${index}`, status }));
  const snapshot = JSON.stringify({ version: 1, workflowId: 'film', queue });
  vi.mocked(callShell).mockImplementation(async (name) =>
    name === 'read-queue' ? snapshot : (orders.map((status) => ({ status })) as never),
  );
}

// In the last row only one of the two running jobs is still pending, so 1 queued + 1 pending gives
// 2.
test.each([
  { jobs: ['done', 'cancelled'], orders: [], says: undefined },
  { jobs: ['running'], orders: ['success'], says: undefined },
  { jobs: ['queued'], orders: [], says: '1 generation in it isn’t finished.' },
  {
    jobs: ['running', 'running', 'queued'],
    orders: ['success', 'pending'],
    says: '2 generations in it aren’t finished. What is being made may still be charged.',
  },
])('$jobs with orders $orders: $says', async ({ jobs, orders, says }) => {
  leave(jobs, orders);
  expect(await describeUnfinished('film')).toBe(says);
});
