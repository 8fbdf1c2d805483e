/*
 * Translates a model request into the JSON body of a chat completion. `chatBody` puts the system
 * prompt first, converts the messages and tools, and leaves out settings that are undefined. The
 * extra fields in `request.body` are spread last, so they override a setting of the same name.
 */
import { type Fields, withoutUndefined } from '../../../shared/fields.ts';
import type { ModelMessage, ModelRequest, UserPart } from '../model-parts.ts';
import { jsonSchemaOf } from './tool-json-schema.ts';

/** The request's body in the format of OpenAI's chat completions. */
export const chatBody = (model: string, request: ModelRequest): Fields =>
  withoutUndefined({
    model,
    messages: [
      ...(request.system ? [{ role: 'system', content: request.system }] : []),
      ...request.messages.flatMap(wireMessages),
    ],
    tools: request.tools && toolsOf(request.tools),
    tool_choice: toolChoiceOf(request),
    reasoning_effort: request.reasoning,
    temperature: request.temperature,
    max_tokens: request.maxTokens,
    ...request.body,
  });

/**
 * `mustSpeak` wins over `forcedTool`. With neither, the result is undefined and the field is left
 * out.
 */
function toolChoiceOf({ mustSpeak, forcedTool }: ModelRequest) {
  if (mustSpeak) return 'none';
  return forcedTool && { type: 'function', function: { name: forcedTool } };
}

const toolsOf = (tools: NonNullable<ModelRequest['tools']>) =>
  Object.entries(tools).map(([name, { description, inputSchema }]) => ({
    type: 'function',
    function: { name, description, parameters: jsonSchemaOf(inputSchema) },
  }));

/**
 * Returns a list because one tool message with several results becomes several messages, each tied
 * to its call by `tool_call_id`.
 */
function wireMessages({ role, content }: ModelMessage): Fields[] {
  if (typeof content === 'string') return [{ role, content }];
  switch (role) {
    case 'user':
      return [{ role, content: content.map(wirePart) }];
    case 'assistant': {
      // The format wants the arguments as JSON text, not as an object, hence the `JSON.stringify`.
      const tool_calls = content.map(({ toolCallId: id, toolName: name, input }) => ({
        id,
        type: 'function',
        function: { name, arguments: JSON.stringify(argumentsOf(input)) },
      }));
      return [{ role, content: null, tool_calls }];
    }
    case 'tool':
      return content.map(({ toolCallId, output }) => ({
        role,
        tool_call_id: toolCallId,
        content: JSON.stringify(output.value),
      }));
  }
}

/**
 * The arguments of an earlier tool call. They must be an object, or gateways refuse the whole
 * conversation.
 */
const argumentsOf = (input: unknown) =>
  input && typeof input === 'object' && !Array.isArray(input) ? input : { input };

/**
 * The media type decides the form: `image/png` becomes an `image_url`, while `video/mp4`, being
 * neither audio nor image, is sent as a file. Only that form carries the filename, if there is
 * one.
 */
function wirePart(part: UserPart) {
  if (part.type === 'text') return part;
  if (part.mediaType.startsWith('audio/')) {
    return { type: 'input_audio', input_audio: { data: part.data } };
  }
  return part.mediaType.startsWith('image/')
    ? { type: 'image_url', image_url: { url: part.data } }
    : { type: 'file', file: withoutUndefined({ file_data: part.data, filename: part.filename }) };
}
