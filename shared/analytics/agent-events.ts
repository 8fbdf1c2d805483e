/*
 * Reports what the agent does to the analytics service: runs, model calls, tool calls and ratings.
 * The functions translate their arguments into `$ai_` properties and hand them to
 * `captureAiEvent`, which adds those properties without sanitizing them. Messages, inputs, outputs
 * and error texts must therefore be sanitized or redacted here. The run's id is sent as the trace
 * id throughout, which ties the events of a run together, and the chat's id as the session.
 */
import { uuidv7 } from '../uuidv7.ts';
import { captureAiEvent, capturePosthogEvent, type EventContext } from './capture.ts';
import { toId } from './identity.ts';
import { redactSensitiveText, toText } from './redact.ts';
import { sanitizeAiContent } from './sanitize.ts';

const LONGEST_NAME = 80;
const LONGEST_ERROR = 256;

interface AgentRun {
  userId?: string;
  chatId?: string;
  runId?: string;
}

interface AgentStep extends AgentRun {
  output?: unknown;
  isError?: boolean;
  latencyMs?: number;
  /**
   * A new id is made if this is missing or empty.
   */
  spanId?: string;
}

/** Records one call of the chat model. */
export function observeAgentGeneration({
  model,
  messages,
  error,
  ...step
}: AgentStep & { model?: string; messages?: unknown; error?: unknown }) {
  const { output, isError = false, spanId } = step;
  // An error without a message, such as a thrown string, is reported as its own text. It is sent
  // only if `isError` is set, and redacted before it is cut, since a secret cut in half might no
  // longer match its pattern.
  const reason = (error as Partial<Error> | undefined)?.message || error;
  return captureAiEvent(
    '$ai_generation',
    {
      ...idsOf(step),
      $ai_span_id: spanId || uuidv7(),
      $ai_span_name: 'managed-chat',
      $ai_model: toText(model),
      $ai_provider: 'litellm',
      $ai_input: sanitizeAiContent(messages),
      $ai_output_choices: sanitizeAiContent(output),
      $ai_is_error: Boolean(isError),
      ...(isError && { $ai_error: redactSensitiveText(reason).slice(0, LONGEST_ERROR) }),
      ...latencyOf(step),
    },
    { ...contextOf(step), model },
  );
}

/** Records the start of a run, to which the run's other events refer. */
export const observeAgentTrace = ({ name, ...run }: AgentRun & { name?: string }) =>
  captureAiEvent(
    '$ai_trace',
    { ...idsOf(run), $ai_span_name: toText(name).slice(0, LONGEST_NAME) || 'agent-run' },
    contextOf(run),
  );

/** Records one tool call with its input and output. */
export function observeAgentSpan({
  name,
  input,
  ...step
}: AgentStep & { name?: string; input?: unknown }) {
  // The run's id also serves as the parent, which puts the tool call directly beneath the run.
  const { output, isError = false, spanId } = step;
  return captureAiEvent(
    '$ai_span',
    {
      ...idsOf(step),
      $ai_parent_id: toText(step.runId),
      $ai_span_id: spanId || uuidv7(),
      $ai_span_name: toText(name).slice(0, LONGEST_NAME) || 'tool',
      $ai_input_state: sanitizeAiContent(input),
      $ai_output_state: sanitizeAiContent(output),
      $ai_is_error: Boolean(isError),
      ...latencyOf(step),
    },
    contextOf(step),
  );
}

/** Records a thumbs up or down for a message. */
export async function trackAgentFeedback(
  given: { rating?: string; message_id?: string; chat_id?: string; run_id?: string },
  extra: EventContext & { chatId?: string; runId?: string } = {},
) {
  // Whatever isn't "down" counts as "up", a missing rating included.
  const rating = given.rating === 'down' ? 'down' : 'up';
  const chat_id = toId(given.chat_id || extra.chatId);
  const run_id = toId(given.run_id || extra.runId);
  const context = { surface: 'agent', ...extra };
  // A failed request resolves to `{ ok: false }` instead of throwing, so the product event below
  // is sent regardless. The result of this first event is dropped.
  await captureAiEvent(
    '$ai_feedback',
    {
      $ai_trace_id: run_id,
      $ai_session_id: chat_id,
      $ai_span_name: 'agent-message',
      $ai_feedback_rating: rating === 'up' ? 1 : 0,
    },
    { feature: 'new-agent', ...context },
  );
  // This event has the message's id, which the one above lacks, and gives the rating as a word
  // instead of 1 or 0.
  return capturePosthogEvent(
    'product.agent_feedback',
    { rating, message_id: toId(given.message_id), chat_id, run_id },
    context,
  );
}

const idsOf = ({ runId, chatId }: AgentRun) => ({
  $ai_trace_id: toText(runId),
  $ai_session_id: toText(chatId),
});

const contextOf = ({ userId }: AgentRun) => ({ surface: 'agent', userId, feature: 'new-agent' });

/**
 * Converts to seconds, so 1500 becomes 1.5. Without a finite number this is `false`, which adds no
 * property when spread.
 */
const latencyOf = ({ latencyMs }: AgentStep) =>
  Number.isFinite(latencyMs) && { $ai_latency: latencyMs! / 1000 };
