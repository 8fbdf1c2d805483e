/*
 * Converts a run between its record in memory and the JSON of its file. The order of the fields in
 * `toRunFile` matters: the reader stops before `events` for lists and before `effectiveMessage`
 * for finished runs that are shown, so whatever these need must come earlier. Maps are stored as
 * arrays and become maps again in `readRunRecord`, which builds on `readRunHead`.
 */
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import {
  type AgentToolCall,
  type AgentToolResult,
  isFinishedRunStatus,
} from '../../../shared/agent/run.ts';
import { type Fields, fieldsOf, listOf, textOf } from '../../../shared/fields.ts';
import { normalizeWorkflowAgentState } from '../state/workflow-agent-state-form.ts';
import { cleanTitle, compactEvents, headOf } from './run-client-form.ts';
import type { AgentRunRecord, RunHead, RunModelOptions } from './run-record.ts';

/**
 * The content of a run's file, without the user's sign-in. After the run has ended, it contains the events,
 * but no longer the whole canvas, which only the model needed.
 */
export function toRunFile(run: AgentRunRecord) {
  const { effectiveMessage, canvasContext, attachments, systemPrompt } = run;
  // Until the run has ended, `events` is written as an empty list, because the log beside the file
  // holds them and `readWhole` puts them back. The canvas is kept just as long, since continuing
  // the run needs it.
  const hasEnded = isFinishedRunStatus(run.status);
  return {
    ...headOf(run),
    title: run.title || undefined,
    events: hasEnded ? compactEvents(run) : [],
    transcript: run.transcript,
    conversationHistory: run.conversationHistory,
    pendingToolCallIds: [...run.pendingToolCalls.keys()],
    effectiveMessage,
    ...(!hasEnded && { canvasContext }),
    attachments,
    systemPrompt,
    modelOptions: withoutSecrets(run.modelOptions),
    workflowAgentState: run.workflowAgentState,
    pendingToolCalls: [...run.pendingToolCalls.values()],
    toolResults: Array.from(run.toolResults, ([toolCallId, result]) => ({
      toolCallId,
      result,
    })),
    modelSteps: run.modelSteps,
    continuationSteps: run.continuationSteps,
    userMessageOrder: run.userMessageOrder,
  };
}

/**
 * An id becomes part of a path, so anything but this form is rejected, even if the file's name
 * matches it.
 */
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

/**
 * Reads the data of a run that lists show. Undefined when the id in the file differs from the
 * file's name.
 */
export function readRunHead(stored: unknown, runId: string): RunHead | undefined {
  const run = fieldsOf(stored) as Fields & Partial<RunHead>;
  if (run.runId !== runId || !UUID.test(runId)) return undefined;
  // A file without a creation time gets the time of reading, which then also serves as `updatedAt`
  // if that is missing.
  const createdAt = textOf(run.createdAt) || new Date().toISOString();
  return {
    runId,
    conversationId: textOf(run.conversationId) || runId,
    workflowId: textOf(run.workflowId),
    workflowTitle: textOf(run.workflowTitle) || 'Untitled',
    title: cleanTitle(run.title),
    status: run.status || 'queued',
    createdAt,
    updatedAt: textOf(run.updatedAt) || createdAt,
    message: run.message ?? '',
    model: run.model!,
  };
}

/**
 * Must accept a file cut off before `effectiveMessage`, because `readShown` passes only that part.
 * The message then takes the place of `effectiveMessage`, and `continuationSteps` becomes 0. If a
 * stored call or result occurs twice with the same id, the later one wins.
 */
export function readRunRecord(stored: unknown, runId: string): AgentRunRecord | undefined {
  const head = readRunHead(stored, runId);
  if (!head) return undefined;
  const run = stored as Fields & Partial<AgentRunRecord>;
  return {
    ...head,
    conversationHistory: listOf(run.conversationHistory),
    effectiveMessage: run.effectiveMessage ?? head.message,
    canvasContext: fieldsOf(run.canvasContext) as unknown as AgentCanvasContext,
    attachments: listOf(run.attachments),
    systemPrompt: run.systemPrompt ?? '',
    modelOptions: fieldsOf(run.modelOptions) as RunModelOptions,
    workflowAgentState: normalizeWorkflowAgentState(run.workflowAgentState, head.workflowId),
    events: listOf(run.events),
    transcript: listOf(run.transcript),
    pendingToolCalls: new Map(
      listOf<AgentToolCall>(run.pendingToolCalls).map((call) => [call.toolCallId, call]),
    ),
    toolResults: new Map(
      listOf<{ toolCallId: string; result: AgentToolResult }>(run.toolResults).map(
        ({ toolCallId, result }) => [toolCallId, result],
      ),
    ),
    modelSteps: listOf(run.modelSteps),
    continuationSteps: Number.isFinite(run.continuationSteps) ? run.continuationSteps! : 0,
    ...(Number.isFinite(run.userMessageOrder) && { userMessageOrder: run.userMessageOrder }),
  };
}

/**
 * The secret word must end the name and stand at its start or after an underscore. So `idToken`
 * and `OPENAI_API_KEY` match, while `tokencount` doesn't.
 */
const SECRET_NAME =
  /(?:^|_)(?:(?:id|access|refresh)_?token|api_?key|secret|password|authorization)$/i;

/**
 * Builds a copy at every depth and leaves out matching names with all their content, so the run in
 * memory keeps its token and can go on. Arrays are handled first, since they would otherwise turn
 * into plain objects.
 */
function withoutSecrets(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutSecrets);
  if (typeof value !== 'object' || !value) return value;
  const open = Object.entries(value).filter(([name]) => !SECRET_NAME.test(name));
  return Object.fromEntries(open.map(([name, content]) => [name, withoutSecrets(content)]));
}
