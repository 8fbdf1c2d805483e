import type { NewRunEvent } from '../../../shared/agent/run.ts';
import type { ModelPart } from '../model-parts.ts';
import { createDeltaBatch } from './delta-batch.ts';

const TOOL_TAG = /<\s*\/?\s*(?:tool_call|function|parameter)\b/i;
const LONGEST_TAG_START = 64;

/**
 * Whether a text contains a tool call written as markup. Some models do that instead of making the
 * call.
 */
const shouldSuppressAssistantText = (text: string) => TOOL_TAG.test(text);

/**
 * Reports the model's reasoning and text as events, up to the point where it writes a tool call as
 * markup.
 */
export function createAnswerEvents(tell: (event: NewRunEvent) => void) {
  const words = createDeltaBatch((delta) => tell({ type: 'assistant_delta', delta }));
  let text = '';
  /**
   * The last characters, in which a tag is searched. Searching the whole text for each word would
   * take longer and longer.
   */
  let ending = '';
  let isSuppressed = false;
  let hasReasoned = false;
  let hasTransport = false;
  let hasStarted = false;

  function addText(delta: string) {
    ending += delta;
    isSuppressed ||= shouldSuppressAssistantText(ending);
    if (isSuppressed) return;
    ending = ending.slice(-LONGEST_TAG_START);
    text += delta;
    words.add(delta);
  }

  return {
    take(part: ModelPart) {
      const { type } = part;
      if (isTransport(part)) {
        if (!hasTransport) tell({ type: 'model_stream_transport_started', partType: type });
        hasTransport = true;
        return;
      }
      if (!hasStarted) tell({ type: 'model_stream_started', partType: type });
      hasStarted = true;
      if (type === 'text-delta') return addText(part.text);
      // Send the collected words first, so that the events keep their order.
      words.flush();
      if (type === 'reasoning-start') tell({ type: 'reasoning_start', id: part.id });
      if (type === 'reasoning-end') tell({ type: 'reasoning_end', id: part.id });
      if (type !== 'reasoning-delta') return;
      hasReasoned = true;
      tell({ type: 'reasoning_delta', id: part.id, delta: part.text });
    },
    flush: words.flush,
    text: () => text,
    hasReasoned: () => hasReasoned,
  };
}

/** Whether the part only says that the request was accepted. */
export const isTransport = ({ type }: ModelPart) => type === 'start' || type === 'start-step';
