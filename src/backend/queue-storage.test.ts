/*
 * Checks how changed queues reach the shell, played by a fake `invoke` that takes and returns JSON
 * text. `setItem` returns before anything is sent, so the tests poll or advance fake timers before
 * they look.
 */
import { expect, test, vi } from 'vitest';
import { applyLineChanges } from '../../shared/line-changes.ts';
import { queueStorage } from './queue-storage.ts';

test('of a long queue only what changed is written, and all of it where it is not known', async () => {
  const sent: [string, number][] = [];
  const files = new Map<string, string>();
  const invoke = async (name: string, payload: string) => {
    const { workflowId, queue, ...changes } = JSON.parse(payload);
    sent.push([name, payload.length]);
    const text = queue ?? applyLineChanges(files.get(workflowId) ?? '', changes);
    // A refusal makes the sender fall back to `keep-queue` with the whole text.
    if (text === undefined) return '{"ok":false,"message":"The queue has to start anew"}';
    files.set(workflowId, text);
    return '{"ok":true}';
  };
  vi.stubGlobal('window', { morlavex: { invoke } });
  const jobs = Array.from({ length: 1000 }, (_, job) => `job ${job} is queued`);
  const keep = async (time: number) => {
    const text = [time, ...jobs].join('\n');
    queueStorage.setItem('queue:long', text);
    await expect.poll(() => files.get('long')).toBe(text);
  };
  await keep(1);
  jobs[500] = 'job 500 is running';
  await keep(2);
  expect(sent.map(([name]) => name)).toEqual(['keep-queue', 'change-queue']);
  expect(sent[1]?.[1]).toBeLessThan(200);
  // The fake loses its files while the sender still counts on them, so the third text must arrive
  // without a known state to build on.
  files.clear();
  await keep(3);
  vi.unstubAllGlobals();
});

test('a queue that could not be written is written as soon as the shell takes it', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockReturnValue();
  const written: unknown[] = [];
  let isWell = false;
  const invoke = async (_: string, payload: string) => {
    if (!isWell) return '{"ok":false,"message":"Interrupted"}';
    written.push(JSON.parse(payload).queue);
    return '{"ok":true}';
  };
  vi.stubGlobal('window', { morlavex: { invoke } });
  queueStorage.setItem('queue:w', 'first');
  // The attempts at about 0 and 1000 ms have failed by now. The next, at about 2000 ms, reads the
  // queue anew, so "second" is written and "first" never is.
  await vi.advanceTimersByTimeAsync(1500);
  queueStorage.setItem('queue:w', 'second');
  isWell = true;
  await vi.advanceTimersByTimeAsync(1500);
  expect(written).toEqual(['second']);
  vi.useRealTimers();
  vi.unstubAllGlobals();
});
