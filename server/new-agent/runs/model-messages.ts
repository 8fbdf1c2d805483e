/*
 * Turns a run record into the list of messages that the model receives for its next step. The list
 * is built anew each time from the record: the cleaned conversation, the current user message,
 * then one assistant message with the answered tool calls and one tool message with their results.
 * Notes about settled generations, a reminder or a closing word follow at the end, where they are
 * the latest thing the model reads. The attachment parts are kept on the live run, so later steps
 * reuse them.
 */
import { isDeepStrictEqual } from 'node:util';
import type {
  AgentRunEvent,
  AgentToolCall,
  AgentToolResult,
  ConversationEntry,
} from '../../../shared/agent/run.ts';
import type { ModelMessage, UserPart } from '../model-parts.ts';
import type { AgentRunRecord } from '../store/run-record.ts';
import { buildAttachmentModelParts } from './attachment-parts.ts';
import { describeAttachment } from './attachment-words.ts';
import { sanitizeConversationHistory } from './conversation-history.ts';
import { compactGenerationEvidence } from './generation-waits.ts';
import { liveRunOf } from './live-run.ts';
import { isGenerationForgotten } from './queue-reminder.ts';

const QUEUE_COMPLETION_NUDGE_TEXT =
  'You created or updated generation-ready Image/Video nodes this run, and the user asked for content, not only node setup. Call queueNodes on those nodes now, or state the concrete reason you cannot queue them.';
const NUDGE: ModelMessage = { role: 'user', content: QUEUE_COMPLETION_NUDGE_TEXT };
const LAST_WORD: ModelMessage = {
  role: 'user',
  content:
    'This turn has reached its limit of steps, so no tool can be called any more. Tell the user what is done and what is still missing, and that they can ask you to go on.',
};

/**
 * The messages for the next step: the conversation, the new message, and all tool calls and results
 * since.
 */
export async function buildModelMessages(
  run: AgentRunRecord,
  { isLastWord = false } = {},
): Promise<ModelMessage[]> {
  // Calls without a result are left out here, which is what lets `exchangeOf` look up each result
  // with `!`.
  const calls = answeredCalls(run);
  // Having been reminded once is not enough: as soon as the node has been queued,
  // `isGenerationForgotten` turns false and the nudge disappears from later requests. The last
  // word excludes it, because it says that no tool can be called while the nudge demands a tool
  // call.
  const isReminderDue =
    liveRunOf(run).wasRemindedToQueue && isGenerationForgotten(run) && !isLastWord;
  const settled = run.events.filter((event) => event.type === 'generation_observed');
  return [
    ...earlierMessages(run),
    { role: 'user', content: await currentMessage(run) },
    ...(calls.length ? exchangeOf(calls, run.toolResults) : []),
    ...(settled.length ? [tellOfGenerations(settled)] : []),
    ...(isReminderDue ? [NUDGE] : []),
    ...(isLastWord ? [LAST_WORD] : []),
  ];
}

function earlierMessages({ conversationHistory, message, attachments }: AgentRunRecord) {
  const history = sanitizeConversationHistory(conversationHistory);
  const last = history.at(-1);
  // The history may already end with the message that is being sent, which would then reach the
  // model twice. A last entry 'Draw a boat ' equals the message 'Draw a boat' after trimming and
  // is dropped, but only if the attachments are the same too. An entry without attachments counts
  // as having an empty list.
  const isSentAgain =
    last?.role === 'user' &&
    last.content.trim() === message.trim() &&
    isDeepStrictEqual(last.attachments ?? [], attachments);
  // An entry with neither text nor attachments ends up as an empty string and is removed by the
  // filter.
  return (isSentAgain ? history.slice(0, -1) : history)
    .map(withAttachmentText)
    .filter(({ content }) => content);
}

/**
 * Attachments of earlier messages are only described in words; those of the current message go
 * through `currentMessage` as parts. Blank texts are removed before joining, so an entry with
 * attachments alone does not start with an empty paragraph.
 */
const withAttachmentText = ({ role, content, attachments = [] }: ConversationEntry) => ({
  role,
  content: [content, ...attachments.map((one) => describeAttachment(one))]
    .filter((text) => text.trim())
    .join('\n\n'),
});

async function currentMessage(run: AgentRunRecord): Promise<string | UserPart[]> {
  const { message, effectiveMessage, attachments, canvasContext } = run;
  const text =
    effectiveMessage && effectiveMessage !== message
      ? `${message}\n\nResolved active task: ${effectiveMessage}`
      : message;
  const live = liveRunOf(run);
  // Stores the promise and not its outcome, so a second call that comes before the parts are ready
  // waits for the same work.
  live.attachmentParts ??= buildAttachmentModelParts(attachments, canvasContext);
  const shown = await live.attachmentParts;
  // Repeats to the model what the user was told had been left out, so that both know the same
  // limits.
  const leftOut = (live.leftOut ?? []).map(
    (sentence): UserPart => ({
      type: 'text',
      text: `The user was told: ${sentence}`,
    }),
  );
  if (!shown.length && !leftOut.length) return text;
  // With parts present, an empty message is replaced by a short instruction, so the text part is
  // not empty.
  return [{ type: 'text', text: text || 'Use the attached canvas items.' }, ...shown, ...leftOut];
}

/** The tool calls of all steps with their results. */
const exchangeOf = (
  calls: readonly AgentToolCall[],
  results: ReadonlyMap<string, AgentToolResult>,
): ModelMessage[] => [
  {
    role: 'assistant',
    content: calls.map(({ toolCallId, toolName, input }) => ({
      type: 'tool-call',
      toolCallId,
      toolName,
      input,
    })),
  },
  {
    role: 'tool',
    content: calls.map(({ toolCallId, toolName }) => ({
      type: 'tool-result',
      toolCallId,
      toolName,
      output: { type: 'json', value: compactToolResult(results.get(toolCallId)!) },
    })),
  },
];

/**
 * Keyed by call id, so a call that occurs twice in the events is sent once, at the place of its
 * first occurrence.
 */
function answeredCalls({ events, toolResults }: AgentRunRecord) {
  const calls = new Map<string, AgentToolCall>();
  for (const event of events) {
    if (event.type === 'tool_call' && toolResults.has(event.toolCallId)) {
      calls.set(event.toolCallId, event);
    }
  }
  return [...calls.values()];
}

const tellOfGenerations = (
  settled: Extract<AgentRunEvent, { type: 'generation_observed' }>[],
): ModelMessage => ({
  role: 'user',
  content: `Accepted generation attempts have now settled. Use these actual outcomes to inspect or explain the results; do not treat the earlier queue receipt as completion:\n${JSON.stringify(settled.map(compactGenerationEvidence))}`,
});

/** The parts of a result that the model needs. */
const compactToolResult = (result: AgentToolResult) => ({
  ok: result.ok,
  toolName: result.toolName,
  analysis: result.analysis,
  model: result.model,
  summary: result.summary,
  queueRunId: result.queueRunId,
  createdNodeIds: result.createdNodeIds ?? {},
  queuedNodeIds: result.queuedNodeIds ?? [],
  skippedNodeIds: result.skippedNodeIds ?? [],
  images: result.images ?? [],
  warnings: result.warnings ?? [],
  appliedNodeControls: result.appliedNodeControls ?? [],
  error: result.error,
  suggestions: result.suggestions,
  loadedSkill: result.loadedSkill,
  loadedSkillIds: result.loadedSkillIds,
  projectState: result.projectState,
  review: result.review,
});
