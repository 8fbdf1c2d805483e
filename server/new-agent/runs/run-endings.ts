/*
 * Brings a run to its end and tells the rest of the program about it. The status is set before the
 * ending event is added, so whoever reacts to the event finds the final status. Failing and
 * cancelling also save the half-finished answer first and abort the work still under way last.
 */
import { isFinishedRunStatus } from '../../../shared/agent/run.ts';
import { observeAgentGeneration } from '../../../shared/product-analytics.ts';
import { managedModelErrorMessage } from '../step/model-error-message.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import { liveRunOf } from './live-run.ts';
import type { RunConversation } from './run-conversation.ts';
import { reportRun, telemetryIdsOf } from './run-telemetry.ts';

export type RunEndings = ReturnType<typeof createRunEndings>;

/**
 * The three ways to end a run: completed, failed and cancelled. A run that has ended never changes
 * again.
 */
export function createRunEndings({
  runs,
  conversation,
}: {
  runs: RunStore;
  conversation: Pick<RunConversation, 'keepCutOffAnswer'>;
}) {
  // Does not look at the status itself, so the caller must know that the run is still going.
  function complete(run: AgentRunRecord) {
    runs.updateRunStatus(run, 'completed');
    runs.appendRunEvent(run, { type: 'run_completed', status: 'completed' });
    reportRun(run, 'completed');
  }

  /** Ends the run as failed. `shown` is the message for the user. */
  function fail(run: AgentRunRecord, shown: string, error: unknown = shown) {
    // Keeps the first ending. If cancelling aborts a step and the resulting error is reported
    // here, the run stays cancelled.
    if (isFinishedRunStatus(run.status)) return;
    conversation.keepCutOffAnswer(run);
    runs.updateRunStatus(run, 'failed');
    runs.appendRunEvent(run, { type: 'run_error', error: shown });
    // Comes after the status change, so code that wakes up through the abort already sees a
    // finished run.
    liveRunOf(run).abortController.abort();
    const failure = { model: run.model.modelName, isError: true, error };
    // Not awaited, so the end of the run does not wait for the analytics.
    void observeAgentGeneration({ ...telemetryIdsOf(run), ...failure });
    reportRun(run, 'failed');
  }

  return {
    complete,
    fail,
    // The user gets a readable message, while the analytics receive the original error.
    failRun: (run: AgentRunRecord, error: unknown) =>
      fail(run, managedModelErrorMessage(error), error),

    cancelNewAgentRun(runId: string) {
      const run = runs.getRun(runId);
      if (!run) return { ok: false as const, error: 'Run not found' };
      if (isFinishedRunStatus(run.status)) {
        return { ok: false as const, error: `Run is ${run.status}` };
      }
      conversation.keepCutOffAnswer(run);
      runs.updateRunStatus(run, 'cancelled');
      runs.appendRunEvent(run, { type: 'run_cancelled' });
      liveRunOf(run).abortController.abort();
      return { ok: true as const, status: run.status };
    },
  };
}
