/*
 * Replies to chat requests by fixed rules, without a language model. A forced tool gets an input
 * built from its schema, a request for JSON gets an improved prompt, and one without tools gets a
 * short text; the first of these checks that matches decides. What remains goes to `nextStep`,
 * which takes one canvas step for each request. Nothing is remembered between requests: progress
 * is read from the tool calls and results of the current turn, so these have to come back with the
 * next request.
 */
import type { Fields } from '../http/call.ts';
import { readSituation } from './conversations/scene.ts';
import type { Reply } from './conversations/script.ts';
import { latestTurn, type Message, textOf } from './messages.ts';

interface Tool {
  function: { name: string; parameters?: Schema };
}
/**
 * The part of JSON Schema that `smallestInput` reads. It nests through `anyOf`, `properties` and
 * `items`.
 */
interface Schema {
  type?: string;
  enum?: unknown[];
  const?: unknown;
  anyOf?: Schema[];
  properties?: Record<string, Schema>;
  required?: string[];
  items?: Schema;
  minItems?: number;
}

/**
 * Answers a chat request. For a picture or a clip it creates the node, connects an attached photo, starts
 * the generation and reports it, one step for each request. Everything else gets a sentence about the sandbox.
 */
export function answerChatRequest(request: Fields): Reply {
  const messages = (request.messages ?? []) as Message[];
  const tools = (request.tools ?? []) as Tool[];
  const forced = forcedTool(request.tool_choice, tools);
  // A forced call is answered before the messages are read. If the choice names a tool that isn't
  // offered, this is undefined and the request is handled like an unforced one.
  if (forced) {
    const input = smallestInput(forced.function.parameters ?? {});
    return { toolCalls: [{ name: forced.function.name, input }] };
  }

  const { turn, wish } = latestTurn(messages);
  if ((request.response_format as Fields | undefined)?.type === 'json_object') {
    return { text: JSON.stringify(improvedPrompt(wish)) };
  }
  if (!tools.length) return { text: shortAnswer(messages, wish) };
  return nextStep(turn, wish, { tools, photo: readSituation(messages).attachment });
}

const CLIP = /\b(videos?|clips?|films?|movies?|animat\w*)\b/i;
const PICTURE = /\b(images?|pictures?|photos?|draw\w*|paint\w*|illustrat\w*|posters?)\b/i;

function nextStep(
  turn: readonly Message[],
  wish: string,
  { tools, photo }: { tools: readonly Tool[]; photo: string | undefined },
): Reply {
  // Clips are tested first, so "animate this picture", which matches both patterns, becomes a
  // clip.
  const kind = CLIP.test(wish) ? 'clip' : PICTURE.test(wish) ? 'picture' : null;
  if (!kind) {
    return {
      text: 'This is the sandbox, not a language model. Ask for a picture or a clip, and it appears on your canvas.',
    };
  }
  // Looks at the latest tool result alone, as raw text, so a refusal ends the turn before another
  // step is tried.
  const lastResult = textOf(turn.findLast(({ role }) => role === 'tool'));
  if (/"ok":\s*false/.test(lastResult)) {
    return { text: `The canvas refused the last step, so the sandbox stops here. ${lastResult}` };
  }
  // Counts a tool as done once it was called, whatever came of it. Together with `open`, this
  // takes a step at most once in a turn and skips tools that the request doesn't offer.
  const done = turn.flatMap(({ tool_calls = [] }) => tool_calls.map((call) => call.function.name));
  const open = (name: string) =>
    !done.includes(name) && tools.some((tool) => tool.function.name === name);

  // Depends on the kind alone, so later requests of the turn arrive at the same name, such as
  // `sandbox-clip`, and can refer to the node without its id.
  const clientRef = `sandbox-${kind}`;
  if (open('createNodes')) {
    const node = {
      clientRef,
      type: kind === 'clip' ? 'Video' : 'Image',
      title: `Sandbox ${kind}`,
      prompt: wish,
      position: { x: 0, y: 0 },
      settings:
        kind === 'clip'
          ? { videoModel: 'morlavex-veo-3.1-fast' }
          : { imageModel: 'morlavex-nano-banana-2' },
    };
    return {
      reasoning: `They want a ${kind}. A node on the canvas comes first.`,
      toolCalls: [{ name: 'createNodes', input: { nodes: [node] } }],
    };
  }
  // The photo has to be connected before the node is queued, since the generation is started by
  // that last step.
  if (photo && open('connectNodes')) {
    const connection = { source: { nodeId: photo }, target: { clientRef }, inputRole: 'image' };
    return { toolCalls: [{ name: 'connectNodes', input: { connections: [connection] } }] };
  }
  if (done.includes('createNodes') && open('queueNodes')) {
    const input = { targets: [{ clientRef }], mode: 'targets_only', autoStart: true };
    return { toolCalls: [{ name: 'queueNodes', input }] };
  }
  return { text: `Your ${kind} is on the canvas. The sandbox drew it, so it shows your words.` };
}

/** The tool that the request forces the model to call, if any. */
function forcedTool(choice: unknown, tools: readonly Tool[]) {
  // An empty list gives undefined here. Other strings, such as "auto", have no `function`, so the
  // search below finds nothing.
  if (choice === 'required') return tools[0];
  const name = (choice as { function?: { name: string } } | undefined)?.function?.name;
  return tools.find((tool) => tool.function.name === name);
}

function smallestInput(schema: Schema): unknown {
  // Compared with undefined, so that a constant of false, 0 or null is returned too.
  if (schema.const !== undefined) return schema.const;
  if (schema.enum) return schema.enum.includes('skill-index') ? 'skill-index' : schema.enum[0];
  if (schema.anyOf?.[0]) return smallestInput(schema.anyOf[0]);
  switch (schema.type) {
    case 'object':
      // Optional properties are left out. With `n` required and of type integer, the result is `{
      // n: 1 }`; a required key without a schema becomes "sandbox".
      return Object.fromEntries(
        (schema.required ?? []).map((key) => [key, smallestInput(schema.properties?.[key] ?? {})]),
      );
    case 'array':
      // Without `minItems` the list stays empty.
      return Array.from({ length: schema.minItems ?? 0 }, () => smallestInput(schema.items ?? {}));
    case 'number':
    case 'integer':
      return 1;
    case 'boolean':
      return false;
    default:
      return 'sandbox';
  }
}

/**
 * Drops a final full stop so that the addition continues the sentence: "A fox." becomes "A fox, in
 * soft morning light" and so on.
 */
const improve = (prompt: string) =>
  `${prompt.trim().replace(/\.$/, '')}, in soft morning light, with a shallow depth of field`;

/**
 * Answers requests for a better prompt, which list the available models as JSON after the user's
 * prompt.
 */
function improvedPrompt(request: string) {
  // The prompt may span several lines and ends at the first blank line. Without the heading, the
  // whole request is taken as the prompt.
  const prompt = /User prompt:\s*\n(.*?)(?:\n\n|$)/s.exec(request)?.[1] ?? request;
  const models = /\[\{"id":"([^"]+)"/.exec(request);
  return {
    improvedPrompt: improve(prompt),
    recommendedModelIds: models ? [models[1]] : [],
  };
}

function shortAnswer(messages: readonly Message[], wish: string) {
  // Plain string contents have no parts, so media is found only in list contents, but in any
  // message and not just the latest.
  const parts = messages.flatMap(({ content }) => (Array.isArray(content) ? content : []));
  const media = parts.find(({ type }: Fields) => type !== 'text');
  if (media && /\bVerdict\b/.test(wish)) {
    return 'Verdict: keep\nReason: The sandbox drew this take from its own prompt.\nSuggestedAction: none';
  }
  const [, wishForPicture] = /\bUser prompt: (.+)$/s.exec(wish) ?? [];
  if (media && wishForPicture) return improve(wishForPicture);
  if (media) return 'The sandbox received your media, but cannot see or hear it.';
  // Takes up to five words of the last line: "Name this:\nA red fox in the snow" gives "A red fox
  // in the". An empty wish gives "Sandbox".
  return wish.trim().split('\n').at(-1)?.split(/\s+/).slice(0, 5).join(' ') || 'Sandbox';
}
