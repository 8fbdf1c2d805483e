/*
 * Feeds known durations and stream events into a new telemetry and compares its snapshot with sums
 * worked out by hand.
 */
import { expect, test } from 'vitest';
import { createMessageTelemetry } from './message-telemetry.ts';

test('sums up how long each kind of message takes and how often it fails', () => {
  const telemetry = createMessageTelemetry();
  // The sum 1.0004 + 3 + 2 = 6.0004 is rounded to 6, and the average 2.00013 to 2.
  telemetry.recordIpcInvocation('get-workflow', 1.0004, true);
  telemetry.recordIpcInvocation('get-workflow', 3, false);
  telemetry.recordIpcInvocation('get-workflow', 2, true);
  telemetry.recordIpcInvocation('key-status', 1.23456, true);
  expect(telemetry.snapshot().channels).toEqual({
    'get-workflow': { count: 3, failures: 1, avgMs: 2, maxMs: 3, totalMs: 6 },
    'key-status': { count: 1, failures: 0, avgMs: 1.235, maxMs: 1.235, totalMs: 1.235 },
  });
});

test('counts each streamed run once and remembers the last ten', () => {
  const telemetry = createMessageTelemetry();
  // Twelve runs are counted, but only runs 3 to 12 are listed.
  for (let run = 1; run <= 12; run += 1) telemetry.recordStreamStarted(`run ${run}`);
  telemetry.recordStreamChunk('run 12', 5);
  // NaN and negative sizes count as 0, so the bytes stay at 5.
  telemetry.recordStreamChunk('run 12', Number.NaN);
  telemetry.recordStreamChunk('run 12', -1);
  telemetry.recordStreamEvent('run 12');
  telemetry.recordStreamFinished('run 12', false);
  // The run has already failed, so this second ending changes nothing.
  telemetry.recordStreamFinished('run 12', true);
  const { recentRuns, ...totals } = telemetry.snapshot().stream;
  expect(totals).toEqual({ runsStarted: 12, runsCompleted: 0, runsFailed: 1, events: 1, bytes: 5 });
  expect(recentRuns.map(({ runId }) => runId)).toEqual(
    Array.from({ length: 10 }, (_, index) => `run ${index + 3}`),
  );
  expect(recentRuns.at(-1)).toMatchObject({ status: 'failed', events: 1, bytes: 5 });
});
