/*
 * Reads text and the current turn out of a chat's messages. Content can be a text or a list of
 * parts; parts without text become empty lines, and a missing message gives an empty text.
 */
import type { Fields } from '../http/call.ts';

export interface Message {
  role: string;
  content?: unknown;
  tool_calls?: { id?: string; function: { name: string; arguments?: string } }[];
  tool_call_id?: string;
}

export function textOf(message: Message | undefined): string {
  const { content } = message ?? {};
  if (typeof content === 'string') return content;
  if (!Array.isArray(content)) return '';
  return content.map((part: Fields) => (typeof part.text === 'string' ? part.text : '')).join('\n');
}

const isPlainAnswer = ({ role, tool_calls }: Message) =>
  role === 'assistant' && !tool_calls?.length;

/** The messages since the last answer, and the user's latest request. */
export function latestTurn(messages: readonly Message[]) {
  // Without an earlier plain answer the index is -1, so the turn starts at the first message.
  const turn = messages.slice(messages.findLastIndex(isPlainAnswer) + 1);
  const begun = turn.findIndex(({ role }) => role === 'assistant');
  // User messages after the assistant's first tool call don't count as the wish.
  const asked = begun < 0 ? turn : turn.slice(0, begun);
  return { turn, wish: textOf(asked.findLast(({ role }) => role === 'user')) };
}
