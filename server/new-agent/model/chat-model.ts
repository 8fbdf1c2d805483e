import type { ChatModel } from '../model-parts.ts';
import { readAnswerText, readRefusal, readStream } from './chat-answer.ts';
import { chatBody } from './chat-request.ts';
import type { AskGateway } from './gateway-request.ts';

/**
 * A chat model with OpenAI's chat completions interface. Requests are never repeated here, since
 * each may cost money.
 */
export function createChatModel(
  modelName: string,
  askGateway: AskGateway,
  /** The message for a refusal that gives no reason. */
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
