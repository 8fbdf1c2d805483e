import type { ChatModel } from '../model-parts.ts';
import { readAnswerText, readRefusal, readStream } from './chat-answer.ts';
import { chatBody } from './chat-request.ts';
import type { AskGateway } from './gateway-request.ts';

/** A model behind OpenAI's chat completions. Nothing is ever asked twice: each step may cost. */
export function createChatModel(
  modelName: string,
  askGateway: AskGateway,
  /** For a refusal that says nothing itself. */
  failure = 'Managed model request failed',
): ChatModel {
  return {
    async *stream(request) {
      const body = {
        ...chatBody(modelName, request),
        stream: true,
        stream_options: { include_usage: true },
      };
      const response = await askGateway(body, request);
      if (!response.ok || !response.body) throw await readRefusal(response, failure);
      yield* readStream(response.body, request);
    },

    async answer(request) {
      const response = await askGateway(chatBody(modelName, request), request);
      if (!response.ok) throw await readRefusal(response, failure);
      return readAnswerText(response, request.signal);
    },
  };
}
