/**
 * Adds up requests and streamed runs in memory and turns them into a rounded summary on demand.
 * The recording methods change two maps and one object of totals, which belong to a single
 * telemetry. Stream methods find a run by its id and create it if it is new, so they don't depend
 * on the start being recorded first. A snapshot lists only the latest runs, while its totals cover
 * all of them.
 */
interface Timings {
  count: number;
  failures: number;
  totalMs: number;
  maxMs: number;
}

/**
 * `finishedAt` stays null and `durationMs` 0 until the run ends.
 */
interface Run {
  runId: string;
  status: 'active' | 'completed' | 'failed';
  startedAt: number;
  finishedAt: number | null;
  durationMs: number;
  events: number;
  bytes: number;
}

const RECENT_RUNS = 10;

export type MessageTelemetry = ReturnType<typeof createMessageTelemetry>;

/** Measures the requests of the page and the streamed runs of the assistant. */
export function createMessageTelemetry() {
  const timings = new Map<string, Timings>();
  const runs = new Map<string, Run>();
  const totals = { runsStarted: 0, runsCompleted: 0, runsFailed: 0, events: 0, bytes: 0 };

  // A Map keeps the order of insertion, and the snapshot relies on it to find the latest runs.
  function runOf(runId: string) {
    const known = runs.get(runId);
    if (known) return known;
    const run: Run = {
      runId,
      status: 'active',
      startedAt: Date.now(),
      finishedAt: null,
      durationMs: 0,
      events: 0,
      bytes: 0,
    };
    runs.set(runId, run);
    return run;
  }

  return {
    recordIpcInvocation(name: string, durationMs: number, success: boolean) {
      const timing = timings.get(name) ?? { count: 0, failures: 0, totalMs: 0, maxMs: 0 };
      timings.set(name, timing);
      timing.count += 1;
      timing.totalMs += durationMs;
      timing.maxMs = Math.max(timing.maxMs, durationMs);
      if (!success) timing.failures += 1;
    },

    recordStreamStarted(runId: string) {
      totals.runsStarted += 1;
      runOf(runId);
    },

    recordStreamChunk(runId: string, size = 0) {
      // Math.max(0, NaN) is NaN and would spoil both sums for good, so `size || 0` replaces it
      // first.
      const bytes = Math.max(0, size || 0);
      runOf(runId).bytes += bytes;
      totals.bytes += bytes;
    },

    recordStreamEvent(runId: string) {
      runOf(runId).events += 1;
      totals.events += 1;
    },

    recordStreamFinished(runId: string, success: boolean) {
      const run = runOf(runId);
      // The first ending counts. A later one would add the run to the totals again.
      if (run.status !== 'active') return;
      run.status = success ? 'completed' : 'failed';
      run.finishedAt = Date.now();
      // The system clock can be set back during a run, which would give a negative duration.
      run.durationMs = Math.max(0, run.finishedAt - run.startedAt);
      totals[success ? 'runsCompleted' : 'runsFailed'] += 1;
    },

    // An entry exists only after a recording, so `count` is at least 1 and the division is
    // defined.
    snapshot: () => ({
      channels: Object.fromEntries(
        [...timings].map(([name, { count, failures, totalMs, maxMs }]) => [
          name,
          {
            count,
            failures,
            avgMs: rounded(totalMs / count),
            maxMs: rounded(maxMs),
            totalMs: rounded(totalMs),
          },
        ]),
      ),
      stream: {
        ...totals,
        recentRuns: [...runs.values()]
          .slice(-RECENT_RUNS)
          .map(({ runId, status, events, bytes, durationMs }) => ({
            runId,
            status,
            events,
            bytes,
            durationMs: rounded(durationMs),
          })),
      },
    }),
  };
}

/**
 * Keeps three decimals: 1.23456 becomes 1235 / 1000 = 1.235.
 */
const rounded = (ms: number) => (Number.isFinite(ms) ? Math.round(ms * 1000) / 1000 : 0);
