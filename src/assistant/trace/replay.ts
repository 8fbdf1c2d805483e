/*
 * Folds the saved events of a run, in their order, into the reasoning text, progress lines and
 * tool cards of one answer. Each tool call adds or changes a card, its result is matched to that
 * card by call id and run id, and an ending event closes what is still open. Calls that count as
 * hidden leave neither a card nor a progress line.
 */
import {
  type AgentToolNodeLabel,
  type AgentToolNodeLabels,
  noteToolCallLabels,
  pickToolCallLabels,
} from '../../../shared/agent/agent-node-labels.ts';
import { isHiddenAgentToolCall } from '../../../shared/agent/agent-tool-presentation.ts';
import type { AgentRun, AgentRunEvent, AgentRunEventType } from '../../../shared/agent/run.ts';
import { type ProgressTask, replayProgress } from './progress.ts';
import {
  applyToolResultToCards,
  endToolCards,
  findCard,
  normalizeToolCall,
  type ToolCard,
  upsertToolCard,
} from './tool-cards.ts';

/** What the assistant thought and did for one answer. */
export interface RunTrace {
  reasoningText: string;
  tasks: readonly ProgressTask[];
  toolCards: readonly ToolCard[];
}

const ENDINGS: readonly AgentRunEventType[] = ['run_completed', 'run_cancelled', 'run_error'];

/** Adds to the model's thoughts. Each of its steps begins a new paragraph. */
export function appendReasoning(text: string, event: AgentRunEvent) {
  if (event.type === 'reasoning_delta') return text + event.delta;
  // The first paragraph gets no break before it: start, "A", start, "B" gives "A", an empty line,
  // then "B".
  return event.type === 'reasoning_start' && text ? `${text}\n\n` : text;
}

/** Rebuilds the steps and thoughts of a run from its saved events. */
export function replayRunEvents(
  { events, pendingToolCallIds }: Pick<AgentRun, 'events' | 'pendingToolCallIds'>,
  knownLabels: AgentToolNodeLabels = new Map(),
): RunTrace {
  const pending = new Set(pendingToolCallIds);
  const hidden = new Set<string>();
  const changed = new Map<string, AgentToolNodeLabel>();
  // A copy of all labels of a large canvas would take long in a long conversation.
  const labels = {
    // Names noted during the replay win over the known ones, and the caller's map stays unchanged.
    get: (key: string) => changed.get(key) ?? knownLabels.get(key),
    set: (key: string, label: AgentToolNodeLabel) => changed.set(key, label),
  };
  let tasks: readonly ProgressTask[] = [];
  let toolCards: readonly ToolCard[] = [];

  for (const [order, event] of events.entries()) {
    if (event.type === 'tool_call') {
      const toolCall = normalizeToolCall(event);
      if (isHiddenAgentToolCall(toolCall)) {
        hidden.add(toolCall.toolCallId);
        continue;
      }
      noteToolCallLabels(labels, toolCall);
      const nodeLabels = pickToolCallLabels(labels, toolCall);
      // Without a later result or ending event, the card keeps this status.
      const open = pending.has(toolCall.toolCallId) ? 'pending' : 'running';
      const status = event.invalid ? 'error' : open;
      const { runId, error } = event;
      const card = { toolCall, runId, status, order, nodeLabels, error } as const;
      toolCards = upsertToolCard(toolCards, card);
    } else if (event.type === 'tool_result') {
      const { toolCallId, result } = event;
      const card = findCard(toolCards, toolCallId, event.runId);
      const toolCall = card?.toolCall ?? normalizeToolCall(event);
      // A hidden call has no card, so its result could otherwise add a new one.
      if (hidden.has(toolCallId) || isHiddenAgentToolCall(toolCall, result)) continue;
      if (card) noteToolCallLabels(labels, toolCall, result);
      // An existing card keeps its place: a call at index 4 with its result at 9 stays at 4.
      toolCards = applyToolResultToCards(toolCards, event, order, labels);
    }
    if (ENDINGS.includes(event.type)) {
      const isCancelled = event.type === 'run_cancelled';
      // Cards that already have a result keep their status.
      toolCards = endToolCards(toolCards, event.runId, { isCancelled });
    }
    // The closing lines depend on the lines before them, so events must be replayed in order.
    tasks = replayProgress(tasks, event);
  }

  return {
    reasoningText: events.reduce(appendReasoning, ''),
    tasks,
    toolCards,
  };
}
