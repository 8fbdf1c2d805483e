/*
 * Turns one prepared reply into what a chat client receives, either as server-sent events or as a
 * single object. The stream splits the reply into small deltas up front, sends them in order with
 * pauses and closes with the finish reason, the optional usage and `[DONE]`. Both forms take tool
 * calls, finish reason and usage from the same helpers, so they can't disagree on these. Reasoning
 * is only sent in the stream.
 */
import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import type { Fields } from '../http/call.ts';
import type { Reply } from './conversations/script.ts';

const PAUSE_BETWEEN_WORDS_MS = 12;

/** Sends the reply as an event stream, with the interruption that the reply asks for. */
export async function* streamReply(head: Fields, reply: Reply, withUsage: boolean) {
  const { trouble, pauseMs = PAUSE_BETWEEN_WORDS_MS } = reply;
  // This promise never settles, so not even the opening event is sent.
  if (trouble === 'silence') await new Promise(() => {});
  const deltas = [...deltasOf(reply)];
  const event = (fields: Fields) => `data: ${JSON.stringify({ ...head, ...fields })}\n\n`;
  const step = (delta: Fields, finish_reason: string | null = null) =>
    event({ choices: [{ index: 0, delta, finish_reason }] });

  yield step({ role: 'assistant', content: '' });
  for (const [index, delta] of deltas.entries()) {
    // With five deltas, three are sent before the interruption. A reply needs at least two deltas
    // to get here, because one delta puts the middle at index 1, which the loop doesn't reach.
    if (index === Math.ceil(deltas.length / 2)) {
      if (trouble === 'stall') await new Promise(() => {});
      if (trouble === 'cut') throw new Error('The sandbox was told to break off');
    }
    yield step(delta);
    const pause = typeof pauseMs === 'function' ? pauseMs(index) : pauseMs;
    if (pause && !delta.tool_calls) await wait(pause);
  }
  yield step({}, finishReasonOf(reply));
  if (withUsage) yield event({ choices: [], usage: usageOf(reply) });
  yield 'data: [DONE]\n\n';
}

function* deltasOf(reply: Reply): Generator<Fields> {
  for (const word of words(reply.reasoning)) yield { reasoning_content: word };
  for (const word of words(reply.text)) yield { content: word };
  for (const word of words(reply.refusal)) yield { refusal: word };
  for (const [index, { id, type, function: called }] of callsOf(reply).entries()) {
    // The first piece of a call carries its id and name, and later ones only its index, by which a
    // client joins the arguments. Arguments of 95 characters follow in pieces of 40, 40 and 15.
    // The `s` flag keeps line breaks, which `.` would otherwise skip.
    yield { tool_calls: [{ index, id, type, function: { ...called, arguments: '' } }] };
    for (const part of called.arguments.match(/.{1,40}/gs) ?? []) {
      yield { tool_calls: [{ index, function: { arguments: part } }] };
    }
  }
}

export function wholeReply(head: Fields, reply: Reply) {
  const calls = callsOf(reply);
  const message = {
    role: 'assistant',
    content: reply.text ?? null,
    ...(reply.refusal && { refusal: reply.refusal }),
    ...(calls.length && { tool_calls: calls }),
  };
  const choice = { index: 0, message, finish_reason: finishReasonOf(reply) };
  return { ...head, choices: [choice], usage: usageOf(reply) };
}

const callsOf = (reply: Reply) =>
  (reply.toolCalls ?? []).map(({ name, input, id = `call_${randomUUID()}` }) => ({
    id,
    type: 'function',
    function: { name, arguments: typeof input === 'string' ? input : JSON.stringify(input) },
  }));

const finishReasonOf = ({ toolCalls, finishReason }: Reply) =>
  finishReason ?? (toolCalls?.length ? 'tool_calls' : 'stop');
/**
 * Each word keeps the whitespace after it, so the joined deltas give back the exact text. The
 * filter drops the empty match at the end.
 */
const words = (text = '') => text.match(/\S*\s*/g)?.filter(Boolean) ?? [];

function usageOf(reply: Reply) {
  // Counts a token for every four characters of the reply's JSON, rounded up: 90 characters give
  // 23 tokens and a total of 123.
  const completion_tokens = Math.ceil(JSON.stringify(reply).length / 4);
  return { prompt_tokens: 100, completion_tokens, total_tokens: 100 + completion_tokens };
}
