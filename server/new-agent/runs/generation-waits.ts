/*
 * Holds a run back until the generations it queued have settled, and records the progress as
 * events. The run's own events are the memory: a queueNodes result opens a receipt, and a
 * generation_observed event with the same toolCallId closes it. The receipts are worked through
 * one by one, and the run is set to running after the last. If the run ends in the meantime, the
 * wait stops without touching its status.
 */
import {
  type AgentToolResult,
  type GenerationEvidence,
  isFinishedRunStatus,
} from '../../../shared/agent/run.ts';
import { withoutUndefined } from '../../../shared/fields.ts';
import type { QueueRunStatus } from '../state/queue-run-status.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import type { RunStore } from '../store/run-store.ts';
import { liveRunOf } from './live-run.ts';

/** Makes a run wait until all its generations have finished or failed. */
export function createGenerationWaits({
  runs,
  queue,
}: {
  runs: Pick<RunStore, 'updateRunStatus' | 'appendRunEvent'>;
  queue: QueueRunStatus;
}) {
  async function waitForReceipt(run: AgentRunRecord, receipt: AgentToolResult) {
    const { toolCallId, queueRunId, queuedNodeIds: expectedNodeIds } = receipt;
    // openReceipts also lets results through that name queued nodes but no queue run. There is
    // nothing to wait for then, so the wait fails with a message instead of hanging.
    if (!queueRunId) {
      throw new Error(
        'Generation was accepted without a queue receipt. Check the canvas before starting another generation.',
      );
    }
    const { workflowId } = run;
    // Ending the run aborts this signal, which is passed on to the queue's wait.
    const { signal } = liveRunOf(run).abortController;
    let announced: string | undefined;
    // A queue run that is already over skips the loop, so its result is recorded without a waiting
    // event before it.
    let status = queue.getQueueRunStatus(workflowId, queueRunId, { expectedNodeIds });
    while (!status.terminal) {
      runs.updateRunStatus(run, 'waiting_for_generation');
      const { revision } = status;
      // The wait can return with an unchanged revision. Without this check each such return would
      // add the same event again.
      if (revision !== announced) {
        const evidence = compactGenerationEvidence(status);
        const detail = detailOf(status);
        runs.appendRunEvent(run, { type: 'awaiting_generation', toolCallId, ...evidence, detail });
        announced = revision;
      }
      status = await queue.waitForQueueRun(workflowId, queueRunId, {
        afterRevision: revision,
        stopOnActionRequired: false,
        expectedNodeIds,
        signal,
      });
      // No generation_observed is written for a run that has ended, so this receipt stays open.
      if (isFinishedRunStatus(run.status)) return;
    }
    const detail =
      status.status === 'succeeded'
        ? 'Generated media is ready. Continuing to inspect the results.'
        : 'Generation attempts settled. Continuing with the actual outcomes.';
    const evidence = compactGenerationEvidence(status);
    // This event closes the receipt; without it the next call would wait for the same generation
    // again.
    runs.appendRunEvent(run, { type: 'generation_observed', toolCallId, ...evidence, detail });
  }

  return async function waitForRunGenerations(run: AgentRunRecord) {
    for (const receipt of openReceipts(run)) {
      await waitForReceipt(run, receipt);
      if (isFinishedRunStatus(run.status)) return;
    }
    // Also reached when there were no open receipts.
    runs.updateRunStatus(run, 'running');
  };
}

/** The queued generations whose results the run hasn't seen yet. */
export function openReceipts({ events }: AgentRunRecord): AgentToolResult[] {
  const observed = new Set(
    events.flatMap((event) => (event.type === 'generation_observed' ? event.toolCallId : [])),
  );
  return events.flatMap((event) => {
    if (event.type !== 'tool_result' || event.toolName !== 'queueNodes') return [];
    const { toolCallId, result } = event;
    // Failed results don't count, nor do successful ones that queued nothing.
    const isReceipt = result.ok && (result.queueRunId || result.queuedNodeIds?.length);
    // The id of the event is set last, so it replaces one in the result and matches the id that
    // generation_observed will carry.
    return isReceipt && !observed.has(toolCallId) ? { ...result, toolCallId } : [];
  });
}

/** The parts of a queue's status that the run and the model need. */
export const compactGenerationEvidence = (status: GenerationEvidence): GenerationEvidence =>
  withoutUndefined({
    queueRunId: status.queueRunId,
    status: status.status,
    terminal: status.terminal,
    actionRequired: status.actionRequired,
    counts: status.counts,
    jobs: status.jobs.map(({ nodeId, status: state, resultUrls, error }) =>
      withoutUndefined({
        nodeId,
        status: state,
        error,
        resultUrls: resultUrls?.length ? resultUrls : undefined,
      }),
    ),
    nextOffset: status.nextOffset,
  });

function detailOf({ counts, actionRequired }: GenerationEvidence) {
  // Held items come first, because they wait for the person: if some are held and others need
  // attention, the sentence about the queue is shown.
  if (counts.held) {
    return 'Generation is held in the canvas queue. Start or cancel those queued items to continue.';
  }
  return actionRequired
    ? 'Some generations need attention. Waiting for all accepted attempts to settle.'
    : 'Waiting for generated media before continuing.';
}
