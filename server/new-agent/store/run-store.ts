import { randomUUID } from 'node:crypto';
import {
  type AgentRun,
  type AgentRunEvent,
  type AgentRunStatus,
  type AgentRunSummary,
  type AgentToolCall,
  type AgentToolResult,
  isActiveRunStatus,
  isFinishedRunStatus,
  type NewRunEvent,
} from '../../../shared/agent/run.ts';
import { textOf } from '../../../shared/fields.ts';
import type { AgentEventBus } from '../event-bus.ts';
import {
  cleanTitle,
  headOf,
  type RunLabels,
  serializeRun,
  serializeRunSummary,
} from './run-client-form.ts';
import { createRunFiles } from './run-files.ts';
import type { AgentRunRecord, RunHead } from './run-record.ts';
import { createRunWriter } from './run-writer.ts';

export type RunStore = ReturnType<typeof createRunStore>;

export interface RunFilter {
  runId?: string;
  workflowId?: string;
  conversationId?: string;
}

/** The data for a new run. */
export type NewRun = Pick<
  AgentRunRecord,
  'workflowId' | 'message' | 'canvasContext' | 'systemPrompt' | 'model' | 'workflowAgentState'
> &
  Partial<
    Pick<
      AgentRunRecord,
      | 'workflowTitle'
      | 'conversationId'
      | 'title'
      | 'conversationHistory'
      | 'effectiveMessage'
      | 'attachments'
      | 'modelOptions'
    >
  >;

/**
 * The events for pieces of an answer. They are not written at once, since there are hundreds of
 * them, and losing the last ones does little harm.
 */
const PIECES_OF_AN_ANSWER: readonly AgentRunEvent['type'][] = [
  'assistant_delta',
  'reasoning_delta',
];

/**
 * How long a finished run stays in memory completely, since the window may still read its events.
 */
const KEPT_AFTER_END_MS = 10 * 60_000;

const nowIso = () => new Date().toISOString();
const conversationOf = ({ conversationId, runId }: RunHead) => conversationId || runId;
const isWhole = (run: RunHead): run is AgentRunRecord => 'events' in run;

/**
 * Stores all runs of the assistant, each in its own file. An event is written before it is
 * reported; only pieces of an answer and changes between events are written up to half a second
 * later. Runs that ended some time ago are kept in memory only with the data for lists.
 */
export function createRunStore({ folder, bus }: { folder: string; bus: AgentEventBus }) {
  const files = createRunFiles(folder);
  const writer = createRunWriter(files);
  const runs = new Map(files.loadPersistedRuns().map((run) => [run.runId, run]));

  const isKept = (run: AgentRunRecord) => runs.get(run.runId) === run;

  const matching = ({ runId, workflowId, conversationId }: RunFilter) =>
    [...runs.values()].filter(
      (run) =>
        (!runId || run.runId === runId) &&
        (!workflowId || run.workflowId === workflowId) &&
        (!conversationId || run.conversationId === conversationId),
    );

  const wholeOf = (run: RunHead) => (isWhole(run) ? run : files.read(run.runId));

  function getRun(runId: string) {
    const run = runs.get(runId);
    return run && wholeOf(run);
  }

  function saveRunRecord(run: AgentRunRecord) {
    if (isKept(run)) writer.noteChange(run);
  }

  function saveAtOnce(run: AgentRunRecord) {
    saveRunRecord(run);
    writer.write(run);
  }

  function releaseLater(run: AgentRunRecord) {
    const release = () => {
      if (!isKept(run)) return;
      if (writer.write(run)) runs.set(run.runId, headOf(run));
      else releaseLater(run);
    };
    setTimeout(release, KEPT_AFTER_END_MS).unref();
  }

  function findConversationTitle(conversationId: string) {
    const id = textOf(conversationId);
    const titled = id && [...runs.values()].find((run) => run.title && conversationOf(run) === id);
    return titled ? titled.title : '';
  }

  function listRuns(filter: RunFilter & { full: true }): AgentRun[];
  function listRuns(filter?: RunFilter & { full?: boolean }): AgentRunSummary[];
  function listRuns({ full = false, ...filter }: RunFilter & { full?: boolean } = {}) {
    const listed = matching(filter);
    const labels = labelConversations(listed);
    return listed.flatMap((run) => {
      const ownLabels = labels.get(conversationOf(run));
      if (!full) return serializeRunSummary(run, ownLabels);
      const shown = isWhole(run) ? run : files.readShown(run.runId);
      return shown ? serializeRun(shown, ownLabels) : [];
    });
  }

  return {
    createRunRecord(given: NewRun): AgentRunRecord {
      const runId = randomUUID();
      const now = nowIso();
      const { message, attachments = [], conversationId = runId } = given;
      const run: AgentRunRecord = {
        ...given,
        runId,
        conversationId,
        attachments,
        status: 'queued',
        createdAt: now,
        updatedAt: now,
        workflowTitle: given.workflowTitle || 'Untitled',
        title: cleanTitle(given.title) || findConversationTitle(conversationId),
        conversationHistory: given.conversationHistory ?? [],
        effectiveMessage: given.effectiveMessage ?? message,
        modelOptions: given.modelOptions ?? {},
        events: [],
        transcript: [{ role: 'user', content: message, attachments, timestamp: now }],
        pendingToolCalls: new Map(),
        toolResults: new Map(),
        modelSteps: [],
        continuationSteps: 0,
      };
      runs.set(runId, run);
      saveAtOnce(run);
      return run;
    },

    getRun,
    /** The runs that have not ended, whether this process works on them or not. */
    activeRuns: () =>
      [...runs.values()].filter(isWhole).filter(({ status }) => isActiveRunStatus(status)),
    /** Call this after changing a run's record directly. */
    saveRunRecord,

    /**
     * Changes a run's status. A run that has ended doesn't change any more, and waits for nothing.
     */
    updateRunStatus(run: AgentRunRecord, status: AgentRunStatus) {
      if (run.status === status || isFinishedRunStatus(run.status)) return;
      run.status = status;
      run.updatedAt = nowIso();
      if (isFinishedRunStatus(status)) {
        run.pendingToolCalls.clear();
        releaseLater(run);
      }
      saveRunRecord(run);
    },

    appendRunEvent(run: AgentRunRecord, event: NewRunEvent): AgentRunEvent {
      const stamped = {
        ...event,
        runId: run.runId,
        eventId: event.eventId || randomUUID(),
        createdAt: event.createdAt || nowIso(),
      };
      run.events.push(stamped);
      run.updatedAt = stamped.createdAt;
      if (!isKept(run)) return stamped;
      writer.noteEvent(run, stamped);
      if (!PIECES_OF_AN_ANSWER.includes(stamped.type)) writer.write(run);
      bus.publishRunEvent(run.runId, stamped);
      return stamped;
    },

    addPendingToolCall(run: AgentRunRecord, call: AgentToolCall) {
      run.pendingToolCalls.set(call.toolCallId, call);
      saveAtOnce(run);
    },

    /**
     * Stores the result of a call. Returns the call, or undefined when the run isn't waiting for
     * it.
     */
    resolvePendingToolCall(run: AgentRunRecord, toolCallId: string, result: AgentToolResult) {
      const call = run.pendingToolCalls.get(toolCallId);
      if (!call) return undefined;
      run.pendingToolCalls.delete(toolCallId);
      run.toolResults.set(toolCallId, result);
      saveAtOnce(run);
      return call;
    },

    serializeRun,
    serializeRunSummary,
    listRuns,

    /**
     * Deletes runs. Code that still works on a deleted run then has no effect on files and
     * listeners.
     */
    deleteRuns(filter: RunFilter = {}) {
      const deleted = matching(filter);
      for (const { runId } of deleted) {
        runs.delete(runId);
        writer.forget(runId);
        files.remove(runId);
      }
      return { ok: true, deleted: deleted.length };
    },

    findConversationTitle,

    setConversationTitle(conversationId: string, given: string) {
      const id = textOf(conversationId);
      const title = cleanTitle(given);
      if (!id || !title) return '';
      for (const run of runs.values()) {
        if (conversationOf(run) !== id || run.title === title) continue;
        run.title = title;
        const whole = wholeOf(run);
        if (!whole) continue;
        whole.title = title;
        writer.noteChange(whole);
        writer.write(whole);
      }
      return title;
    },

    /** Writes everything that is still waiting, before the process ends. */
    close: writer.writeAll,
  };
}

function labelConversations(runs: RunHead[]) {
  const labels = new Map<string, RunLabels>();
  const byAge = runs.toSorted((a, b) => a.createdAt.localeCompare(b.createdAt));
  for (const run of byAge) {
    const known = labels.get(conversationOf(run));
    labels.set(conversationOf(run), {
      title: known?.title || run.title,
      firstUserMessage: known?.firstUserMessage || textOf(run.message),
    });
  }
  return labels;
}
