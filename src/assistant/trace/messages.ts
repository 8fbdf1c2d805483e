import type { AgentToolNodeLabels } from '../../../shared/agent/agent-node-labels.ts';
import type {
  AgentModelOptions,
  AgentRun,
  AgentRunAttachment,
  AgentRunEvent,
  AgentRunSummary,
  ConversationEntry,
  TranscriptEntry,
} from '../../../shared/agent/run.ts';
import { textOf } from '../../../shared/fields.ts';
import { type RunTrace, replayRunEvents } from './replay.ts';
import type { ToolCard } from './tool-cards.ts';

/** A message in the conversation. */
export interface AgentChatMessage
  extends Pick<AgentModelOptions, 'dazoRedaring' | 'modelName' | 'toolPermissionMode'> {
  id: string;
  /** The run that the message has started, or that has answered with it. */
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

/** The messages after an event of a run, which may continue the assistant's answer. */
export function followAnswer(
  messages: Messages,
  event: AgentRunEvent,
  { order, newestCard }: { order: number; newestCard: Pick<ToolCard, 'order'> | undefined },
): Messages {
  const last = messages.at(-1);
  // What is said after a step stands below its card, where the person reads.
  const isOpen = last?.role === 'assistant' && last.order > (newestCard?.order ?? -1);
  if (event.type === 'assistant_delta') {
    const { delta } = event;
    if (isOpen) return messages.with(-1, { ...last, text: last.text + delta, isStreaming: true });
    const message = { ...blankMessage('assistant', order), text: delta, isStreaming: true };
    return [...finishMessages(messages), message];
  }
  const isNewStep = event.type === 'model_request_started' || event.type === 'tool_result';
  return isNewStep && isOpen && last.isStreaming && !last.text.endsWith('\n\n')
    ? messages.with(-1, { ...last, text: `${last.text}\n\n` })
    : messages;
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

export function runToChatMessages(
  run: AgentRun,
  { withHistory = true, withAnswer = true } = {},
): Messages {
  const startedAt = run.createdAt || run.updatedAt;
  const history: (ConversationEntry & Partial<TranscriptEntry & { runId: string }>)[] = withHistory
    ? (run.conversationHistory ?? [])
    : [];
  const said = (run.transcript ?? [])
    .filter(({ role }) => withAnswer || role === 'user')
    .map((entry) => ({ ...entry, runId: run.runId }));
  return [...history, ...said]
    .filter(({ role }) => role === 'user' || role === 'assistant')
    .map(({ role, content, attachments, timestamp, runId }, order) => ({
      ...blankMessage(role, order),
      ...(runId && { runId }),
      text: typeof content === 'string' ? content : '',
      attachments: Array.isArray(attachments) ? attachments : [],
      timestamp: timestamp || startedAt,
    }));
}

/** Adds the run's steps to its answer, or to an empty message when there was no answer. */
export function attachRunTrace(
  messages: Messages,
  run: AgentRun,
  labels: AgentToolNodeLabels = new Map(),
): Messages {
  const { reasoningText, tasks, toolCards } = replayRunEvents(run, labels);
  if (!reasoningText && tasks.length === 0 && toolCards.length === 0) return messages;
  const trace = { reasoningText, tasks, toolCards };
  const hasAnswered = run.transcript?.some(({ role }) => role === 'assistant');
  const answer = hasAnswered ? messages.findLastIndex(({ role }) => role === 'assistant') : -1;
  if (answer >= 0) return messages.with(answer, { ...messages[answer]!, trace });
  const order = Math.max(-1, ...messages.map((message) => message.order)) + 1;
  return [
    ...messages,
    {
      ...blankMessage('assistant', order),
      id: `trace:${run.runId}`,
      timestamp: run.updatedAt || run.createdAt,
      trace,
    },
  ];
}

const startOf = ({ createdAt, updatedAt }: AgentRunSummary) =>
  Date.parse(createdAt || updatedAt) || 0;

/** The runs without duplicates, the oldest first. */
export const inOrder = (runs: readonly AgentRun[]) =>
  [...new Map(runs.filter(({ runId }) => runId).map((run) => [run.runId, run])).values()].sort(
    (a, b) => startOf(a) - startOf(b),
  );

/** The messages of a saved conversation, without the steps and words of the active run. */
export function buildConversationMessages(
  runs: readonly AgentRun[],
  activeRunId?: string,
  labels: AgentToolNodeLabels = new Map(),
): Messages {
  const turns = inOrder(runs);
  // The first run may contain older messages. With several runs, those are in the runs themselves.
  const withHistory = turns.length === 1;
  return turns
    .flatMap((run) => {
      const isActive = run.runId === activeRunId;
      const messages = runToChatMessages(run, { withHistory, withAnswer: !isActive });
      return isActive ? messages : attachRunTrace(messages, run, labels);
    })
    .map((message, order) => ({ ...message, order }));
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
