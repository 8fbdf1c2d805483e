/*
 * Turns run records into plain data for the window. `headOf` picks the list fields,
 * `serializeRunSummary` adds the labels shared by a conversation, and `serializeRun` adds the
 * events and the conversation itself. `toRunFile` also uses `compactEvents`, so whatever is
 * dropped here from a finished run is missing from its file too.
 */
import {
  type AgentRun,
  type AgentRunEvent,
  type AgentRunSummary,
  type AgentToolResult,
  isActiveRunStatus,
} from '../../../shared/agent/run.ts';
import { textOf } from '../../../shared/fields.ts';
import type { AgentRunRecord, RunHead, ShownRun } from './run-record.ts';

/** The title and the first message of a run's conversation. */
export interface RunLabels {
  title?: string;
  firstUserMessage?: string;
}

const LONGEST_TITLE = 80;

export const cleanTitle = (title: unknown) =>
  textOf(title).replace(/\s+/g, ' ').slice(0, LONGEST_TITLE);

/**
 * Copies the fields into a new object, so that a finished run's events and canvas can leave the
 * memory. The result must have no `events` key, because the store recognizes whole runs by it.
 */
export function headOf(run: RunHead): RunHead {
  const { runId, conversationId, workflowId, workflowTitle, title, status } = run;
  const { createdAt, updatedAt, message, model } = run;
  return {
    runId,
    conversationId,
    workflowId,
    workflowTitle,
    title,
    status,
    createdAt,
    updatedAt,
    message,
    model,
  };
}

export function serializeRunSummary(
  run: RunHead & Partial<Pick<AgentRunRecord, 'pendingToolCalls'>>,
  labels: RunLabels = {},
): AgentRunSummary {
  // A title from the labels wins, even an empty one, since `??` falls back only when it is
  // missing. An empty title is then left out of the result.
  const { title: ownTitle, ...head } = headOf(run);
  const title = labels.title ?? ownTitle;
  const firstUserMessage = textOf(labels.firstUserMessage);
  return {
    ...head,
    ...(title && { title }),
    ...(firstUserMessage && { firstUserMessage }),
    pendingToolCallIds: [...(run.pendingToolCalls?.keys() ?? [])],
  };
}

export const serializeRun = (run: ShownRun, labels?: RunLabels): AgentRun => ({
  ...serializeRunSummary(run, labels),
  events: compactEvents(run),
  transcript: run.transcript,
  conversationHistory: run.conversationHistory,
  toolPermissionMode: run.modelOptions?.toolPermissionMode,
});

/**
 * The events that are sent to the window: all events of an active run, but only those of a finished
 * one that its transcript doesn't contain.
 */
export function compactEvents({
  status,
  events,
}: Pick<AgentRunRecord, 'status' | 'events'>): AgentRunEvent[] {
  // This is the run's own array, not a copy, so callers must not change it.
  if (isActiveRunStatus(status)) return events;
  // Pieces of the answer go first, so that the reasoning pieces they separated become neighbours
  // and can be joined below.
  const told = events.filter(({ type }) => type !== 'assistant_delta');
  const thought: string[] = [];
  return told.flatMap((event, index) => {
    if (event.type === 'tool_result') return withCompactResult(event);
    if (event.type !== 'reasoning_delta') return event;
    thought.push(event.delta);
    // Only the last piece of a series yields an event, which keeps that piece's id and time.
    // "Rain", " is", " wet." becomes one event with "Rain is wet.", and `splice(0)` empties the
    // buffer for the next series.
    if (told[index + 1]?.type === 'reasoning_delta') return [];
    return { ...event, delta: thought.splice(0).join('') };
  });
}

/**
 * A result field that isn't listed here, such as `images`, is lost once the run has ended. Add new
 * fields that must outlive the run.
 */
const KEPT_OF_RESULTS = new Set<string>([
  'ok',
  'toolCallId',
  'toolName',
  'analysis',
  'model',
  'summary',
  'error',
  'skipped',
  'queueRunId',
  'loadedSkill',
  'loadedSkillIds',
  'projectState',
  'review',
  'createdNodeIds',
  'appliedOperations',
  'queuedNodeIds',
  'skippedNodeIds',
  'warnings',
  'appliedNodeControls',
]);

function withCompactResult(event: Extract<AgentRunEvent, { type: 'tool_result' }>) {
  if (typeof event.result !== 'object' || !event.result) return event;
  const kept = Object.entries(event.result).filter(([field]) => KEPT_OF_RESULTS.has(field));
  return { ...event, result: Object.fromEntries(kept) as unknown as AgentToolResult };
}
