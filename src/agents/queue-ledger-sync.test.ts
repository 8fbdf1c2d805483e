/*
 * Runs `syncQueueLedger` on a small store with a mocked `send`, and reads what the backend would
 * receive. The tests change the queue, let fake time pass beyond the pause of the sync, and look
 * at the last message. They cover changes, failed messages, removed jobs, a project that was left
 * and a blocked job.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createStore } from 'zustand/vanilla';
import type { QueueLedgerSnapshot } from '../../shared/agent/queue-ledger.ts';
import { EMPTY_QUEUE, type QueueJob, type QueueState } from '../queue/queue-job.ts';
import { syncQueueLedger } from './queue-ledger-sync.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

/**
 * Each call makes a new object, and the sync compares jobs by reference. Reusing a job therefore
 * means "unchanged", while a second call for the same node is a change under the same jobId.
 */
const job = (nodeId: string, fields: Partial<QueueJob> = {}): QueueJob => ({
  jobId: `run:${nodeId}`,
  runId: 'run',
  nodeId,
  jobType: 'generation',
  status: 'queued',
  expectedGenerationCount: 1,
  dependencies: [],
  failurePolicy: 'halt_dependents',
  inputSignature: '',
  held: false,
  order: 0,
  ...fields,
});

test('the backend hears of each change once, and of a failed one again', async () => {
  const queue = createStore<QueueState>(() => EMPTY_QUEUE);
  const send = vi.fn(async (_workflowId: string, _snapshot: QueueLedgerSnapshot) => {});
  syncQueueLedger(queue, send);
  // 400 ms is longer than the pause of 300 ms but shorter than the first retry delay of 1000 ms,
  // so a failed message isn't repeated within one call. Clearing the mock makes the next call fail
  // if nothing new was sent.
  const tell = async (state: Partial<QueueState>) => {
    queue.setState(state);
    await vi.advanceTimersByTimeAsync(400);
    const [workflowId, { source, jobs }] = send.mock.lastCall!;
    send.mockClear();
    return [workflowId, source, jobs.map(({ nodeId, status }) => `${nodeId} ${status}`)];
  };
  const [a, b] = [job('a'), job('b')];
  const recovery = ['film', 'client_queue_recovery', ['a queued', 'b queued']];
  expect(await tell({ workflowId: 'film', jobs: [a, b] })).toEqual(recovery);
  const running = job('a', { status: 'running' });
  // `b` is the same object as before, so only `a` is sent.
  expect(await tell({ jobs: [running, b] })).toEqual([
    'film',
    'client_queue_runtime',
    ['a running'],
  ]);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  send.mockRejectedValueOnce(new Error('gone'));
  const done = job('a', { status: 'done' });
  await tell({ jobs: [done, b] });
  const failed = job('b', { status: 'failed' });
  // After the failed message the sync counts nothing as told, so `a` comes again together with the
  // new state of `b`.
  expect(await tell({ jobs: [done, failed] })).toEqual([
    'film',
    'client_queue_runtime',
    ['a done', 'b failed'],
  ]);

  // The first attempt fails at 300 ms and is cleared by `tell`. The retry at 1300 ms fails too,
  // and the delay doubles to 2000 ms, so the next one succeeds at 3300 ms, within the 3400 ms that
  // pass in all. That leaves two counted calls.
  send.mockRejectedValueOnce(new Error('gone')).mockRejectedValueOnce(new Error('still gone'));
  await tell({ jobs: [done, job('b', { status: 'done' })] });
  await vi.advanceTimersByTimeAsync(3000);
  expect(send).toHaveBeenCalledTimes(2);
  expect(send.mock.lastCall?.[1].jobs.map(({ status }) => status)).toEqual(['done', 'done']);

  const late = job('c');
  await tell({ jobs: [done, failed, late] });
  // The news that `c` is running gets lost, and then `c` leaves the queue. One message with its
  // cancellation is enough, and `a` and `b` don't return because their ends had already arrived.
  send.mockRejectedValueOnce(new Error('gone'));
  await tell({ jobs: [job('c', { status: 'running' })] });
  expect(await tell({ jobs: [] })).toEqual(['film', 'client_queue_runtime', ['c cancelled']]);

  // The job started and ended before anything was sent, but an agent may wait for it.
  const brief = job('d');
  // The subscriber sees both states although they fall into one pause, and so notes `d` as lost.
  queue.setState({ jobs: [brief] });
  expect(await tell({ jobs: [] })).toEqual(['film', 'client_queue_runtime', ['d cancelled']]);
});

test('whoever waits for nodes of a project that was left hears that they are held', async () => {
  const queue = createStore<QueueState>(() => EMPTY_QUEUE);
  const send = vi.fn(async (_workflowId: string, _snapshot: QueueLedgerSnapshot) => {});
  syncQueueLedger(queue, send);
  queue.setState({ workflowId: 'film', jobs: [job('a', { status: 'running' }), job('b')] });
  await vi.advanceTimersByTimeAsync(400);
  queue.setState({ ...EMPTY_QUEUE, workflowId: 'other' }, true);
  await vi.advanceTimersByTimeAsync(400);
  // The last message is still about `film`, because the empty queue of `other` gives nothing to
  // send.
  const [workflowId, { jobs }] = send.mock.lastCall!;
  // Even the running job is reported as queued and held.
  const held = { status: 'queued', held: true };
  expect([workflowId, jobs]).toMatchObject([
    'film',
    [
      { nodeId: 'a', ...held },
      { nodeId: 'b', ...held },
    ],
  ]);
});

test('whoever waits for a node hears what it lacked', async () => {
  const queue = createStore<QueueState>(() => EMPTY_QUEUE);
  const send = vi.fn(async (_workflowId: string, _snapshot: QueueLedgerSnapshot) => {});
  syncQueueLedger(queue, send);
  const record = { title: 'Clip', prompt: 'It rises', reason: 'This needs “Kite”, which failed.' };
  queue.setState({ workflowId: 'film', jobs: [job('clip', { status: 'blocked', record })] });
  await vi.advanceTimersByTimeAsync(400);
  const { jobs } = send.mock.lastCall![1];
  // The reason from the job's record arrives as its error message.
  expect(jobs).toMatchObject([{ status: 'blocked', errorMessage: record.reason }]);
});
