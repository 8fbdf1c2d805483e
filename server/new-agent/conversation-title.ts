/*
 * Names a conversation, either by asking a model or by shortening the first message. The model's
 * answer is cleaned first, and if nothing usable remains, the shortened message takes its place.
 * Errors of the model call are passed on, so a caller that wants the shortened message then has to
 * ask for it itself.
 */
import type { AgentRunAttachment } from '../../shared/agent/run.ts';
import { cutText } from '../../shared/cut-text.ts';
import { textOf } from '../../shared/fields.ts';
import {
  createManagedAgentModel,
  type ManagedModelOptions,
  reportedAnswer,
} from './model/index.ts';

export const CONVERSATION_TITLE_MODEL = 'xiaomi/mimo-v2.5';
const LONGEST_TITLE = 60;
/** A title is cut at the last space only if at least this many characters remain. */
const SHORTEST_CUT = 24;
const LONGEST_SOURCE = 400;
const TIME_LIMIT_MS = 12_000;
const NAMED_ATTACHMENTS = 3;

/** The text from which a title is made: the first message, or else the names of its attachments. */
export function conversationTitleSource(
  message: unknown,
  attachments: readonly AgentRunAttachment[] = [],
) {
  // Blank names are dropped before counting, so they don't use up one of the three places.
  const names = attachments.map(({ name }) => textOf(name)).filter(Boolean);
  const attached = names.slice(0, NAMED_ATTACHMENTS).join(', ');
  return textOf(message) || (attached && `Attachments: ${attached}`);
}

const compact = (text: string) => text.replace(/\s+/g, ' ').trim();

export function fallbackConversationTitle(message: unknown) {
  const text = compact(textOf(message));
  if (text.length <= LONGEST_TITLE) return text || 'New conversation';
  const beginning = cutText(text, LONGEST_TITLE);
  const lastBlank = beginning.lastIndexOf(' ');
  // Without a space `lastBlank` is -1, which is also below the minimum, so the whole beginning is
  // kept.
  return beginning.slice(0, lastBlank < SHORTEST_CUT ? undefined : lastBlank).trim();
}

export function sanitizeGeneratedTitle(answer: string, message: unknown) {
  // Models may add an explanation on further lines; the first line alone counts.
  const [line = ''] = answer.trim().split(/\r?\n/, 1);
  // Quotes go before the closing punctuation, since in `"Paper boat."` the full stop is at the end
  // only once the quote is gone.
  const title = compact(line.replace(/^["'`]+|["'`]+$/g, ''))
    .replace(/[.!?]+$/, '')
    .trim();
  // A title that is too long is not cut but replaced by the fallback.
  return title && title.length <= LONGEST_TITLE ? title : fallbackConversationTitle(message);
}

/** Asks the chat model for a title of a few words. Throws when the model can't be reached. */
export async function generateConversationTitle({
  message,
  modelOptions = {},
}: {
  message: string;
  modelOptions?: ManagedModelOptions;
}) {
  const source = textOf(message);
  if (!source) return fallbackConversationTitle(source);
  // The same ID serves as the generation ID and as the run ID of the report below.
  const { chatId, generationId = `title-${Date.now()}` } = modelOptions;
  // The fixed fields follow the spread, so they win over what the caller's options say.
  const { model, userId, metadata, headers } = await createManagedAgentModel({
    ...modelOptions,
    modelName: CONVERSATION_TITLE_MODEL,
    captureAgentData: false,
    chatId,
    generationId,
  });

  const prompt = [
    'Name this chat thread in 3 to 6 words, based on the first user message.',
    'Return only the title: no quotes, no trailing punctuation, no explanation.',
    '',
    `First message:\n${cutText(source, LONGEST_SOURCE)}`,
  ].join('\n');
  const messages = [{ role: 'user', content: prompt } as const];
  const call = { userId, chatId, runId: generationId, model: CONVERSATION_TITLE_MODEL, messages };
  // The time limit covers the answer, not the preparation of the model above.
  const answer = await reportedAnswer(call, () =>
    model.answer({
      messages,
      maxTokens: 24,
      signal: AbortSignal.timeout(TIME_LIMIT_MS),
      body: { user: userId, metadata: { ...metadata, feature: 'conversation-title' } },
      headers: { ...headers, 'x-morlavex-user-id': userId },
    }),
  );
  return sanitizeGeneratedTitle(answer, source);
}
