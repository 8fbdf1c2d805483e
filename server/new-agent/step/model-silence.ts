import {
  isFinishedRunStatus,
  type NewRunEvent,
  RUN_WAS_INTERRUPTED,
} from '../../../shared/agent/run.ts';
import { needsContinuation } from '../runs/live-run.ts';
import type { RunEndings } from '../runs/run-endings.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import type { SilenceLimits } from './silence-limits.ts';

export type ModelSilence = ReturnType<typeof createModelSilence>;

const RESULT_COMES_AGAIN_WITHIN_MS = 90_000;

/**
 * Ends runs whose model stops answering, and runs that an earlier process left in the middle of a
 * step.
 */
export function createModelSilence({
  runs,
  endings,
  limits,
}: {
  runs: RunStore;
  endings: Pick<RunEndings, 'fail'>;
  limits: SilenceLimits;
}) {
  const { firstEventMs, idleMs } = limits;

  function giveUp(run: AgentRunRecord, reason: NewRunEvent, shown: string) {
    if (isFinishedRunStatus(run.status)) return;
    runs.appendRunEvent(run, reason);
    endings.fail(run, shown);
  }

  const failPreFirstModelEvent = (run: AgentRunRecord) =>
    giveUp(
      run,
      {
        type: 'model_first_event_timeout',
        elapsedMs: firstEventMs,
        detail: 'The managed model did not emit its first event before the timeout.',
      },
      `Managed model did not send an event within ${seconds(firstEventMs)}. Check the selected model and managed provider availability.`,
    );

  const failIdleModelStream = (run: AgentRunRecord) =>
    giveUp(
      run,
      {
        type: 'model_stream_idle_timeout',
        elapsedMs: idleMs,
        detail: 'The managed model stream stopped producing events after the first event.',
      },
      `Managed model stream went idle for ${seconds(idleMs)} after starting. Retry or choose another agent model.`,
    );

  return {
    limits,
    /** The interval for checking interrupted runs. */
    sweepMs: Math.max(5000, Math.min(10_000, Math.floor(idleMs / 2))),
    failPreFirstModelEvent,
    failIdleModelStream,

    /** Ends the interrupted runs and returns their number. */
    recoverStaleModelStreams(now = Date.now()) {
      const stale = runs.activeRuns().filter((run) => isInterrupted(run, now));
      for (const run of stale) endings.fail(run, RUN_WAS_INTERRUPTED);
      return stale.length;
    },
  };
}

/** Whether an earlier process left the run in a state from which it can't continue. */
function isInterrupted(run: AgentRunRecord, now: number) {
  if (!needsContinuation(run)) return false;
  // The window may still send a result again, if it didn't hear that the first one arrived.
  const mayHearAgain = run.status === 'waiting_for_tool_results';
  return !mayHearAgain || now - Date.parse(run.updatedAt) >= RESULT_COMES_AGAIN_WITHIN_MS;
}

const seconds = (ms: number) => `${Math.round(ms / 1000)}s`;
