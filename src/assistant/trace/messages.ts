import type { AgentToolNodeLabels } from '../../../shared/agent/agent-node-labels.ts';
import {
  type AgentModelOptions,
  type AgentRun,
  type AgentRunAttachment,
  type AgentRunEvent,
  type AgentRunSummary,
  type ConversationEntry,
  isActiveRunStatus,
  type TranscriptEntry,
} from '../../../shared/agent/run.ts';
import { textOf } from '../../../shared/fields.ts';
import { type RunTrace, replayRunEvents } from './replay.ts';
import type { ToolCard } from './tool-cards.ts';

/** A message in the conversation. */
export interface AgentChatMessage
  extends Pick<AgentModelOptions, 'dazoRedaring' | 'modelName' | 'toolPermissionMode'> {
  id: string;
  /** The run that the message has started. */
  runId?: string;
  role: 'user' | 'assistant';
  /** Its place among the messages and tool cards. */
  order: number;
  text: string;
  attachments: readonly AgentRunAttachment[];
  timestamp: string;
  /** Whether the rest of the text is still to come. */
  isStreaming?: boolean;
  trace?: RunTrace;
}

type Messages = readonly AgentChatMessage[];
type Placed = Pick<ToolCard, 'order'>;

/** The messages after an event of a run, which may continue the assistant's answer. */
export function followAnswer(
  messages: Messages,
  event: AgentRunEvent,
  { order, newestCard }: { order: number; newestCard: Placed | undefined },
): Messages {
  const last = findOpenAnswer(messages, newestCard);
  if (event.type === 'assistant_delta') {
    const { delta } = event;
    if (last) return messages.with(-1, { ...last, text: last.text + delta, isStreaming: true });
    const message = { ...blankMessage('assistant', order), text: delta, isStreaming: true };
    return [...finishMessages(messages), { ...message, timestamp: event.createdAt }];
  }
  const isNewStep = event.type === 'model_request_started' || event.type === 'tool_result';
  return isNewStep && last?.isStreaming && !last.text.endsWith('\n\n')
    ? messages.with(-1, { ...last, text: `${last.text}\n\n` })
    : messages;
}

/** The answer that goes on. What is said after a step stands below its card, where the person reads. */
function findOpenAnswer(messages: Messages, newestCard: Placed | undefined) {
  const last = messages.at(-1);
  return last?.role === 'assistant' && last.order > (newestCard?.order ?? -1) ? last : undefined;
}

export const blankMessage = (role: AgentChatMessage['role'], order: number): AgentChatMessage => ({
  id: crypto.randomUUID(),
  role,
  order,
  text: '',
  attachments: [],
  timestamp: new Date().toISOString(),
});

export const finishMessages = (messages: Messages): Messages =>
  messages.some(({ isStreaming }) => isStreaming)
    ? messages.map((message) =>
        message.isStreaming ? { ...message, isStreaming: false } : message,
      )
    : messages;

/** What the person has said in a run, after the older messages that the run may contain. */
function runToChatMessages(
  run: AgentRun,
  { withHistory, start }: { withHistory: boolean; start: number },
): Messages {
  const startedAt = run.createdAt || run.updatedAt;
  const history: (ConversationEntry & Partial<TranscriptEntry & { runId: string }>)[] = withHistory
    ? (run.conversationHistory ?? [])
    : [];
  const said = (run.transcript ?? [])
    .filter(({ role }) => role === 'user')
    .map((entry) => ({ ...entry, runId: run.runId }));
  return [...history, ...said]
    .filter(({ role }) => role === 'user' || role === 'assistant')
    .map(({ role, content, attachments, timestamp, runId }, index) => ({
      ...blankMessage(role, start + index),
      ...(runId && { runId }),
      text: typeof content === 'string' ? content : '',
      attachments: Array.isArray(attachments) ? attachments : [],
      timestamp: timestamp || startedAt,
    }));
}

/** The events of a run with the assistant's words, which only the transcript of a finished run contains. */
function eventsWithWords({ runId, status, events, transcript }: AgentRun) {
  if (isActiveRunStatus(status)) return events;
  const words = Map.groupBy(
    (transcript ?? []).filter(({ role }) => role === 'assistant'),
    ({ timestamp }) => events.findIndex(({ createdAt }) => createdAt >= timestamp),
  );
  const saidBefore = (index: number) =>
    (words.get(index) ?? []).map(({ content, timestamp }): AgentRunEvent => {
      const stamp = { runId, eventId: '', createdAt: timestamp };
      return { type: 'assistant_delta', delta: content, ...stamp };
    });
  return [...events.flatMap((event, index) => [...saidBefore(index), event]), ...saidBefore(-1)];
}

/** Adds the progress and the thoughts of a finished run below all that it has said and done. */
function attachRunTrace(
  messages: Messages,
  run: AgentRun,
  { trace, order, newestCard }: { trace: RunTrace; order: number; newestCard: Placed | undefined },
): Messages {
  if (!trace.reasoningText && trace.tasks.length === 0) return messages;
  const last = findOpenAnswer(messages, newestCard);
  if (last) return messages.with(-1, { ...last, trace });
  const id = `trace:${run.runId}`;
  const timestamp = run.updatedAt || run.createdAt;
  return [...messages, { ...blankMessage('assistant', order), id, timestamp, trace }];
}

const startOf = ({ createdAt, updatedAt }: AgentRunSummary) =>
  Date.parse(createdAt || updatedAt) || 0;

/** The runs without duplicates, the oldest first. */
export const inOrder = (runs: readonly AgentRun[]) =>
  [...new Map(runs.filter(({ runId }) => runId).map((run) => [run.runId, run])).values()].sort(
    (a, b) => startOf(a) - startOf(b),
  );

/**
 * What was said and done in saved runs, in that order. Progress and thoughts of a finished run belong to
 * its answer, and those of the active one to the whole conversation.
 */
export function buildConversationItems(
  runs: readonly AgentRun[],
  activeRunId?: string,
  labels: AgentToolNodeLabels = new Map(),
) {
  const turns = inOrder(runs);
  // The first run may contain older messages. With several runs, those are in the runs themselves.
  const withHistory = turns.length === 1;
  const messages: AgentChatMessage[] = [];
  const toolCards: ToolCard[] = [];
  let active: RunTrace = { tasks: [], reasoningText: '' };
  let nextOrder = 0;
  for (const run of turns) {
    const asked = runToChatMessages(run, { withHistory, start: nextOrder });
    const start = nextOrder + asked.length;
    const events = eventsWithWords(run);
    const { toolCards: steps, ...trace } = replayRunEvents({ ...run, events }, labels);
    const cards = steps.map((card) => ({ ...card, order: start + card.order }));
    const said = events.reduce((told, event, index) => {
      const order = start + index;
      const newestCard = cards.findLast((card) => card.order < order);
      return followAnswer(told, event, { order, newestCard });
    }, asked);
    const order = start + events.length;
    nextOrder = order + 1;
    toolCards.push(...cards);
    if (run.runId === activeRunId) {
      messages.push(...said);
      active = trace;
    } else {
      const newestCard = cards.at(-1);
      messages.push(...attachRunTrace(finishMessages(said), run, { trace, order, newestCard }));
    }
  }
  return { messages, toolCards, nextOrder, ...active };
}

type Titled = AgentRunSummary & Partial<Pick<AgentRun, 'conversationHistory' | 'transcript'>>;

export function getSavedConversationTitle(run: Titled) {
  const firstWords = (entries: readonly ConversationEntry[] = []) =>
    textOf(entries.find(({ role }) => role === 'user')?.content);
  return (
    textOf(run.title) ||
    firstWords(run.conversationHistory) ||
    firstWords(run.transcript) ||
    textOf(run.firstUserMessage) ||
    textOf(run.message) ||
    'Saved conversation'
  );
}

const ATTACHMENT_FIELDS = [
  'id',
  'nodeId',
  'kind',
  'name',
  'mediaType',
  'description',
  'variantIndex',
  'variantCount',
  'previewUrl',
  'previewUrls',
  'previewKind',
  'imageUrls',
  'videoUrl',
  'audioUrl',
] as const;

/** The fields of an attachment that the backend needs. */
export const toRunAttachments = (
  attachments: readonly AgentRunAttachment[] = [],
): AgentRunAttachment[] =>
  attachments.map((attachment) =>
    Object.fromEntries(
      ATTACHMENT_FIELDS.filter((field) => attachment[field] !== undefined).map((field) => [
        field,
        attachment[field],
      ]),
    ),
  );
