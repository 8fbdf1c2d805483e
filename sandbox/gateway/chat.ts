import { randomUUID } from 'node:crypto';
import { setTimeout as wait } from 'node:timers/promises';
import { Answer, type Area, type Call, type Fields, Refusal } from '../http/loopback-server.ts';
import { type Message, type Reply, replyTo, textOf } from './assistant.ts';
import { type Callers, wordRefusal } from './callers.ts';

const PAUSE_BETWEEN_WORDS_MS = 12;

/**
 * OpenAI's chat completions, streamed or whole. `POST /sandbox/replies` with
 * `{ replies: [{ text, reasoning, toolCalls: [{ name, input }] }] }` says what the next streamed
 * requests are answered, one reply each.
 */
export function chatRoutes(callers: Callers): Area[] {
  const prepared: Reply[] = [];

  async function complete(call: Call) {
    const request = await call.json();
    const { model, stream } = request;
    const messages = Array.isArray(request.messages) ? (request.messages as Message[]) : [];
    callers.admit(call, model, textOf(messages.at(-1)));
    if (!messages.length) throw new Refusal(400, 'messages is required');
    const reply = (stream && prepared.shift()) || replyTo(request);
    const head = { id: `chatcmpl-${randomUUID()}`, created: Math.floor(Date.now() / 1000), model };
    if (!stream)
      return { ...head, object: 'chat.completion', ...wholeAnswer(reply), usage: usage(reply) };

    const withUsage = (request.stream_options as Fields | undefined)?.include_usage === true;
    const headers = { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' };
    return new Answer(
      events({ ...head, object: 'chat.completion.chunk' }, reply, withUsage),
      headers,
    );
  }

  const controls: Area = {
    routes: {
      'POST /sandbox/replies': async (call) => {
        const { replies } = await call.json();
        if (!Array.isArray(replies)) throw new Refusal(400, 'replies is a list');
        prepared.push(...replies);
        return { prepared: prepared.length };
      },
    },
  };
  const routes = { 'POST /chat/completions': complete, 'POST /v1/chat/completions': complete };
  return [{ routes, wordRefusal }, controls];
}

async function* events(head: Fields, reply: Reply, withUsage: boolean) {
  const event = (fields: Fields) => `data: ${JSON.stringify({ ...head, ...fields })}\n\n`;
  const step = (delta: Fields, finish_reason: string | null = null) =>
    event({ choices: [{ index: 0, delta, finish_reason }] });

  yield step({ role: 'assistant', content: '' });
  for (const word of words(reply.reasoning)) {
    yield step({ reasoning_content: word });
    await wait(PAUSE_BETWEEN_WORDS_MS);
  }
  for (const word of words(reply.text)) {
    yield step({ content: word });
    await wait(PAUSE_BETWEEN_WORDS_MS);
  }
  for (const [index, { id, type, function: called }] of toolCalls(reply).entries()) {
    yield step({ tool_calls: [{ index, id, type, function: { ...called, arguments: '' } }] });
    for (const part of called.arguments.match(/.{1,40}/gs) ?? []) {
      yield step({ tool_calls: [{ index, function: { arguments: part } }] });
    }
  }
  yield step({}, finishReason(reply));
  if (withUsage) yield event({ choices: [], usage: usage(reply) });
  yield 'data: [DONE]\n\n';
}

function wholeAnswer(reply: Reply) {
  const calls = toolCalls(reply);
  const message = {
    role: 'assistant',
    content: reply.text ?? null,
    ...(calls.length ? { tool_calls: calls } : {}),
  };
  return { choices: [{ index: 0, message, finish_reason: finishReason(reply) }] };
}

const toolCalls = (reply: Reply) =>
  (reply.toolCalls ?? []).map(({ name, input }) => ({
    id: `call_${randomUUID()}`,
    type: 'function',
    // A text goes out as it is, so that a test can send arguments that do not parse.
    function: { name, arguments: typeof input === 'string' ? input : JSON.stringify(input) },
  }));

const finishReason = ({ toolCalls }: Reply) => (toolCalls?.length ? 'tool_calls' : 'stop');
const words = (text = '') => text.match(/\S*\s*/g)?.filter(Boolean) ?? [];

function usage(reply: Reply) {
  const completion_tokens = Math.ceil(JSON.stringify(reply).length / 4);
  return { prompt_tokens: 100, completion_tokens, total_tokens: 100 + completion_tokens };
}
