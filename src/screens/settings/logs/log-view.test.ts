/*
 * Checks the pure helpers behind the log screen at their edges: rounding, time limits, unreadable
 * times and hidden selections.
 */
import { expect, test } from 'vitest';
import type { ApiLogEntry } from '../../../backend/call-log/index.ts';
import { filterLog, formatLogDuration, summarizeLog, toggleShown } from './log-view.ts';

// Rounding to whole seconds happens before the split into minutes, and minutes never turn into
// hours. Negative and NaN durations become zero.
test.each([
  [1499, '1s'],
  [1500, '2s'],
  [61_000, '1m 1s'],
  [3_600_000, '60m 0s'],
  [-1, '0s'],
  [Number.NaN, '0s'],
])('%d ms are %s', (ms, text) => expect(formatLogDuration(ms)).toBe(text));

test('an entry without a time is there only without a limit, and the limit is kept to the second', () => {
  // With the clock fixed at noon, the one-hour limit falls exactly on "new", which is kept; "old"
  // is one second too early.
  const now = Date.parse('2026-05-01T12:00:00Z');
  const entry = (id: string, timestamp: string) =>
    ({
      id,
      timestamp,
      operation: 'Image Generation',
      outcome: 'Failed',
      durationMs: 2000,
    }) as ApiLogEntry;
  // The text "yesterday" parses to NaN, which fails every comparison with a limit.
  const entries = [
    entry('new', '2026-05-01T11:00:00Z'),
    entry('old', '2026-05-01T10:59:59Z'),
    entry('strange', 'yesterday'),
  ];
  const shown = (time: 'all' | '1h') =>
    filterLog(entries, { time, outcome: 'Failed', operation: 'all' }, now).map(({ id }) => id);
  expect([shown('all'), shown('1h')]).toEqual([['new', 'old', 'strange'], ['new']]);
  // The entries have no ok field, so all three count as failed. Their average is 6000 / 3 = 2000
  // ms.
  expect(summarizeLog(entries)).toEqual({ calls: 3, failed: 3, latency: '2s' });
});

test('choosing all leaves those alone that a filter hides', () => {
  // Since "b" is not selected yet, the shown entries are added; in the next line both are, so they
  // are removed.
  expect(toggleShown(['hidden', 'a'], ['a', 'b'])).toEqual(['hidden', 'a', 'b']);
  expect(toggleShown(['hidden', 'a', 'b'], ['a', 'b'])).toEqual(['hidden']);
});
