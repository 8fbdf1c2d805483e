/*
 * Turns the gateway's HTTP responses into model parts, plain text or failures. For a streamed
 * answer, `readChunks` parses the server events and decides how errors surface, while `readStream`
 * passes on reasoning and words at once and gathers tool calls until the finish reason is known.
 * `readAnswerText` and `readRefusal` handle whole responses, and `refusalOf` gives refusals the
 * same shape whether they arrive as a response or in the middle of a stream.
 */
import { Failure, messageOf } from '../../../shared/failure.ts';
import { type Fields, fieldsOf, listOf } from '../../../shared/fields.ts';
import { parseJson } from '../../../shared/parse-json.ts';
import { responseErrorMessage, retryAfterOf } from '../../../shared/services/http.ts';
import type { ModelPart, ModelRequest } from '../model-parts.ts';
import { endless, LONGEST_ANSWER, readServerEvents } from './server-events.ts';
import { createToolCallReader } from './tool-call-reader.ts';

/**
 * Reads the parts of a streamed answer. Tool calls are sent only at its end, so that an incomplete
 * step runs none.
 */
export async function* readStream(
  body: ReadableStream<Uint8Array>,
  request: ModelRequest,
): AsyncGenerator<ModelPart> {
  const calls = createToolCallReader(request);
  const thoughts = createThoughts();
  const end: { finishReason?: string; usage?: object; response?: object } = {};
  let length = 0;
  yield { type: 'start' };
  yield { type: 'start-step' };
  // The callback looks up the finish reason at the moment of an error, so `readChunks` can tell a
  // cut answer from one that lacks only its tail.
  for await (const chunk of readChunks(body, () => end.finishReason !== undefined, request)) {
    const choice = fieldsOf(listOf(chunk.choices)[0]);
    const delta = fieldsOf(choice.delta);
    const thought = delta.reasoning_content ?? delta.reasoning;
    const words = [delta.content, delta.refusal].filter(isFilled);
    const pieces = listOf(delta.tool_calls).map(fieldsOf);
    const written = pieces.map((piece) => fieldsOf(piece.function).arguments);
    // Reasoning, words and tool arguments count towards one common limit. It is checked before any
    // of the chunk's content is passed on.
    for (const text of [thought, ...words, ...written].filter(isFilled)) length += text.length;
    if (length > LONGEST_ANSWER) throw endless();

    if (isFilled(thought)) yield* thoughts.add(thought);
    for (const text of words) {
      yield* thoughts.end();
      yield { type: 'text-delta', text };
    }
    // The first piece of a call closes an open passage of reasoning, just as the first word does.
    for (const piece of pieces) {
      yield* thoughts.end();
      calls.add(piece);
      yield { type: 'tool-input-delta' };
    }

    const { id, model, created } = chunk;
    // The first chunk determines the response data, whereas a later finish reason or usage
    // replaces an earlier one. Reading goes on after the finish reason because the usage may
    // follow in a chunk of its own.
    end.response ??= { id, model, created };
    if (isFilled(choice.finish_reason)) end.finishReason = choice.finish_reason;
    if (chunk.usage) end.usage = chunk.usage;
  }
  const { finishReason } = end;
  // Even a stream that closes normally or with `[DONE]` counts as broken off without a finish
  // reason. The gathered calls are then dropped.
  if (!finishReason) throw brokenOff();
  yield* thoughts.end();
  yield* calls.finish();
  yield { type: 'finish-step', ...end, finishReason };
}

const isFilled = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** Marks the beginning and the end of each passage of the model's reasoning. */
function createThoughts() {
  let count = 0;
  let id = '';
  return {
    *add(text: string): Generator<ModelPart> {
      if (!id) {
        id = `reasoning-${++count}`;
        yield { type: 'reasoning-start', id };
      }
      yield { type: 'reasoning-delta', id, text };
    },
    *end(): Generator<ModelPart> {
      // Does nothing if no passage is open, so callers needn't check. Clearing the id makes the
      // next thought open a new passage, such as `reasoning-2`.
      if (id) yield { type: 'reasoning-end', id };
      id = '';
    },
  };
}

interface Chunk extends Fields {
  usage?: object;
}

async function* readChunks(
  body: ReadableStream<Uint8Array>,
  isFinished: () => boolean,
  { signal, onReceiving }: ModelRequest,
): AsyncGenerator<Chunk> {
  try {
    for await (const data of readServerEvents(body, onReceiving)) {
      if (data === '[DONE]') return;
      const chunk = fieldsOf(JSON.parse(data));
      // A code such as '429' becomes the status 429. One that isn't a number becomes NaN, fails
      // the comparison in `refusalOf` and leaves the status out.
      if (chunk.error)
        throw refusalOf(chunk, Number(fieldsOf(chunk.error).code), 'The model failed');
      yield chunk;
    }
  } catch (error) {
    // An abort also makes reading fail, so it is checked first. Otherwise a stopped request would
    // be reported as a lost connection.
    signal?.throwIfAborted();
    if (error instanceof Failure) throw error;
    // If the answer is complete, only the usage figures are missing.
    if (!isFinished()) throw brokenOff(error);
  }
}

const brokenOff = (cause?: unknown) =>
  new Failure('The network connection to the model broke off before its answer was whole', {
    code: 'MODEL_ANSWER_LOST',
    cause,
  });

/** The text of an answer that isn't streamed. */
export async function readAnswerText(response: Response, signal?: AbortSignal) {
  const answer = await response.json().catch((error) => {
    signal?.throwIfAborted();
    throw brokenOff(error);
  });
  const choice = fieldsOf(listOf(fieldsOf(answer).choices)[0]);
  const { content } = fieldsOf(choice.message);
  // Content may be one string or a list of parts. Parts without text are skipped, and an answer
  // without any text becomes an empty string.
  const parts = Array.isArray(content) ? content.map((part) => fieldsOf(part).text) : [content];
  return parts.filter(isFilled).join('').trim();
}

export async function readRefusal(response: Response, fallback: string) {
  const { status } = response;
  // If the body can't be read, the message of that error takes its place, so the status is still
  // reported.
  const text = await response.text().catch(messageOf);
  const failure = refusalOf(parseJson(text) ?? text, status, `${fallback} (${status})`);
  const retryAfterMs = retryAfterOf(response);
  return retryAfterMs ? Object.assign(failure, { retryAfterMs }) : failure;
}

/** The error for a refusal. `data.type` is its kind, such as an exceeded budget. */
function refusalOf(answer: unknown, statusCode: number, fallback: string) {
  const { type } = fieldsOf(fieldsOf(answer).error);
  return new Failure(responseErrorMessage(answer, fallback), {
    ...(statusCode >= 400 && { statusCode }),
    data: { type },
  });
}
