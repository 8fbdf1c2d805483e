/*
 * Rebuilds what the assistant shows and needs from runs that were saved earlier. Listing reduces
 * the runs to one per conversation, and reading turns a conversation's runs into a piece of the
 * assistant's state. Messages come from all its turns, while cards, tasks and reasoning are
 * replayed from the opened run only while that run is active. The remaining functions go through
 * the events of runs for created node ids and for tool calls, split by whether they still wait for
 * an answer. Nothing is kept between calls.
 */
import { buildAgentToolNodeLabels } from '../../../shared/agent/agent-node-labels.ts';
import type { AgentCanvasContext } from '../../../shared/agent/canvas-context.ts';
import {
  type AgentRun,
  type AgentRunEvent,
  type AgentRunSummary,
  isActiveRunStatus,
} from '../../../shared/agent/run.ts';
import type { CallTarget } from '../../agents/canvas-tools.ts';
import { buildConversationMessages, followAnswer, inOrder } from '../trace/messages.ts';
import { replayRunEvents } from '../trace/replay.ts';
import { normalizeToolCall } from '../trace/tool-cards.ts';

const LONGEST_LIST = 20;

/**
 * An empty update time falls back to the creation time. A date that can't be parsed counts as 0,
 * because NaN would leave the sort without a consistent order.
 */
const timeOf = ({ updatedAt, createdAt }: AgentRunSummary) =>
  Date.parse(updatedAt || createdAt) || 0;
/**
 * A run without a conversation id forms a conversation of its own, under its run id.
 */
export const conversationOf = ({
  conversationId,
  runId,
}: Pick<AgentRunSummary, 'conversationId' | 'runId'>) => conversationId || runId;

/** The conversations with the newest first. Each one is represented by its newest run. */
export function listConversations(runs: readonly AgentRunSummary[]) {
  const newestFirst = runs.toSorted((a, b) => timeOf(b) - timeOf(a));
  // A map keeps the last value set for a key, so filling it from the oldest to the newest leaves
  // the newest run. With A2, B1, A1 as the newest first, A is set to A1 and then to A2, and the
  // filter below keeps A2 and B1.
  const newest = new Map(newestFirst.toReversed().map((run) => [conversationOf(run), run]));
  return newestFirst
    .filter((run) => newest.get(conversationOf(run)) === run)
    .slice(0, LONGEST_LIST);
}

interface Place {
  context: AgentCanvasContext;
  target: CallTarget;
}

export type SavedConversation = ReturnType<typeof readConversation>;

/** Restores a conversation from its saved runs. `run` is the one that was opened. */
export function readConversation(
  turns: readonly AgentRun[],
  run: AgentRun,
  { context, target }: Place,
) {
  const labels = buildAgentToolNodeLabels(context);
  const isActive = isActiveRunStatus(run.status);
  const said = buildConversationMessages(turns, isActive ? run.runId : undefined, labels);
  const common = {
    conversationId: conversationOf(run),
    error: undefined,
    turnError: undefined,
    isRunning: isActive,
    stoppedRunId: run.status === 'cancelled' ? run.runId : undefined,
    unsentTurn: undefined,
  };
  // A run that is over gets no cards or tasks, and no run to follow. With 4 messages the next
  // order number is 4.
  if (!isActive) {
    const finished = { toolCards: [], tasks: [], reasoningText: '', run: undefined };
    const error = failureOf(run);
    return {
      ...common,
      ...finished,
      error,
      turnError: error,
      messages: said,
      nextOrder: said.length,
    };
  }
  const replay = replayRunEvents(run, labels);
  // The replay counts from the start of the run, so its cards are moved behind the messages. With
  // 3 messages, a card of order 2 gets 5.
  const toolCards = replay.toolCards.map((card) => ({
    ...card,
    order: said.length + card.order,
    runId: run.runId,
  }));
  // Events are numbered like the cards: with 3 messages, the event at index 2 gets 5. The
  // comparison is strict, so a card with that same number doesn't count as coming before the
  // event.
  const messages = run.events.reduce((told, event, index) => {
    const order = said.length + index;
    const newestCard = toolCards.findLast((card) => card.order < order);
    return followAnswer(told, event, { order, newestCard });
  }, said);
  // The next order number skips one place for each event, so new items can't collide with replayed
  // cards. A run saved without a permission mode falls back to asking.
  return {
    ...common,
    messages,
    toolCards,
    tasks: replay.tasks,
    reasoningText: replay.reasoningText,
    run: { runId: run.runId, target, toolPermissionMode: run.toolPermissionMode ?? 'request' },
    nextOrder: said.length + run.events.length,
  };
}

/** The error that the run ended with. Without it, a question would stand there unanswered. */
function failureOf({ events }: AgentRun) {
  // An error counts only as the very last event. A run without events has none.
  const end = events.at(-1);
  return end?.type === 'run_error' ? end.error : undefined;
}

/**
 * The ids of the nodes that the assistant has created, by the names that it gave them. The latest use of
 * a name counts.
 */
export function collectClientRefMap(turns: readonly AgentRun[]) {
  // The runs are put in order before their events are joined, because the last entry for a name
  // wins below. Failed results add nothing, and neither do blank names or ids.
  const created = inOrder(turns)
    .flatMap(({ events }) => events)
    .filter((event) => event.type === 'tool_result')
    .flatMap(({ result }) =>
      result?.ok === false ? [] : Object.entries(result?.createdNodeIds ?? {}),
    )
    .filter(([clientRef, nodeId]) => clientRef.trim() && String(nodeId).trim());
  return Object.fromEntries(created);
}

type CallEvent = Extract<AgentRunEvent, { type: 'tool_call' }>;
const callsOf = ({ events }: AgentRun) =>
  events.filter((event): event is CallEvent => event.type === 'tool_call');

/**
 * Goes by the recorded calls and keeps their order, so a pending id without a call event yields
 * nothing.
 */
export function pendingToolCallsOfRun(run: AgentRun) {
  const pending = new Set(run.pendingToolCallIds);
  return callsOf(run)
    .filter(({ toolCallId }) => pending.has(toolCallId))
    .map(normalizeToolCall);
}

/**
 * A call counts as answered as soon as it is no longer pending, even if the events hold no result
 * for it.
 */
export function answeredToolCallsOfRun(run: AgentRun) {
  const pending = new Set(run.pendingToolCallIds);
  return callsOf(run)
    .map(({ toolCallId }) => toolCallId)
    .filter((id) => !pending.has(id));
}

/** The answered calls with their results. */
export function settledToolCallsOfRun(run: AgentRun) {
  // When a call has several results, the last one counts. Calls without a result are left out
  // below.
  const results = new Map(
    run.events.flatMap((event) =>
      event.type === 'tool_result' ? [[event.toolCallId, event.result] as const] : [],
    ),
  );
  return callsOf(run).flatMap((call) => {
    const result = results.get(call.toolCallId);
    return result ? [[normalizeToolCall(call), result] as const] : [];
  });
}
