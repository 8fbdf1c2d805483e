/*
 * Answers chat completions under two paths, and lets a control route queue the replies for later
 * streamed requests. Each request is admitted, checked and given a reply, which is then sent whole
 * or as an event stream. The queue and the conversation player are shared by all requests to these
 * routes, so the order in which requests arrive decides which reply each one gets.
 */
import { randomUUID } from 'node:crypto';
import { Answer, type Area, type Call, type Fields, Refusal } from '../http/call.ts';
import { answerChatRequest } from './assistant.ts';
import { type Callers, describeRefusal } from './callers.ts';
import { streamReply, wholeReply } from './chat-events.ts';
import { checkChatRequest } from './chat-rules.ts';
import { createConversationPlayer } from './conversations/index.ts';
import type { Reply } from './conversations/script.ts';
import { type Message, textOf } from './messages.ts';

/**
 * OpenAI's chat completions, streamed or not. A streamed request gets the next reply of the
 * conversation that its message names (see `conversations/index.ts`). `POST /sandbox/replies` with
 * `{ replies }` (see `conversations/script.ts`) sets the replies for the next streamed requests.
 */
export function chatRoutes(callers: Callers): Area[] {
  const prepared: Reply[] = [];
  const play = createConversationPlayer();

  async function complete(call: Call) {
    const request = await call.json();
    const { model, stream } = request;
    // Admission comes before the rules are checked, so `messages` may still be missing here.
    callers.admit(call, model, textOf((request.messages as Message[] | undefined)?.at(-1)));
    checkChatRequest(request);
    const runId = call.header('x-morlavex-generation-id');
    // A queued reply goes first and leaves the conversation at its current step, since `play`
    // isn't called. Requests that aren't streamed neither use up the queue nor advance a
    // conversation.
    const scripted = stream ? (prepared.shift() ?? play(request, runId)) : undefined;
    const given = scripted ?? answerChatRequest(request);
    // Dropping the calls also changes the finish reason to `stop`, unless the reply sets its own.
    const reply = request.tool_choice === 'none' ? withoutCalls(given) : given;
    // This must come before the answer is created, while an error status and headers can still be
    // sent. The body of `streamReply` doesn't run until its events are read.
    refuseIfAsked(reply);

    // Every chunk of a stream repeats this id and time. `created` is in whole seconds.
    const head = { id: `chatcmpl-${randomUUID()}`, created: Math.floor(Date.now() / 1000), model };
    if (!stream) return wholeReply({ ...head, object: 'chat.completion' }, reply);
    const withUsage = (request.stream_options as Fields | undefined)?.include_usage === true;
    const headers = { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' };
    const chunk = { ...head, object: 'chat.completion.chunk' };
    return new Answer(streamReply(chunk, reply, withUsage), headers);
  }

  const controls: Area = {
    routes: {
      'POST /sandbox/replies': async (call) => {
        const { replies } = await call.json();
        if (!Array.isArray(replies)) throw new Refusal(400, 'replies is a list');
        // New replies join the end of the queue, and the count includes those still waiting: three
        // added to two give 5.
        prepared.push(...replies);
        return { prepared: prepared.length };
      },
    },
  };
  const routes = { 'POST /chat/completions': complete, 'POST /v1/chat/completions': complete };
  return [{ routes, wordRefusal: describeRefusal }, controls];
}

/** What the model says when it may not call a tool. */
const withoutCalls = ({ toolCalls, ...reply }: Reply): Reply =>
  toolCalls ? { text: 'This is how far I came. Ask me to go on.', ...reply } : reply;

/**
 * Only a trouble in object form becomes a refusal. The named ones, such as `stall`, pass through
 * and are played by `streamReply`.
 */
function refuseIfAsked({ trouble }: Reply) {
  if (typeof trouble !== 'object') return;
  const { status, message, type, retryAfter } = trouble;
  const headers: Record<string, string> = retryAfter ? { 'Retry-After': `${retryAfter}` } : {};
  throw new Refusal(status, message, type ? { type } : {}, headers);
}
