/*
 * Checks the body of a chat request and throws a 400 refusal at the first broken rule; a request
 * that passes returns nothing. Messages are checked in order, because each tool result must follow
 * the assistant message that made the call. The ids of unanswered calls are carried from one
 * message to the next for this. Tools and reasoning effort are checked only if they are given.
 */
import { isObject } from '../../shared/fields.ts';
import { parseJson } from '../../shared/parse-json.ts';
import { type Fields, Refusal } from '../http/call.ts';
import type { Message } from './messages.ts';

const ROLES = ['system', 'developer', 'user', 'assistant', 'tool'];
const REASONING_EFFORTS = ['none', 'minimal', 'low', 'medium', 'high', 'xhigh', 'max'];
const TOOL_NAME = /^[\w-]{1,64}$/;

/**
 * Refuses requests that the models behind the real gateway refuse, so that such mistakes are found
 * here.
 */
export function checkChatRequest({ messages, tools, tool_choice, reasoning_effort }: Fields) {
  if (!Array.isArray(messages) || !messages.length) refuse('messages is required');
  checkMessages(messages as Message[]);
  if (tools !== undefined) checkTools(tools, tool_choice);
  if (reasoning_effort !== undefined && !REASONING_EFFORTS.includes(String(reasoning_effort))) {
    refuse(`Unsupported value: 'reasoning_effort' does not support '${reasoning_effort}'`);
  }
}

/**
 * Always throws, so the lines after a call of it can rely on the rule that was checked.
 */
function refuse(message: string): never {
  throw new Refusal(400, message);
}

function checkMessages(messages: readonly Message[]) {
  /** The ids of the tool calls that still need a result message. */
  let open = new Set<string | undefined>();
  for (const [index, message] of messages.entries()) {
    const at = `messages[${index}]`;
    if (!ROLES.includes(message.role)) refuse(`Invalid value for ${at}.role: ${message.role}`);
    if (message.role === 'tool') {
      // `delete` is false for an id that isn't open, which refuses a result without a call as well
      // as a second result for the same call. Results for several calls may come in any order.
      if (!open.delete(message.tool_call_id)) {
        refuse(`${at}: a tool message must answer one of the preceding tool_calls`);
      }
      continue;
    }
    // Every call must be answered before another kind of message follows. After calls `a` and `b`,
    // a result for `a` and then a user message is refused with `b` named.
    if (open.size) refuse(`${at}: no tool message answers ${[...open].join(', ')}`);
    open = openCalls(message, at);
    checkContent(message, at);
  }
  // The check in the loop runs only when another message follows, so calls left open at the end of
  // the list are caught here.
  if (open.size) refuse(`No tool message answers ${[...open].join(', ')}`);
}

function openCalls({ tool_calls: calls = [] }: Message, at: string) {
  for (const { function: called } of calls) {
    if (!isObject(parseJson(called.arguments))) {
      refuse(`${at}: the arguments of ${called.name} are not a JSON object`);
    }
  }
  const ids = new Set(calls.map(({ id }) => id));
  // The set drops duplicates: ids `a`, `b`, `a` leave two for three calls. Without this check, one
  // result would settle both calls named `a`.
  if (ids.size < calls.length) refuse(`${at}: two tool_calls have the same id`);
  return ids;
}

function checkContent({ role, content, tool_calls }: Message, at: string) {
  // Only an assistant message with at least one tool call may go without content. An empty string
  // still counts as content.
  if (Array.isArray(content)) for (const part of content as Fields[]) checkPart(part, at);
  else if (typeof content !== 'string' && !(role === 'assistant' && tool_calls?.length)) {
    refuse(`Invalid type for ${at}.content`);
  }
}

function checkPart(part: Fields, at: string) {
  // A part keeps its value in a field named after its type, as in `{ type: 'text', text: 'Hello'
  // }`.
  const value = part[String(part.type)];
  const isKnown = ['text', 'image_url', 'file', 'input_audio'].includes(String(part.type));
  if (!isKnown || value === undefined) refuse(`${at}: invalid content part ${part.type}`);
  if (part.type === 'image_url' && !/^(https?:|data:image\/)/.test(String((value as Fields).url))) {
    refuse(`${at}: image_url is neither an address nor a data URL of a picture`);
  }
}

function checkTools(tools: unknown, choice: unknown) {
  if (!Array.isArray(tools) || !tools.length) refuse('tools must not be empty');
  const names = (tools as { function?: Fields }[]).map(({ function: tool = {} }) => {
    if (!TOOL_NAME.test(String(tool.name))) refuse(`Invalid tool name ${tool.name}`);
    // Missing parameters, or parameters without a type, count as an object.
    const { type = 'object' } = (tool.parameters ?? {}) as Fields;
    if (type !== 'object') refuse(`The parameters of ${tool.name} must be of type object`);
    return tool.name;
  });
  const chosen = isObject(choice) ? (choice.function as Fields | undefined)?.name : undefined;
  // Only a choice in object form names a tool, so other forms pass unchecked. An object that names
  // no tool is refused.
  if (isObject(choice) && !names.includes(chosen)) refuse(`tool_choice ${chosen} is not in tools`);
}
