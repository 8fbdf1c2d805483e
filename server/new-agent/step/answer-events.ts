import type { NewRunEvent } from '../../../shared/agent/run.ts';
import type { ModelPart } from '../model-parts.ts';
import { createDeltaBatch } from './delta-batch.ts';

const TOOL_TAG = /<\s*\/?\s*(?:tool_call|function|parameter)\b/i;
const LONGEST_TAG_START = 64;

/** True for text in which a model spells a call out instead of making it. */
const shouldSuppressAssistantText = (text: string) => TOOL_TAG.test(text);

/** Tells what a model thinks and says while it does, up to where it begins to spell out a call. */
export function createAnswerEvents(tell: (event: NewRunEvent) => void) {
  const words = createDeltaBatch((delta) => tell({ type: 'assistant_delta', delta }));
  let text = '';
  /** Cut off the whole text at each word, this would cost more with each. */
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
      // What comes next is told after the words before it.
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

/** Says that the request was taken, and nothing of the model. */
export const isTransport = ({ type }: ModelPart) => type === 'start' || type === 'start-step';
