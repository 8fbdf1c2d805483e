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
  type RunLabels,
  serializeRun,
  serializeRunSummary,
} from './run-client-form.ts';
import { headOf } from './run-file-form.ts';
import { createRunFiles } from './run-files.ts';
import type { AgentRunRecord, RunHead } from './run-record.ts';
import { createRunWriter } from './run-writer.ts';

export type RunStore = ReturnType<typeof createRunStore>;

export interface RunFilter {
  workflowId?: string;
  conversationId?: string;
}

/** What a run begins with. */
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

/** They come by the hundred, and the next one tells as much as the one that was lost. */
const PIECES_OF_AN_ANSWER: readonly AgentRunEvent['type'][] = [
  'assistant_delta',
  'reasoning_delta',
];

/** As long as its window may still ask for each word of a run. */
const KEPT_AFTER_END_MS = 10 * 60_000;

const nowIso = () => new Date().toISOString();
const conversationOf = ({ conversationId, runId }: RunHead) => conversationId || runId;
const isWhole = (run: RunHead): run is AgentRunRecord => 'events' in run;

/**
 * All runs of the assistant, each with its file. What a run has done is on the disk before anybody is
 * told; pieces of a streamed answer and changes between two events follow within half a second. Of runs
 * that ended a while ago only the head is in memory.
 */
export function createRunStore({ folder, bus }: { folder: string; bus: AgentEventBus }) {
  const files = createRunFiles(folder);
  const writer = createRunWriter(files);
  const runs = new Map(files.readAll().map((run) => [run.runId, run]));

  const isKept = (run: AgentRunRecord) => runs.get(run.runId) === run;

  const matching = ({ workflowId, conversationId }: RunFilter) =>
    [...runs.values()].filter(
      (run) =>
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
      const whole = wholeOf(run);
      return whole ? serializeRun(whole, ownLabels) : [];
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
    /** Those that have not ended, whether or not anybody works on them. */
    activeRuns: () =>
      [...runs.values()].filter(isWhole).filter(({ status }) => isActiveRunStatus(status)),
    /** For changes made to the record itself. */
    saveRunRecord,

    /** A run that has ended stays as it ended, and waits for nothing. */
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

    /** The call that the result belongs to; nothing when nobody waits for it. */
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

    /** Whoever still works on a deleted run changes nothing any more, on the disk or for listeners. */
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

    /** Puts on the disk what still waits for it: the process ends. */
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
